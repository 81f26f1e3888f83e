import {
  useLayoutEffect,
  useRef,
  useState,
  type CSSProperties,
  type PointerEvent as ReactPointerEvent,
  type ReactNode,
} from 'react'
import { focusHapticTick } from '../../core/device/haptics.ts'
import { FocusNode, focusTree } from '../focus/focus_tree.ts'
import { FocusParent, useAutofocus, useFocusNode, useFocusRef } from '../focus/react.tsx'
import type { KeyHandler, KeyPress } from '../focus/keys.ts'
import '../layout/shapes.css'
import { classNames } from './class_names.ts'
import { HeldFinger, isFromHeldFinger } from './held_finger.ts'
import styles from './pressable_surface.module.css'

const longPressMs = 500
const readingMs = 500

const highlights = { fill: 'focusFill', picture: styles.picture, own: undefined }

export interface PressableProps {
  children: ReactNode
  /** By remote control, keyboard or finger. What does nothing for now, or has its presses heard by another, says so. */
  onSelect: (() => void) | undefined
  /**
   * A press now ends what the one before it has begun. One that follows too fast for the user to have read that doesn't
   * count.
   */
  cancels?: boolean
  /** In place of `onSelect` for a finger. */
  onTap?: () => void
  /** Held for half a second, or the menu key. */
  onLongPress?: () => void
  /** From a focus zone; without it the surface has one of its own. */
  node?: FocusNode
  autofocus?: boolean
  disabled?: boolean
  /** How much the surface grows under the focus: on phones and tablets, and on televisions. */
  focusScale?: number
  tvFocusScale?: number
  /** How the focus shows: rows, buttons and icons are filled, pictures framed. `own`: something within it tells. */
  highlight?: keyof typeof highlights
  /** Shrinks slightly under the finger. */
  pressIn?: boolean
  /** Of its corners: pixels, or a length such as `var(--card-radius)`. */
  radius?: number | string
  /** What a screen reader says. */
  label?: string
  role?: string
  /** One of several that is chosen. */
  selected?: boolean
  className?: string
  style?: CSSProperties
}

/**
 * What can be focused and pressed. It acts when the key is released, so that holding it can mean something else. The
 * element carries `data-focused` while it has the focus: style that, and no screen has to render for it.
 */
export function PressableSurface({ children, node: given, autofocus, ...props }: PressableProps) {
  const node = useFocusNode(props.label ?? 'pressable', given)
  const surface = useSurface({ ...props, node })
  useAutofocus(node, autofocus)
  return (
    <div {...surface}>
      <FocusParent node={node}>{children}</FocusParent>
    </div>
  )
}

/** What makes a control's own `<div>` such a surface, as long as nothing within it can be focused. */
export function useSurface({
  onSelect,
  cancels,
  onTap,
  onLongPress,
  node,
  disabled = false,
  focusScale,
  tvFocusScale,
  highlight = 'fill',
  pressIn = false,
  radius,
  label,
  role = 'button',
  selected,
  className,
  style,
}: Omit<PressableProps, 'children' | 'node' | 'autofocus'> & { node: FocusNode }) {
  const ref = useFocusRef<HTMLDivElement>(node)
  const press = usePress({ node, disabled, onSelect, cancels, onTap, onLongPress })
  const sizes = {
    ...(focusScale !== undefined && { '--focus-scale': focusScale }),
    ...(tvFocusScale !== undefined && { '--tv-focus-scale': tvFocusScale }),
    ...(radius !== undefined && { '--radius': typeof radius === 'number' ? `${radius}px` : radius }),
  } as CSSProperties
  return {
    ref,
    role,
    'aria-label': label,
    'aria-disabled': disabled || undefined,
    'aria-pressed': role === 'button' ? selected : undefined,
    'aria-selected': role === 'button' ? undefined : selected,
    'data-selected': selected || undefined,
    className: classNames(styles.surface, highlights[highlight], pressIn && styles.pressIn, className),
    style: { ...sizes, ...style },
    ...press,
  }
}

type Press = Pick<PressableProps, 'disabled' | 'onSelect' | 'cancels' | 'onTap' | 'onLongPress'> & {
  node: FocusNode
  /** Asked before the surface uses a key. */
  onKey?: KeyHandler
}

/** Keys, fingers and focus of one surface. Timers never call back once the focus or the surface is gone. */
export function usePress(actions: Press) {
  const { node } = actions
  const latest = useRef(actions)
  const cancelsSince = useRef(-Infinity)
  const isRead = () => !latest.current.cancels || performance.now() - cancelsSince.current > readingMs
  // With the element: a key may come before anything that is done after the frame.
  useLayoutEffect(() => {
    if (actions.cancels && !latest.current.cancels) cancelsSince.current = performance.now()
    latest.current = actions
    if (actions.disabled !== undefined) node.canRequestFocus = !actions.disabled
  })
  const [finger] = useState(() => new HeldFinger())
  useLayoutEffect(() => {
    let isDown = false
    let longPressFired = false
    let holding: ReturnType<typeof setTimeout> | undefined
    const forget = () => {
      clearTimeout(holding)
      isDown = false
    }
    const onKey = (press: KeyPress): boolean => {
      const { disabled, onLongPress, onSelect } = latest.current
      if (latest.current.onKey?.(press)) return true
      const { key, phase } = press
      // What was disabled under the focus keeps it, so that the focus doesn't jump, but does nothing.
      if (disabled) return key === 'ok'
      if (key === 'menu') {
        if (phase !== 'down' || !onLongPress) return false
        onLongPress()
        return true
      }
      if (key !== 'ok') return false
      if (phase === 'down') {
        forget()
        isDown = true
        longPressFired = false
        if (onLongPress) {
          holding = setTimeout(() => {
            longPressFired = true
            latest.current.onLongPress?.()
          }, longPressMs)
        }
        return true
      }
      if (phase === 'repeat') return onLongPress !== undefined
      if (!isDown) return false
      forget()
      if (!longPressFired && isRead()) {
        onSelect?.()
        focusHapticTick()
      }
      return true
    }
    const stopListening = node.listen((hasFocus) => {
      if (hasFocus) focusHapticTick()
      else forget()
    })
    const stopHandling = node.handleKeys(onKey)
    return () => {
      forget()
      finger.end()
      stopListening()
      stopHandling()
    }
  }, [node, finger])

  if (actions.disabled) return {}
  return {
    onPointerDown(event: ReactPointerEvent) {
      if (event.button !== 0) return
      finger.end()
      if (actions.onLongPress) finger.begin(event, () => latest.current.onLongPress?.())
    },
    onPointerUp: finger.end,
    onPointerCancel: finger.end,
    onPointerLeave: finger.end,
    onPointerMove: (event: ReactPointerEvent) => finger.move(event),
    onClick(event: { detail: number; stopPropagation(): void }) {
      event.stopPropagation()
      if (isFromHeldFinger(event) || !isRead()) return
      focusTree.focus(node)
      const { onTap, onSelect } = latest.current
      ;(onTap ?? onSelect)?.()
      focusHapticTick()
    },
    onContextMenu(event: { preventDefault(): void }) {
      event.preventDefault()
    },
  }
}
