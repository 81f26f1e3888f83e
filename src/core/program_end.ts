import { Emitter } from './state/emitter.ts'

const ends = new Emitter<void>()

/** Calls `act` just before the screens go: the page is closed or reloaded, or the program has failed. */
export function beforeProgramEnds(act: () => void): () => void {
  const stop = ends.listen(act)
  globalThis.addEventListener?.('pagehide', act)
  return () => {
    stop()
    globalThis.removeEventListener?.('pagehide', act)
  }
}

/**
 * Runs what `beforeProgramEnds` has registered. Call it where the screens go but the browser's page stays, as after a
 * crash.
 */
export const tellProgramEnds = () => ends.emit()
