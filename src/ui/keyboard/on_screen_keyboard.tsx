import { memo, useLayoutEffect, useMemo, useRef, useState, useSyncExternalStore, type PointerEvent } from 'react'
import { isTvLayout } from '../../core/device/layout.ts'
import { useContainer, useWatch } from '../../core/state/react.tsx'
import type { Language } from '../../core/translations/languages.ts'
import { classNames } from '../controls/class_names.ts'
import { focusTree } from '../focus/focus_tree.ts'
import { Icon } from '../icons/icon.tsx'
import { useLanguage } from '../language.ts'
import { useLayout } from '../theme/screen.ts'
import { KeyDeck, type DeckState } from './key_deck.ts'
import { keyboardTexts, spokenText } from './key_names.ts'
import { keyRows, type Key, type KeyAction, type PlacedKey } from './key_rows.ts'
import { closeKeyboard, keyboardHeight, keyboardTarget, type KeyboardTarget } from './keyboard_state.ts'
import styles from './on_screen_keyboard.module.css'
import { keepInView } from './keep_in_view.ts'

/**
 * The program's own on-screen keyboard, above everything else. While it is open the text field keeps the focus, but the
 * keyboard gets the remote's keys first. Once used, it stays in the page, so that it opens at once the next time.
 */
export function OnScreenKeyboard() {
  const target = useWatch(keyboardTarget)
  const [last, setLast] = useState(target)
  if (target && target !== last) setLast(target)
  return last && <Keyboard target={last} isOpen={target !== null} />
}

function Keyboard({ target, isOpen }: { target: KeyboardTarget; isOpen: boolean }) {
  const container = useContainer()
  const language = useLanguage()
  const isTelevision = useLayout(isTvLayout)
  const height = useLayout((screen) => keyboardHeight(screen, target.kind))
  const [deck] = useState(() => new KeyDeck(language, () => closeKeyboard(container)))
  const { alphabet, signs, variants } = useSyncExternalStore(deck.listen, () => deck.state)
  const rows = useMemo(
    () =>
      keyRows({
        alphabet,
        signs,
        kind: target.kind,
        isTelevision,
        isRightToLeft: language === 'ar',
        hasOtherAlphabet: language === 'ar',
      }),
    [alphabet, signs, target.kind, isTelevision, language],
  )
  const panel = useRef<HTMLDivElement>(null)
  const voice = useRef<HTMLDivElement>(null)

  useLayoutEffect(() => {
    if (!isOpen) return
    deck.serve(target, language)
    const onKey = deck.onKey.bind(deck)
    focusTree.keyGrab = onKey
    // A letter from a real keyboard closes this one. Digits don't: they may come from the remote control.
    const onRealKey = ({ data }: InputEvent) => {
      if (!deck.isTyping && data && /\D/.test(data)) closeKeyboard(container)
    }
    target.field.addEventListener('beforeinput', onRealKey)
    return () => {
      deck.leave()
      if (focusTree.keyGrab === onKey) focusTree.keyGrab = null
      target.field.removeEventListener('beforeinput', onRealKey)
    }
  }, [container, deck, target, language, isOpen])
  useLayoutEffect(() => {
    if (isOpen) deck.show(panel.current!, voice.current!, rows)
  }, [deck, target, isOpen, rows])
  useLayoutEffect(() => {
    if (isOpen) return keepInView(target.field, height)
  }, [target, isOpen, height])

  const under = ({ clientX, clientY }: PointerEvent) => document.elementFromPoint(clientX, clientY)
  return (
    <div className={styles.layer}>
      <div ref={voice} className={styles.voice} aria-live="assertive" />
      <div
        className={styles.keyboard}
        role="group"
        aria-label={keyboardTexts(language).keyboard}
        data-open={isOpen || undefined}
        data-kind={target.kind}
        style={{ blockSize: height }}
        // The text field keeps the browser's focus, and with it the caret.
        onMouseDown={(event) => event.preventDefault()}
        onPointerDown={(event) => isOpen && deck.touch(event.target as Element)}
        onPointerMove={(event) => variants && deck.slide(under(event))}
        onPointerUp={(event) => deck.lift(under(event))}
        onPointerCancel={() => deck.release()}
        onContextMenu={(event) => event.preventDefault()}
      >
        <div className={styles.deck} lang={alphabet}>
          <div ref={panel} className={styles.rows}>
            <Keys rows={rows} language={language} alphabet={alphabet} signs={signs} submit={target.submit} />
          </div>
          {variants && <Variants variants={variants} rows={rows.length} language={language} />}
        </div>
      </div>
    </div>
  )
}

