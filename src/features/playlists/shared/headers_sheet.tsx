import { useRef, useState, type ReactNode } from 'react'
import type { Headers } from '../../../core/network/request_headers.ts'
import { useContainer } from '../../../core/state/react.tsx'
import { defineTexts } from '../../../core/translations/languages.ts'
import { FocusSurfaceButton } from '../../../ui/controls/focus_surface_button.tsx'
import { upToFieldKeys, verticalChainKeys } from '../../../ui/fields/field_keys.ts'
import { TextField } from '../../../ui/fields/text_field.tsx'
import { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { KeyRegion } from '../../../ui/focus/react.tsx'
import type { KeyHandler } from '../../../ui/focus/keys.ts'
import { Icon } from '../../../ui/icons/icon.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { tellFailure } from '../../../ui/popups/failure_notice.ts'
import { useClosePopup } from '../../../ui/popups/popups.tsx'
import { aboveButtons, SheetFrame, SheetSaveBar } from '../../../ui/popups/sheet_frame.tsx'
import { customHeadersFromForm, type HeaderRow } from '../../catalogue/application/playlist_drafts.ts'
import styles from './headers_sheet.module.css'

interface EditedHeader extends HeaderRow {
  nameNode: FocusNode
  valueNode: FocusNode
}

/** Edits headers that some providers insist on, below the sheet's own `children`. A failed save keeps the texts. */
export function HeadersSheet({
  title,
  subtitle,
  name,
  headers,
  noHeaders,
  firstNode,
  onSave,
  children,
}: {
  title: string
  subtitle: string
  /** The beginning of the fields' names. */
  name: string
  headers: Headers
  /** Shown in place of the headers when there are none. */
  noHeaders: string
  /** The node of the field above the headers, if there is one. */
  firstNode?: FocusNode
  onSave: (headers: Record<string, string>) => Promise<unknown>
  /** Draws what stands above the headers. `firstKeys` handles the keys of the field of `firstNode`. */
  children: (firstKeys: KeyHandler) => ReactNode
}) {
  const c = useContainer()
  const close = useClosePopup()
  const text = texts(useLanguage())
  const editedHeader = (header = '', value = ''): EditedHeader => ({
    name: header,
    value,
    nameNode: new FocusNode(`${name}_key`),
    valueNode: new FocusNode(`${name}_value`),
  })
  const [rows, setRows] = useState(() => Object.entries(headers).map(([header, value]) => editedHeader(header, value)))
  const [addNode] = useState(() => new FocusNode(`${name}_add`))
  const [saveNode] = useState(() => new FocusNode(`${name}_save`))
  const [isSaving, setSaving] = useState(false)
  const fields = rows.flatMap(({ nameNode, valueNode }) => [nameNode, valueNode])
  const chain = [...(firstNode ? [firstNode] : []), addNode, ...fields]
  const after = (node: FocusNode) => chain[chain.indexOf(node) + 1] ?? saveNode
  const chainKeys = (node: FocusNode) => verticalChainKeys(after(node), chain[chain.indexOf(node) - 1])
  const change = (index: number, changes: Partial<HeaderRow>) =>
    setRows((all) => all.with(index, { ...all[index]!, ...changes }))
  const remove = (index: number) => {
    // Moves the focus to "Add" before the row disappears. Otherwise the button that closes the sheet would get it.
    addNode.requestFocus()
    setRows(rows.toSpliced(index, 1))
  }

  const isBusy = useRef(false)
  const save = async () => {
    // A second press may come before the button is drawn as disabled.
    if (isBusy.current) return
    isBusy.current = true
    setSaving(true)
    try {
      await onSave(customHeadersFromForm(rows))
      close()
    } catch (error) {
      if (!saveNode.isAttached) return
      tellFailure(c, error, text.failed, aboveButtons(saveNode))
      setSaving(false)
    } finally {
      isBusy.current = false
    }
  }
  return (
    <SheetFrame
      title={title}
      subtitle={subtitle}
      footer={
        <SheetSaveBar
          saveNode={saveNode}
          isSaving={isSaving}
          onSave={() => {
            save().catch(reportError)
          }}
          onKey={upToFieldKeys(chain.at(-1)!)}
        />
      }
    >
      {children(firstNode ? chainKeys(firstNode) : () => false)}
      <div className={styles.headersTitle}>
        <h3 className={styles.headersHeading}>{text.headers}</h3>
        <KeyRegion onKey={chainKeys(addNode)}>
          <FocusSurfaceButton
            node={addNode}
            label={text.add}
            icon="add"
            tone="clear"
            className={styles.add}
            onSelect={() => setRows([...rows, editedHeader()])}
          />
        </KeyRegion>
      </div>
      {rows.length === 0 && <p className={styles.noHeaders}>{noHeaders}</p>}
      <div className={styles.fields}>
        {rows.map(({ name: header, value, nameNode, valueNode }, i) => (
          <div key={i} className={styles.headerRow}>
            <TextField
              name={`${name}_key_${i}`}
              label={text.header}
              hint={text.header}
              kind="address"
              value={header}
              onChanged={(changed) => change(i, { name: changed })}
              node={nameNode}
              onKey={chainKeys(nameNode)}
              onSubmit={() => valueNode.requestFocus()}
            />
            <TextField
              name={`${name}_value_${i}`}
              label={text.value}
              hint={text.value}
              kind="address"
              value={value}
              onChanged={(changed) => change(i, { value: changed })}
              node={valueNode}
              onKey={chainKeys(valueNode)}
              onSubmit={() => after(valueNode).requestFocus()}
            />
            <FocusSurfaceButton label={text.remove} tone="clear" className={styles.remove} onSelect={() => remove(i)}>
              <Icon name="delete" size={20} />
            </FocusSurfaceButton>
          </div>
        ))}
      </div>
    </SheetFrame>
  )
}

const texts = defineTexts({
  headers: {
    en: 'Custom headers',
    fr: 'En-têtes personnalisés',
    es: 'Encabezados personalizados',
    ar: 'ترويسات مخصصة',
  },
  add: { en: 'Add', fr: 'Ajouter', es: 'Añadir', ar: 'إضافة' },
  remove: { en: 'Remove', fr: 'Retirer', es: 'Quitar', ar: 'إزالة' },
  header: { en: 'Header', fr: 'En-tête', es: 'Encabezado', ar: 'الترويسة' },
  value: { en: 'Value', fr: 'Valeur', es: 'Valor', ar: 'القيمة' },
  failed: {
    en: 'Save failed: ',
    fr: "Échec de l'enregistrement : ",
    es: 'Error al guardar: ',
    ar: 'فشل الحفظ: ',
  },
})
