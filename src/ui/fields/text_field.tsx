import { useLayoutEffect, useRef, useState, type ReactNode } from 'react'
import { useContainer } from '../../core/state/react.tsx'
import { focusTree, type FocusNode } from '../focus/focus_tree.ts'
import type { KeyHandler } from '../focus/keys.ts'
import { useAutofocus, useFocusNode, useFocusRef } from '../focus/react.tsx'
import { revealField } from '../keyboard/keep_in_view.ts'
import type { TextKind } from '../keyboard/key_rows.ts'
import { closeKeyboard, keyboardTarget, openKeyboard } from '../keyboard/keyboard_state.ts'
import { hasPlatformKeyboard } from '../keyboard/platform_keyboard.ts'
import styles from './text_field.module.css'

export interface TextFieldProps {
  /** What a screen reader says. */
  label: string
  value: string
  onChanged: (text: string) => void
  kind?: TextKind
  /** A password. */
  obscure?: boolean
  /** Shown while the field is empty. */
  hint?: string
  /** Shown below the field. */
  error?: string
  /** What the last key of the on-screen keyboard says. */
  submit?: 'done' | 'search'
  onSubmit?: () => void
  /** As browsers name it: "username", "url". */
  autofill?: string
  /** In characters. */
  maxLength?: number
  name?: string
  node?: FocusNode
  autofocus?: boolean
  /** Asked before the field uses a key. */
  onKey?: KeyHandler
  /** Beside the text, inside the frame. */
  leading?: ReactNode
  trailing?: ReactNode
  /** Beside the frame and as high. */
  beside?: ReactNode
  className?: string
}

/**
 * One line of text. The focus passes over it like over any control, until OK or a finger opens it for typing. A real
 * keyboard types into it whenever it has the focus.
 */
export function TextField(props: TextFieldProps) {
  const { label, value, onChanged, kind = 'text', obscure = false, hint, error, autofill, name, autofocus } = props
  const container = useContainer()
  const node = useFocusNode(name ?? label, props.node)
  const ref = useFocusRef<HTMLInputElement>(node)
  const [isEditing, setEditing] = useState(false)
  const hasRealKeyboard = useRef(false)
  // What nearly always is in Latin letters, and runs from left to right in Arabic too.
  const isLatin = kind !== 'text' || obscure || autofill !== undefined

  const edit = () => {
    const field = node.element as HTMLInputElement
    field.focus({ preventScroll: true })
    setEditing(true)
    if (hasPlatformKeyboard) return
    openKeyboard(container, {
      field,
      kind,
      prefersLatin: isLatin,
      submit: props.submit ?? 'done',
      onSubmit: () => latest.current.onSubmit?.(),
      onClosed: () => setEditing(false),
    })
  }
  const latest = useRef({ ...props, edit })
  useLayoutEffect(() => {
    latest.current = { ...props, edit }
  })

  useLayoutEffect(() => {
    const field = node.element as HTMLInputElement
    const leave = () => {
      hasRealKeyboard.current = false
      setEditing(false)
      closeKeyboard(container, field)
    }
    const stopKeys = node.handleKeys((press) => {
      const { onKey, onSubmit } = latest.current
      if (onKey?.(press)) return true
      if (press.key !== 'ok') return false
      if (press.phase !== 'down') return true
      if (hasRealKeyboard.current) {
        leave()
        onSubmit?.()
      } else latest.current.edit()
      return true
    })
    const stopListening = node.listen((hasFocus) => {
      if (!hasFocus) return leave()
      field.setSelectionRange(field.value.length, field.value.length)
      // Not at once: the tap that gave the focus would end beside the field that has moved away.
      requestAnimationFrame(() => node.hasFocus && revealField(field))
    })
    const onBlur = () => {
      // Another window in front is no reason to stop.
      if (document.activeElement !== field) leave()
    }
    field.addEventListener('blur', onBlur)
    return () => {
      field.removeEventListener('blur', onBlur)
      stopListening()
      stopKeys()
      leave()
    }
  }, [container, node])
  useAutofocus(node, autofocus, () => {
    // Whoever got here by finger goes on by finger.
    if (focusTree.highlightMode === 'touch') latest.current.edit()
  })

  return (
    <div className={props.className}>
      <div className={styles.row}>
        <div className={styles.frame} data-invalid={error !== undefined || undefined}>
          {props.leading}
          <input
            ref={ref}
            className={styles.input}
            type={obscure ? 'password' : 'text'}
            inputMode={hasPlatformKeyboard ? inputModes[kind] : 'none'}
            name={name}
            maxLength={props.maxLength}
            aria-label={label}
            aria-invalid={error !== undefined}
            placeholder={hint}
            autoComplete={autofill ?? 'off'}
            autoCapitalize="off"
            spellCheck={false}
            // An empty field begins where the interface does.
            dir={isLatin ? 'ltr' : value === '' ? undefined : 'auto'}
            data-resting={!isEditing || undefined}
            value={value}
            onChange={(event) => onChanged(event.target.value)}
            onInput={({ nativeEvent }) => {
              if (container.read(keyboardTarget)) return
              setEditing(true)
              // Digits may come from the remote: then OK still brings the letters.
              hasRealKeyboard.current ||= kind === 'number' || /\D/.test(String((nativeEvent as InputEvent).data))
            }}
            onFocus={() => node.requestFocus()}
            onClick={edit}
          />
          {props.trailing}
        </div>
        {props.beside}
      </div>
      {error !== undefined && (
        <div className={styles.error} role="alert">
          {error}
        </div>
      )}
    </div>
  )
}

const inputModes = { text: 'text', address: 'url', number: 'numeric' } as const satisfies Record<TextKind, string>