interface KeysProps {
  rows: PlacedKey[][]
  language: Language
  alphabet: Language
  signs: boolean
  submit: KeyboardTarget['submit']
}

const Keys = memo(function Keys({ rows, ...face }: KeysProps) {
  return rows.map((row, r) => (
    <div key={r} className={styles.row}>
      {row.map(({ key, x, width }, c) => (
        <div
          key={c}
          role="button"
          aria-label={nameOf(key, face)}
          className={classNames(styles.key, 'text' in key && /^\S$/.test(key.text) && styles.character)}
          data-at={`${r} ${c}`}
          {...('text' in key
            ? { 'data-text': key.text, 'data-more': /^\p{L}$/u.test(key.text) ? key.variants[0] : undefined }
            : { 'data-action': key.action })}
          style={{ left: `${x * 100}%`, width: `${width * 100}%` }}
        >
          <span className={styles.face}>{faceOf(key, face)}</span>
        </div>
      ))}
    </div>
  ))
})

type Face = Omit<KeysProps, 'rows'>

function nameOf(key: Key, { language, signs, submit }: Face): string {
  if ('text' in key) return spokenText(key.text, language)
  const texts = keyboardTexts(language)
  if (key.action === 'done') return texts[submit]
  return key.action === 'signs' && signs ? texts.letters : texts[key.action]
}

function faceOf(key: Key, face: Face) {
  if ('action' in key) return actionFaces[key.action](face)
  return key.text === ' ' ? <span className={styles.space}>{keyboardTexts(face.language).space}</span> : key.text
}

const letterMark = (alphabet: Language) => (alphabet === 'ar' ? 'أبج' : 'ABC')

const actionFaces: Record<KeyAction, (face: Face) => React.ReactNode> = {
  shift: () => <Icon name="capitals" size={28} />,
  delete: () => <Icon name="erase" size={28} />,
  caretLeft: () => <Icon name="open" className={styles.turned} />,
  caretRight: () => <Icon name="open" />,
  clear: ({ language }) => keyboardTexts(language).clear,
  signs: ({ signs, alphabet }) => (signs ? letterMark(alphabet) : '#+='),
  alphabet: ({ alphabet }) => letterMark(alphabet === 'ar' ? 'en' : 'ar'),
  // An icon, since the French "Rechercher" is wider than the key of a phone.
  done: ({ language, submit }) =>
    submit === 'search' ? <Icon name="search" size={28} /> : keyboardTexts(language).done,
}

function Variants({
  variants: { of, row, texts },
  rows,
  language,
}: {
  variants: NonNullable<DeckState['variants']>
  rows: number
  language: Language
}) {
  // The variants open towards the side with more room.
  const side = of.x < 0.5 ? { left: `${of.x * 100}%` } : { right: `${(1 - of.x - of.width) * 100}%` }
  return (
    <div className={styles.variants} style={{ ...side, bottom: `${((rows - row) / rows) * 100}%` }}>
      {texts.map((text, i) => (
        <div
          key={text}
          role="button"
          aria-label={spokenText(text, language)}
          className={styles.variant}
          data-variant={i}
          data-focused={i === 0 || undefined}
        >
          {text}
        </div>
      ))}
    </div>
  )
}
