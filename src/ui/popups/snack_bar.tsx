import { useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react'
import { hearBack, useNavigator } from '../navigation/page.ts'
import { isTvLayout } from '../../core/device/layout.ts'
import { state, type Container } from '../../core/state/container.ts'
import { useContainer, useWatch } from '../../core/state/react.tsx'
import { FocusSurfaceButton } from '../controls/focus_surface_button.tsx'
import { FocusNode, focusTree } from '../focus/focus_tree.ts'
import type { KeyPress } from '../focus/keys.ts'
import { FocusParent } from '../focus/react.tsx'
import type { IconName } from '../icons/glyphs.ts'
import { Icon } from '../icons/icon.tsx'
import { keyboardInset, keyboardTarget } from '../keyboard/keyboard_state.ts'
import { useLayout } from '../theme/screen.ts'
import { useDrag } from './drag.ts'
import styles from './snack_bar.module.css'

export interface SnackBarOptions {
  durationMs?: number
  action?: { label: string; run: () => void }
  icon?: IconName
  /** Shows an info icon before the text, unless there is another `icon`. */
  compact?: boolean
  /** How much room the notice leaves below itself, such as for a sheet's buttons. */
  bottomInset?: number
}

export interface SnackBarHandle {
  setMessage(message: string): void
  hide(): void
}

interface SnackBar extends SnackBarOptions {
  readonly id: number
  /** The id of the card on the screen, which stays the same when the same message is shown again. */
  readonly cardId: number
  readonly message: string
  /** The element that had the focus when the notice came. */
  readonly chosen: HTMLElement | null
}

const snackBar = state<SnackBar | null>('snackBar', null)

let lastId = 0

/**
 * Shows a notice in place of the last one. If the same message comes again, as from a held key, the notice only stays
 * longer.
 */
export function showAppSnackBar(
  container: Container,
  message: string,
  { durationMs = 3000, ...options }: SnackBarOptions = {},
): SnackBarHandle {
  const id = ++lastId
  const before = container.read(snackBar)
  const isRepeated = before?.message === message && !before.action && !options.action
  const cardId = isRepeated ? before.cardId : id
  const isShown = () => container.read(snackBar)?.id === id
  const hide = () => {
    clearTimeout(timer)
    if (isShown()) hideAppSnackBar(container)
  }
  const timer = setTimeout(hide, durationMs)
  const { element: chosen = null } = focusTree.primary ?? {}
  container.set(snackBar, { ...options, id, cardId, message, chosen })
  return {
    setMessage(changed) {
      if (isShown()) container.set(snackBar, { ...options, id, cardId, message: changed, chosen })
    },
    hide,
  }
}

export const hideAppSnackBar = (container: Container) => container.set(snackBar, null)

/** Draws the notices. It stands once, above all pages. */
export function SnackBarHost() {
  const shown = useWatch(snackBar)
  const inset = useWatch(keyboardInset)
  // The last notice is kept, so that it still has its text while it leaves.
  const [last, setLast] = useState(shown)
  if (shown && shown !== last) setLast(shown)
  const host = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (!host.current || !last) return
    host.current.style.marginBlockEnd = `${buttonsHeight()}px`
    host.current.dataset.side = freeSide(host.current, last.chosen)
    // A notice stays where it appeared.
    // oxlint-disable-next-line react-hooks/exhaustive-deps
  }, [last?.cardId])
  return (
    <div
      ref={host}
      className={styles.host}
      role="status"
      data-keeps-place={last?.bottomInset !== undefined || undefined}
      style={{ bottom: inset + (last?.bottomInset ?? 0) }}
    >
      {last && <ToastCard key={last.cardId} {...last} isOpen={shown !== null} />}
    </div>
  )
}

/**
 * The height of the buttons at the page's lower end, which no notice may cover. Buttons that are out of sight for now
 * count, too.
 */
function buttonsHeight(): number {
  const buttons = document.querySelector('[data-below-notices]:not([inert] *)')
  return buttons?.checkVisibility() ? innerHeight - buttons.getBoundingClientRect().top : 0
}

