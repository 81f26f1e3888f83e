import { useEffect } from 'react'
import { provider, type Ref } from '../../../core/state/container.ts'
import { Emitter } from '../../../core/state/emitter.ts'
import { keyPressOf } from '../../../ui/focus/keys.ts'

const restMs = 3000

/** The controls come with any key and go after 3 s without one. */
export class ControlsVisibility {
  #isShown = true
  #isHeld = false
  #timer: ReturnType<typeof setTimeout> | undefined
  readonly #changes = new Emitter<boolean>()

  readonly isShown = provider(
    'areControlsShown',
    (ref: Ref<boolean>): boolean => {
      ref.onDispose(this.#changes.listen(ref.set))
      return this.#isShown
    },
    { keepMs: 0 },
  )

  /** Somebody is there. */
  wake() {
    this.#show(true)
    if (!this.#isHeld) this.#timer = setTimeout(() => this.hide(), restMs)
  }

  hide() {
    this.#show(false)
  }

  /** Held, they don't go by themselves. Gives the way out, for when nobody sees them. */
  hold(isHeld: boolean): () => void {
    this.#isHeld = isHeld
    if (this.#isShown) this.wake()
    return () => clearTimeout(this.#timer)
  }

  #show(isShown: boolean) {
    clearTimeout(this.#timer)
    if (this.#isShown === isShown) return
    this.#isShown = isShown
    this.#changes.emit(isShown)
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
    const onKey = (event: KeyboardEvent) => keyPressOf(event).key !== 'back' && controls.wake()
    window.addEventListener('keydown', onKey, { capture: true })
    return () => window.removeEventListener('keydown', onKey, { capture: true })
  }, [controls, hasKeys])
}
