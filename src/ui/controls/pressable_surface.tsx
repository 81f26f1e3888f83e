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
  /**
   * Called for a press by remote control, keyboard or finger. Give `undefined` if the surface does nothing for now, or
   * if something else handles its presses.
   */
  onSelect: (() => void) | undefined
  /**
   * True while a press would cancel what an earlier press has begun. During the first half second presses are ignored,
   * so that a double press cancels nothing by accident.
   */
  cancels?: boolean
  /** Called in place of `onSelect` when a finger presses. */
  onTap?: () => void
  /** Called when a press lasts half a second, and for the menu key. */
  onLongPress?: () => void
  /** The node that a focus zone provides. Without it the surface makes its own. */
  node?: FocusNode
  autofocus?: boolean
  disabled?: boolean
  /** How much the surface grows under the focus: on phones and tablets, and on televisions. */
  focusScale?: number
  tvFocusScale?: number
  /**
   * How the surface shows the focus: `fill` inverts the colours of a row, button or icon, and `picture` draws a frame
   * around a picture. With `own`, something inside the surface shows the focus.
   */
  highlight?: keyof typeof highlights
  /** Shrinks slightly under the finger. */
  pressIn?: boolean
  /** Radius of the corners: pixels, or a length such as `var(--card-radius)`. */
  radius?: number | string
  /** What a screen reader says. */
  label?: string
  role?: string
  /** Whether this surface is the chosen one of several. */
  selected?: boolean
  className?: string
  style?: CSSProperties
}

/**
 * A surface that can be focused and pressed. It acts when the key is released, so that holding the key can mean
 * something else. Its element has `data-focused` while it has the focus, so style sheets can show the focus without a
 * new render.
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

/**
 * Gives the props that make a control's own `<div>` a pressable surface. Nothing inside that element may be focusable.
 */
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
  /** Called before the surface uses a key; `true` means that the key is used up. */
  onKey?: KeyHandler
}

/** Handles keys, fingers and focus of a surface. Its timers never call back once the focus or the surface is gone. */
export function usePress(actions: Press) {
  const { node } = actions
  const latest = useRef(actions)
  const cancelsSince = useRef(-Infinity)
  const isRead = () => !latest.current.cancels || performance.now() - cancelsSince.current > readingMs
  // In a layout effect, since a key may come before other effects have run.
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
      // A surface that is disabled while it has the focus keeps it, so that the focus doesn't jump, but does nothing.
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
        holding = setTimeout(() => (longPressFired = focusTree.handle({ ...press, phase: 'held' })), longPressMs)
        return true
      }
      if (phase === 'held') {
        // A surface without a menu leaves the held key to what is around it, such as the player's page.
        onLongPress?.()
        return onLongPress !== undefined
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
