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
  /** Hides the text, as for a password. */
  obscure?: boolean
  /** Shown while the field is empty. */
  hint?: string
  /** Shown below the field. */
  error?: string
  /** The label of the on-screen keyboard's key that ends typing. */
  submit?: 'done' | 'search'
  onSubmit?: () => void
  /** The browser's name for this kind of text: "username", "url". */
  autofill?: string
  maxLength?: number
  name?: string
  node?: FocusNode
  autofocus?: boolean
  /** Called before the field uses a key; `true` means that the key is used up. */
  onKey?: KeyHandler
  /** Stands before the text, inside the frame. */
  leading?: ReactNode
  trailing?: ReactNode
  /** Stands beside the frame, and is as high. */
  beside?: ReactNode
  className?: string
}

/**
 * A field for one line of text. It gets the focus like any other control, and OK or a tap opens it for typing. A real
 * keyboard types into the field whenever it has the focus.
 */
export function TextField(props: TextFieldProps) {
  const { label, value, onChanged, kind = 'text', obscure = false, hint, error, autofill, name, autofocus } = props
  const container = useContainer()
  const node = useFocusNode(name ?? label, props.node)
  const ref = useFocusRef<HTMLInputElement>(node)
  const [isEditing, setEditing] = useState(false)
  const hasRealKeyboard = useRef(false)
  // Addresses, numbers and logins are nearly always in Latin letters. They run from left to right, even when the
  // program is in Arabic.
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
    const leaveAfterPress = () => afterPress(() => document.activeElement === field || leave())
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
      if (!hasFocus) return leaveAfterPress()
      field.setSelectionRange(field.value.length, field.value.length)
      afterPress(() => node.hasFocus && revealField(field))
    })
    const onBlur = () => {
      // The field stays open when another window comes to the front: it is still the active element then.
      if (document.activeElement !== field) leaveAfterPress()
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
    // A user who came here by finger goes on by finger, so the on-screen keyboard opens.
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
            // An empty field has the direction of the interface.
            dir={isLatin ? 'ltr' : value === '' ? undefined : 'auto'}
            data-resting={!isEditing || undefined}
            value={value}
            onChange={(event) => onChanged(event.target.value)}
            onInput={({ nativeEvent }) => {
              if (container.read(keyboardTarget)) return
              setEditing(true)
              // Digits may come from the remote control, so they don't prove a real keyboard: OK still opens the
              // on-screen one.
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

/**
 * Calls `action` once no finger or mouse button is down, at the next frame at the earliest. For what moves the page: if
 * it moved earlier, the press would end beside what the user has pressed.
 */
function afterPress(action: () => void) {
  const isPressed = () => document.documentElement.matches(':active')
  requestAnimationFrame(() => (isPressed() ? afterPress(action) : action()))
}

const inputModes = { text: 'text', address: 'url', number: 'numeric' } as const satisfies Record<TextKind, string>
