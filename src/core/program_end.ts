import { Emitter } from './state/emitter.ts'

const ends = new Emitter<void>()

/** Acts just before the program is closed or loaded anew: its screens are left without another word. */
export function beforeProgramEnds(act: () => void): () => void {
  const stop = ends.listen(act)
  globalThis.addEventListener?.('pagehide', act)
  return () => {
    stop()
    globalThis.removeEventListener?.('pagehide', act)
  }
}

/** For a program that goes on with another page, since its host or its screens have failed. */
export const tellProgramEnds = () => ends.emit()