/** Chooses `above` where the notice would cover what the user has just chosen. */
function freeSide(host: HTMLElement, chosen: HTMLElement | null): 'above' | 'below' {
  host.dataset.side = 'below'
  const [place, covered] = [host.getBoundingClientRect(), chosen?.getBoundingClientRect()]
  return covered && covered.bottom > place.top && covered.top > place.height ? 'above' : 'below'
}

function ToastCard({ message, action, icon, compact = false, isOpen }: SnackBar & { isOpen: boolean }) {
  const container = useContainer()
  const isTouch = !useLayout(isTvLayout)
  const element = useRef<HTMLDivElement>(null)
  const drag = useDrag({
    axis: 'x',
    mayStart: () => isTouch,
    move: (way) => (element.current!.style.translate = `${way}px`),
    end(way, speed) {
      if (Math.abs(way) > 80 || Math.abs(speed) > 0.6) hideAppSnackBar(container)
      else element.current!.style.translate = ''
    },
  })
  const shownIcon = icon ?? (compact ? 'info' : undefined)
  return (
    <div
      ref={element}
      className={styles.toast}
      data-open={isOpen || undefined}
      data-compact={compact || undefined}
      {...drag}
    >
      {shownIcon && <Icon name={shownIcon} size={20} className={styles.icon} />}
      <span className={styles.message} dir="auto">
        {message}
      </span>
      {action && <ToastAction action={action} isOpen={isOpen} />}
    </div>
  )
}

/**
 * The button of a notice, such as "Undo". On a television it takes the focus, since no arrow would find it. The first
 * key that isn't meant for the button gives the focus back, and acts on the item that had it before. After that, Back
 * leads to the button again. While another page or popup is in front, the button is hidden.
 */
function ToastAction({ action, isOpen }: { action: NonNullable<SnackBar['action']>; isOpen: boolean }) {
  const container = useContainer()
  const navigator = useNavigator()
  const isTelevision = useLayout(isTvLayout)
  const element = useRef<HTMLDivElement>(null)
  const place = useSyncExternalStore(navigator.listen, () => `${navigator.top?.id} ${navigator.location}`)
  const [firstPlace] = useState(place)
  const isOffered = isOpen && place === firstPlace
  const [node] = useState(() => new FocusNode('AppToastAction'))
  const [region] = useState(() => new FocusNode('AppToast', { canRequestFocus: false, skipTraversal: true }))
  const before = useRef<FocusNode>(null)
  const goOn = (press: KeyPress) => focusTree.goOn(before.current, press)
  useLayoutEffect(() => {
    if (!isOffered) return
    region.attach(element.current!, focusTree.front)
    region.onKey = (press) => {
      if (press.phase === 'up' || press.key === 'ok') return false
      if (press.key !== 'back') return focusTree.goOn(before.current, press)
      hideAppSnackBar(container)
      return true
    }
    const takeFocus = () => {
      // The button takes no focus from a user who is typing.
      if (!isTelevision || node.hasFocus || container.read(keyboardTarget)) return false
      before.current = focusTree.primary
      return node.requestFocus()
    }
    takeFocus()
    const stopHearingBack = navigator.top && hearBack(navigator.top, takeFocus)
    return () => {
      stopHearingBack?.()
      if (focusTree.primary === node) focusTree.giveBack(before.current)
      region.detach()
    }
  }, [container, navigator, node, region, isOffered, isTelevision])

  if (place !== firstPlace) return null
  return (
    <div ref={element}>
      {isOffered ? (
        <FocusParent node={region}>
          <FocusSurfaceButton
            node={node}
            label={action.label}
            tone="clear"
            className={styles.action}
            // A long press acts like the Menu key on the item that had the focus before the notice.
            onLongPress={isTelevision ? () => void goOn({ key: 'menu', phase: 'down', raw: 'ContextMenu' }) : undefined}
            onSelect={() => {
              hideAppSnackBar(container)
              action.run()
            }}
          />
        </FocusParent>
      ) : (
        <div className={styles.action}>{action.label}</div>
      )}
    </div>
  )
}
