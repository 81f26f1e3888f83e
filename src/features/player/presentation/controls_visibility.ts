import { useEffect } from 'react'
import { provider, type Ref } from '../../../core/state/container.ts'
import { Emitter } from '../../../core/state/emitter.ts'
import { FocusNode, focusTree } from '../../../ui/focus/focus_tree.ts'
import { keyPressOf } from '../../../ui/focus/keys.ts'

const restMs = 3000

/** What shows over the picture: nothing, the texts that tell what plays and how far it is, or also the buttons. */
export type ShownControls = 'nothing' | 'texts' | 'all'

/**
 * Shows the controls at any key or touch, and hides them after 3 s without one. A touch shows all buttons. A key shows
 * them only when one of them has the focus, since keys act on the picture otherwise.
 */
export class ControlsVisibility {
  /** The focus node around the controls. */
  readonly node = new FocusNode('player-controls', { canRequestFocus: false, skipTraversal: true })
  readonly #isInFront: () => boolean
  #isAwake = true
  #isTouched = focusTree.highlightMode === 'touch'
  #hasFocus = false
  #isHeld = false
  #timer: ReturnType<typeof setTimeout> | undefined
  readonly #changes = new Emitter<ShownControls>()

  readonly shown = provider(
    'shownControls',
    (ref: Ref<ShownControls>): ShownControls => {
      ref.onDispose(this.#changes.listen(ref.set))
      return this.#shown
    },
    { keepMs: 0 },
  )

  constructor(isInFront: () => boolean) {
    this.#isInFront = isInFront
    this.node.listen(() => this.#tell())
  }

  /** Shows the controls, for 3 s from now on. */
  wake(by: 'key' | 'finger') {
    this.#isAwake = true
    this.#isTouched = by === 'finger'
    this.#tell()
  }

  hide() {
    this.#isAwake = false
    this.#tell()
  }

  /** While held, the controls don't hide by themselves. Returns a function that stops their timer. */
  hold(isHeld: boolean): () => void {
    this.#isHeld = isHeld
    this.#tell()
    return () => clearTimeout(this.#timer)
  }

  get #shown(): ShownControls {
    if (!this.#isAwake) return 'nothing'
    return this.#isTouched || this.#hasFocus ? 'all' : 'texts'
  }

  #tell() {
    // While a menu has the focus, the buttons below it stay as they are.
    if (this.#isInFront()) this.#hasFocus = this.node.hasFocus
    clearTimeout(this.#timer)
    if (this.#isAwake && !this.#isHeld) this.#timer = setTimeout(() => this.hide(), restMs)
    this.#changes.emit(this.#shown)
  }
}

/** Lets every key but Back show the controls. */
export function useControlsVisibility(
  controls: ControlsVisibility,
  { isHeld, hasKeys }: { isHeld: boolean; hasKeys: boolean },
) {
  useEffect(() => controls.hold(isHeld), [controls, isHeld])
  useEffect(() => {
    if (!hasKeys) return
    const onKey = (event: KeyboardEvent) => keyPressOf(event).key !== 'back' && controls.wake('key')
    window.addEventListener('keydown', onKey, { capture: true })
    return () => window.removeEventListener('keydown', onKey, { capture: true })
  }, [controls, hasKeys])
}
