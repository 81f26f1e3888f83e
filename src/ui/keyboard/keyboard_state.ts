import { isTvLayout, type LayoutScreen } from '../../core/device/layout.ts'
import { provider, state, type Container } from '../../core/state/container.ts'
import { layoutScreen } from '../theme/screen.ts'
import type { TextKind } from './key_rows.ts'

/** The text field that the on-screen keyboard types into, and how the keyboard has to look and act for it. */
export interface KeyboardTarget {
  readonly field: HTMLInputElement
  readonly kind: TextKind
  /** The keyboard opens with Latin letters, since logins and passwords are hardly ever in Arabic ones. */
  readonly prefersLatin: boolean
  /** The label of the key that ends typing. */
  readonly submit: 'done' | 'search'
  readonly onSubmit?: () => void
  readonly onClosed: () => void
}

/** Null while the keyboard is closed. */
export const keyboardTarget = state<KeyboardTarget | null>('keyboardTarget', null)

/** How much of the screen's lower end the keyboard covers, in logical pixels; 0 while it is closed. */
export const keyboardInset = provider('keyboardInset', (ref): number => {
  const target = ref.watch(keyboardTarget)
  return target ? keyboardHeight(ref.watch(layoutScreen), target.kind) : 0
})

export function openKeyboard(container: Container, target: KeyboardTarget) {
  const open = container.read(keyboardTarget)
  if (open?.field === target.field) return
  container.set(keyboardTarget, target)
  open?.onClosed()
}

/** Closes the keyboard. With `field`, only if the keyboard types into that field. */
export function closeKeyboard(container: Container, field?: HTMLInputElement | null) {
  const open = container.read(keyboardTarget)
  if (!open || (field !== undefined && open.field !== field)) return
  container.set(keyboardTarget, null)
  open.onClosed()
}

/** The keyboard's height, known before the keyboard is drawn, so that screens make room for it at once. */
export function keyboardHeight(screen: LayoutScreen, kind: TextKind): number {
  const rows = kind === 'number' ? 4 : 5
  if (isTvLayout(screen)) return rows * 84 + 64
  const rowHeight = screen.height < 500 ? 40 : 54
  return rows * rowHeight + 12
}
