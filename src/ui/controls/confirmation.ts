import { useEffect, useState } from 'react'

const confirmationMs = 2000

/** Tells whether `confirm` was called a moment ago, so that a button can say "Copied" in place of its label. */
export function useConfirmation(): [isConfirmed: boolean, confirm: () => void] {
  const [last, setLast] = useState<object | null>(null)
  useEffect(() => {
    if (!last) return
    const timer = setTimeout(setLast, confirmationMs, null)
    return () => clearTimeout(timer)
  }, [last])
  return [last !== null, () => setLast({})]
}
