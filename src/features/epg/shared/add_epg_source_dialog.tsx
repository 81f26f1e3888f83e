import { useState } from 'react'
import { defineTexts } from '../../../core/translations/languages.ts'
import { upToFieldKeys, verticalChainKeys } from '../../../ui/fields/field_keys.ts'
import { LabeledTextField } from '../../../ui/fields/labeled_text_field.tsx'
import { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { KeyRegion } from '../../../ui/focus/react.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { DialogButton, DialogContent } from '../../../ui/popups/dialog_content.tsx'
import { useClosePopup } from '../../../ui/popups/popups.tsx'
import styles from './add_epg_source_dialog.module.css'

export interface NewEpgSource {
  /** Null when the user gave the source no name. */
  displayName: string | null
  url: string
}

/** Asks for a guide source's name and address. Open it with `showAppDialog<NewEpgSource>`, and check the address. */
export function AddEpgSourceDialog() {
  const close = useClosePopup<NewEpgSource>()
  const text = texts(useLanguage())
  const [name, setName] = useState('')
  const [url, setUrl] = useState('')
  const [nodes] = useState(() => ({
    name: new FocusNode('epg_source_name'),
    url: new FocusNode('epg_source_url'),
    save: new FocusNode('epg_source_save'),
  }))
  const save = () => close({ displayName: name.trim() || null, url: url.trim() })
  return (
    <DialogContent
      title={text.addEpgSource}
      actions={
        <KeyRegion onKey={upToFieldKeys(nodes.url)}>
          <DialogButton label={text.cancel} onSelect={() => close()} />
          <DialogButton label={text.save} node={nodes.save} isMain onSelect={save} />
        </KeyRegion>
      }
    >
      <div className={styles.fields}>
        <LabeledTextField
          label={text.name}
          hint={text.nameHint}
          value={name}
          onChanged={setName}
          node={nodes.name}
          autofocus
          onKey={verticalChainKeys(nodes.url)}
          onSubmit={() => nodes.url.requestFocus()}
        />
        <LabeledTextField
          label={text.url}
          hint="https://provider.example/epg.xml"
          kind="address"
          value={url}
          onChanged={setUrl}
          node={nodes.url}
          onKey={verticalChainKeys(nodes.save, nodes.name)}
          onSubmit={() => nodes.save.requestFocus()}
        />
      </div>
    </DialogContent>
  )
}

const texts = defineTexts({
  name: {
    en: 'Display name (optional)',
    fr: "Nom d'affichage (facultatif)",
    es: 'Nombre visible (opcional)',
    ar: 'الاسم المعروض (اختياري)',
  },
  nameHint: { en: 'Sports EPG', fr: 'EPG Sport', es: 'EPG Deportes', ar: 'Sports EPG' },
  url: { en: 'XMLTV URL', fr: 'URL XMLTV', es: 'URL XMLTV', ar: 'رابط XMLTV' },
})
