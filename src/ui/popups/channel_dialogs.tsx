import { useState, type ReactNode } from 'react'
import { buttonTexts } from '../../core/translations/button_texts.ts'
import { defineTexts } from '../../core/translations/languages.ts'
import { upToFieldKeys, verticalChainKeys } from '../fields/field_keys.ts'
import { LabeledTextField } from '../fields/labeled_text_field.tsx'
import { FocusNode } from '../focus/focus_tree.ts'
import { KeyRegion } from '../focus/react.tsx'
import type { TextKind } from '../keyboard/key_rows.ts'
import { useLanguage } from '../language.ts'
import { DialogButton, DialogContent } from './dialog_content.tsx'
import { useClosePopup } from './popups.tsx'

const texts = defineTexts({
  ...buttonTexts,
  renameTitle: {
    en: 'Rename channel',
    fr: 'Renommer la chaîne',
    es: 'Cambiar nombre del canal',
    ar: 'إعادة تسمية القناة',
  },
  customName: { en: 'Custom name', fr: 'Nom personnalisé', es: 'Nombre personalizado', ar: 'الاسم المخصص' },
  numberTitle: {
    en: 'Set custom number',
    fr: 'Définir un numéro personnalisé',
    es: 'Definir número personalizado',
    ar: 'تعيين رقم مخصص',
  },
  channelNumber: {
    en: 'Channel number (leave blank to clear)',
    fr: 'Numéro de chaîne (laisser vide pour effacer)',
    es: 'Número de canal (déjalo vacío para borrarlo)',
    ar: 'رقم القناة (اتركه فارغاً للمسح)',
  },
})

/** What a dialog answers when the user saves; without a value the channel goes back to what its provider says. */
export interface SavedValue<Value> {
  value: Value | null
}

/** Open it with `showAppDialog<SavedValue<string>>`. */
export function RenameChannelDialog({ customName }: { customName: string | null }) {
  const language = useLanguage()
  const close = useClosePopup<SavedValue<string>>()
  return (
    <SingleFieldDialog
      name="rename_dialog"
      title={texts(language).renameTitle}
      label={texts(language).customName}
      initial={customName ?? ''}
      kind="text"
      onSave={(text) => close({ value: text || null })}
    />
  )
}

/** Open it with `showAppDialog<SavedValue<number>>`. */
export function CustomNumberDialog({ customNumber }: { customNumber: number | null }) {
  const language = useLanguage()
  const close = useClosePopup<SavedValue<number>>()
  return (
    <SingleFieldDialog
      name="custom_number_dialog"
      title={texts(language).numberTitle}
      label={texts(language).channelNumber}
      initial={customNumber === null ? '' : String(customNumber)}
      kind="number"
      onSave={(text) => close(savedNumber(text))}
    />
  )
}

/** What is no whole number changes nothing: only an empty field clears the channel's number. */
export function savedNumber(text: string): SavedValue<number> | undefined {
  if (text === '') return { value: null }
  const value = Number(text)
  return /^[+-]?\d+$/.test(text) && Number.isSafeInteger(value) ? { value } : undefined
}

function SingleFieldDialog({
  name,
  title,
  label,
  initial,
  kind,
  onSave,
}: {
  name: string
  title: string
  label: string
  initial: string
  kind: TextKind
  onSave: (text: string) => void
}): ReactNode {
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
          <DialogButton label={texts(language).cancel} onSelect={() => close()} />
          <DialogButton label={texts(language).save} node={saveButton} isMain onSelect={() => onSave(text.trim())} />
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
    </DialogContent>
  )
}
