import { useEffect, useRef, useState } from 'react'

const shownMs = 2000

/** For buttons such as "Copy": whether the action has just been done, and how to run it. */
export function useDoneFeedback(action: () => Promise<unknown>): [isDone: boolean, run: () => void] {
  const [isDone, setDone] = useState(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  const run = () => {
    action()
      .then(() => {
        setDone(true)
        clearTimeout(timer.current)
        timer.current = setTimeout(() => setDone(false), shownMs)
      })
      .catch(reportError)
  }
  return [isDone, run]
}
