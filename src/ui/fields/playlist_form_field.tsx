import { useEffect } from 'react'
import { isTvLayout } from '../../core/device/layout.ts'
import { useContainer } from '../../core/state/react.tsx'
import { defineTexts } from '../../core/translations/languages.ts'
import { FocusSurfaceButton } from '../controls/focus_surface_button.tsx'
import type { FocusNode } from '../focus/focus_tree.ts'
import type { KeyPress } from '../focus/keys.ts'
import { KeyRegion, useFocusNode } from '../focus/react.tsx'
import { Icon } from '../icons/icon.tsx'
import { useLanguage } from '../language.ts'
import { showAppSnackBar } from '../popups/snack_bar.tsx'
import { useLayout } from '../theme/screen.ts'
import { LabeledTextField } from './labeled_text_field.tsx'
import styles from './playlist_form_field.module.css'
import type { TextFieldProps } from './text_field.tsx'

const texts = defineTexts({
  paste: { en: 'Paste', fr: 'Coller', es: 'Pegar', ar: 'لصق' },
  pasteFailed: {
    en: "Couldn't read the clipboard",
    fr: 'Impossible de lire le presse-papiers',
    es: 'No se pudo leer el portapapeles',
    ar: 'تعذّرت قراءة الحافظة',
  },
})

/** A text field with its label above and a button beside it that pastes. */
export function PlaylistFormField({ autofocus = false, ...field }: Omit<TextFieldProps, 'beside'>) {
  const container = useContainer()
  const language = useLanguage()
  const isTelevision = useLayout(isTvLayout)
  const node = useFocusNode(`PlaylistFormField:${field.label}`, field.node)
  const pasteNode = useFocusNode(`PlaylistFormField:${field.label}:paste`)
  useEffect(() => {
    formFieldPasteNodes.add(pasteNode)
    return () => void formFieldPasteNodes.delete(pasteNode)
  }, [pasteNode])

  const insert = (text: string) => {
    if (text === '' || !node.isAttached) return
    field.onChanged(text)
    node.requestFocus()
  }
  const paste = () => {
    navigator.clipboard.readText().then(insert, () => showAppSnackBar(container, texts(language).pasteFailed))
  }
  const onPasteKey = ({ key, phase }: KeyPress) => {
    if (phase === 'up' || (key !== 'up' && key !== 'down')) return false
    const next = nextPasteNode(pasteNode, key)
    if (next) return next.requestFocus()
    // Beyond the first and the last paste button, the arrow acts as if the field beside the button had the focus.
    node.requestFocus()
    return false
  }
  return (
    <LabeledTextField
      {...field}
      node={node}
      autofocus={autofocus && isTelevision}
      beside={
        <KeyRegion onKey={onPasteKey}>
          <FocusSurfaceButton node={pasteNode} label={texts(language).paste} onSelect={paste} className={styles.paste}>
            <Icon name="paste" size={22} />
          </FocusSurfaceButton>
        </KeyRegion>
      }
    />
  )
}

/** The paste buttons of all fields. Up and Down move through them as a column. */
const formFieldPasteNodes = new Set<FocusNode>()

function nextPasteNode(from: FocusNode, direction: 'up' | 'down'): FocusNode | undefined {
  const column = [...formFieldPasteNodes]
    .filter((node) => node.isFocusable && node.scope === from.scope)
    .map((node) => ({ node, top: node.element!.getBoundingClientRect().top }))
    .toSorted((a, b) => a.top - b.top)
  const at = column.findIndex(({ node }) => node === from)
  return column[at + (direction === 'up' ? -1 : 1)]?.node
}
