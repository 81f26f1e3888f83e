import { buttonTexts } from '../../core/translations/button_texts.ts'
import { useState } from 'react'
import { upToFieldKeys, verticalChainKeys } from '../fields/field_keys.ts'
import { LabeledTextField } from '../fields/labeled_text_field.tsx'
import { FocusNode } from '../focus/focus_tree.ts'
import { KeyRegion } from '../focus/react.tsx'
import type { TextKind } from '../keyboard/key_rows.ts'
import { useLanguage } from '../language.ts'
import { DialogButton, DialogContent } from './dialog_content.tsx'
import { useClosePopup } from './popups.tsx'

/** Asks for one text, which may be empty. */
export function SingleFieldDialog({
  name,
  title,
  label,
  initial,
  kind,
  hint,
  onSave,
}: {
  name: string
  title: string
  label: string
  initial: string
  kind: TextKind
  hint?: string
  onSave: (text: string) => void
}) {
  const language = useLanguage()
  const [text, setText] = useState(initial)
  const [field] = useState(() => new FocusNode(`${name}_field`))
  const [saveButton] = useState(() => new FocusNode(`${name}_save`))
  const close = useClosePopup()
  return (
    <DialogContent
      title={title}
      actions={
        <KeyRegion onKey={upToFieldKeys(field)}>
          <DialogButton label={buttonTexts.cancel[language]} onSelect={() => close()} />
          <DialogButton
            label={buttonTexts.save[language]}
            node={saveButton}
            isMain
            onSelect={() => onSave(text.trim())}
          />
        </KeyRegion>
      }
    >
      <LabeledTextField
        name={`${name}_field`}
        label={label}
        value={text}
        onChanged={setText}
        kind={kind}
        node={field}
        autofocus
        onKey={verticalChainKeys(saveButton)}
        onSubmit={() => saveButton.requestFocus()}
      />
      {hint && <p>{hint}</p>}
    </DialogContent>
  )
}
