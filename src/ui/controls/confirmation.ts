import { useEffect, useState } from 'react'

const confirmationMs = 2000

/** For "Copied" in the place of a label: true for a moment after each call. */
export function useConfirmation(): [isConfirmed: boolean, confirm: () => void] {
  const [last, setLast] = useState<object | null>(null)
  useEffect(() => {
    if (!last) return
    const timer = setTimeout(setLast, confirmationMs, null)
    return () => clearTimeout(timer)
  }, [last])
  return [last !== null, () => setLast({})]
}
