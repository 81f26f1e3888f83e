import { useState } from 'react'

/** Chooses the first `most` pictures, and replaces each that is missing by one of the rest. */
export function usePresent(pictures: readonly string[], most: number) {
  const [missing, setMissing] = useState<ReadonlySet<string>>(new Set())
  const others = pictures.slice(most).filter((picture) => !missing.has(picture))
  const shown = pictures.slice(0, most).map((picture) => (missing.has(picture) && others.shift()) || picture)
  return [shown, (picture: string) => setMissing((old) => new Set(old).add(picture))] as const
}
