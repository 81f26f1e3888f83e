import { nextFrame } from '../motion/frames.ts'
import { focusTree } from './focus_tree.ts'
import type { FocusZone } from './focus_zone.ts'

/** Finds mounted focus zones by their ids, so that the focus can be handed to a zone without knowing who built it. */
class FocusRegistry {
  readonly #zones = new Map<string, FocusZone>()

  register(zoneId: string, zone: FocusZone) {
    this.#zones.set(zoneId, zone)
  }

  /** Does nothing if another zone has taken over the id. */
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
   * Gives the focus back to a zone before a focused button disappears. Does nothing while the user taps: he needs no
   * focus, and the zone's list would scroll to its focused item.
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
