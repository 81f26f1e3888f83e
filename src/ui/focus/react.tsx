import {
  createContext,
  use,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  type CSSProperties,
  type ReactNode,
  type RefCallback,
} from 'react'
import { reducedMotion } from '../motion/motion.ts'
import { FocusNode, focusTree } from './focus_tree.ts'
import { FocusZone, isRightToLeft, type FocusDirection, type FocusZoneConfig } from './focus_zone.ts'
import type { KeyHandler } from './keys.ts'

const FocusParentContext = createContext<FocusNode | null>(null)
/** Gives the focus to the page's header when Up leaves the topmost zone. Provided by the page. */
export const ShellHeaderContext = createContext<((zone: FocusZone) => boolean) | null>(null)

export const useFocusParent = () => use(FocusParentContext)

/** Makes a `ref` that gives the node its element. The node leaves the focus tree with the element. */
export function useFocusRef<E extends HTMLElement>(node: FocusNode): RefCallback<E> {
  const parent = useFocusParent()
  // React attaches inner elements first, and an inner node that asks for the focus at once needs its whole path.
  node.parent ??= parent
  return useCallback(
    (element: E | null) => {
      if (!element) return
      node.attach(element, parent)
      return () => node.detach()
    },
    [node, parent],
  )
}

/**
 * Gives this node its page's first focus. `autofocus` counts once, when the control appears: on a page that comes back,
 * the focus is where the user left it. `then` is called when everything has been drawn.
 */
export function useAutofocus(node: FocusNode, autofocus = false, then?: () => void) {
  const isDone = useRef(false)
  useLayoutEffect(() => {
    if (autofocus && !isDone.current) focusTree.startAt(node)
  }, [node, autofocus])
  useEffect(() => {
    if (autofocus && !isDone.current) then?.()
    isDone.current ||= autofocus
  })
}

/** Returns the given node, or else makes one that the control keeps. */
export function useFocusNode(label: string, given?: FocusNode): FocusNode {
  const [own] = useState(() => given ?? new FocusNode(label))
  return given ?? own
}

export function FocusParent({ node, children }: { node: FocusNode; children: ReactNode }) {
  return <FocusParentContext value={node}>{children}</FocusParentContext>
}

/**
 * A page, sheet or dialog in the focus tree. Arrows stay inside it. When it comes back to the front, its last focused
 * item has the focus again. In a new scope, the control with `autofocus` gets the focus, else the first item.
 */
export function FocusScope({
  label,
  active,
  children,
  className,
}: {
  label: string
  /** True while nothing lies on top of the scope. */
  active: boolean
  children: ReactNode
  className?: string
}) {
  const [node] = useState(() => new FocusNode(label, { isScope: true, skipTraversal: true }))
  const ref = useFocusRef<HTMLDivElement>(node)
  useLayoutEffect(() => {
    if (active) focusTree.enterScope(node)
  }, [node, active])
  return (
    <div ref={ref} className={className}>
      <FocusParent node={node}>{children}</FocusParent>
    </div>
  )
}

/** Gets the keys that its content hasn't used, before they go further up the focus tree. */
export function KeyRegion({
  onKey,
  onLeave,
  children,
}: {
  onKey: KeyHandler
  /** Called when the focus has left the region. Must be the same function in each render. */
  onLeave?: () => void
  children: ReactNode
}) {
  const [node] = useState(() => new FocusNode('KeyRegion', { canRequestFocus: false, skipTraversal: true }))
  const ref = useFocusRef<HTMLDivElement>(node)
  useLayoutEffect(() => node.handleKeys(onKey), [node, onKey])
  useLayoutEffect(() => onLeave && node.listen((hasFocus) => hasFocus || onLeave()), [node, onLeave])
  return (
    <div ref={ref} style={{ display: 'contents' }}>
      <FocusParent node={node}>{children}</FocusParent>
    </div>
  )
}

/** Draws a focus zone: `children` gets the zone and asks it for each item's node. */
export function FocusZoneRegion({
  children,
  className,
  style,
  ...config
}: FocusZoneConfig & { children: (zone: FocusZone) => ReactNode; className?: string; style?: CSSProperties }) {
  const [zone] = useState(() => new FocusZone(config))
  const element = useRef<HTMLDivElement>(null)
  const focusRef = useFocusRef<HTMLDivElement>(zone.regionNode)
  const ref = useCallback(
    (mounted: HTMLDivElement | null) => {
      element.current = mounted
      return focusRef(mounted)
    },
    [focusRef],
  )
  zone.shellHeaderFocus = use(ShellHeaderContext)
  useLayoutEffect(() => zone.update(config))
  useLayoutEffect(() => {
    zone.bump = (direction) => playEdgeBump(element.current, direction)
    zone.mount()
    return () => zone.unmount()
  }, [zone])
  useAutofocus(zone.regionNode, config.autofocus)
  return (
    <div ref={ref} className={className} style={style}>
      <FocusParent node={zone.regionNode}>{children(zone)}</FocusParent>
    </div>
  )
}

const bumpSteps = [0, 0.25, 0.5, 0.75, 1]

/**
 * Shows that there is nothing beyond this edge: the content moves a little and comes back. With reduced motion it dims
 * instead.
 */
export function playEdgeBump(element: HTMLElement | null, direction: FocusDirection) {
  if (!element) return
  const reduced = reducedMotion()
  const towardsEnd = isRightToLeft() ? -1 : 1
  const [x, y] = { above: [0, 1], below: [0, -1], start: [towardsEnd, 0], end: [-towardsEnd, 0] }[direction] as [
    number,
    number,
  ]
  element.animate(
    bumpSteps.map((t) => {
      const size = Math.sin(Math.PI * t)
      return reduced ? { opacity: 1 - 0.25 * size } : { transform: `translate(${x * 6 * size}px, ${y * 6 * size}px)` }
    }),
    { duration: reduced ? 100 : 80 },
  )
}
