import { nextFrame } from '../motion/frames.ts'
import { focusTree } from './focus_tree.ts'
import type { FocusZone } from './focus_zone.ts'

/** Finds a mounted zone by its id, so that the focus can be handed over without knowing who built it. */
class FocusRegistry {
  readonly #zones = new Map<string, FocusZone>()

  register(zoneId: string, zone: FocusZone) {
    this.#zones.set(zoneId, zone)
  }

  /** A zone that was replaced under its id leaves the new one alone. */
  unregister(zoneId: string, zone: FocusZone) {
    if (this.#zones.get(zoneId) === zone) this.#zones.delete(zoneId)
  }

  lookup(zoneId: string): FocusZone | undefined {
    return this.#zones.get(zoneId)
  }

  async focusZone(zoneId: string, target?: string): Promise<boolean> {
    const zone = this.lookup(zoneId)
    return zone?.isReady() ? zone.requestFocus(target) : false
  }

  /**
   * For a button that is about to go, or it would take the focus with it. A finger needs none, and would see the list scroll
   * to where the focus was.
   */
  async backToZone(zoneId: string) {
    if (focusTree.highlightMode !== 'touch') await this.focusZone(zoneId)
  }

  /** Waits some frames for a zone that is still being built or loaded. */
  async waitForTarget(
    zoneId: string,
    {
      guard = () => true,
      accept = () => true,
      maxFrames = 30,
    }: { guard?: () => boolean; accept?: (zone: FocusZone) => boolean; maxFrames?: number } = {},
  ): Promise<FocusZone | undefined> {
    for (let frame = 0; guard(); frame++) {
      const zone = this.lookup(zoneId)
      if (zone?.isReady() && zone.config.status !== 'loading' && accept(zone)) return zone
      if (frame >= maxFrames) return undefined
      await nextFrame()
    }
    return undefined
  }
}

export const focusRegistry = new FocusRegistry()
