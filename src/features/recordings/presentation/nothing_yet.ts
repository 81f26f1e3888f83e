import { useEffect, useState } from 'react'
import type { Recording } from '../../../database/records.ts'

/** How long a recording may run before its row has a file size. If anything comes, the size is stored by then. */
const patienceMs = 12_000

/** Whether a recording has run for some seconds, and its provider has sent nothing. */
export function useIsNothingThere({ status, startedAt, fileSizeBytes }: Recording): boolean {
  const since = status === 'running' && fileSizeBytes === 0 ? startedAt?.getTime() : undefined
  const [lateSince, setLateSince] = useState<number>()
  useEffect(() => {
    if (since === undefined) return
    const timer = setTimeout(() => setLateSince(since), since + patienceMs - Date.now())
    return () => clearTimeout(timer)
  }, [since])
  return since !== undefined && lateSince === since
}
