import { useState } from 'react'

/** The first pictures, and in the place of each that is missing one of the others. */
export function usePresent(pictures: readonly string[], most: number) {
  const [missing, setMissing] = useState<ReadonlySet<string>>(new Set())
  const others = pictures.slice(most).filter((picture) => !missing.has(picture))
  const shown = pictures.slice(0, most).map((picture) => (missing.has(picture) && others.shift()) || picture)
  return [shown, (picture: string) => setMissing((old) => new Set(old).add(picture))] as const
}
