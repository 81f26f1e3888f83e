import { useEffect } from 'react'
import { provider, type Ref } from '../../../core/state/container.ts'
import { Emitter } from '../../../core/state/emitter.ts'
import { FocusNode, focusTree } from '../../../ui/focus/focus_tree.ts'
import { keyPressOf } from '../../../ui/focus/keys.ts'

const restMs = 3000

/** What is seen over the picture: texts tell what plays and how far it is, and there may be buttons beside them. */
export type ShownControls = 'nothing' | 'texts' | 'all'

/**
 * The controls come with any key or touch and go after 3 s without one. A finger finds all buttons. Keys find them by the
 * focus: while that is on the picture, a button would promise what the next key doesn't do.
 */
export class ControlsVisibility {
  /** Around them. */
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

  /** Somebody is there. */
  wake(by: 'key' | 'finger') {
    this.#isAwake = true
    this.#isTouched = by === 'finger'
    this.#tell()
  }

  hide() {
    this.#isAwake = false
    this.#tell()
  }

  /** Held, they don't go by themselves. Gives the way out, for when nobody sees them. */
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
    // Under a menu they stay as they are.
    if (this.#isInFront()) this.#hasFocus = this.node.hasFocus
    clearTimeout(this.#timer)
    if (this.#isAwake && !this.#isHeld) this.#timer = setTimeout(() => this.hide(), restMs)
    this.#changes.emit(this.#shown)
  }
}

/** Lets keys wake the controls. */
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
