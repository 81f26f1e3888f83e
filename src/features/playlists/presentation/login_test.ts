import { playlistWork } from '../../catalogue/application/playlist_work.ts'
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { data, failed, loading, type Async } from '../../../core/state/async.ts'
import { useContainer } from '../../../core/state/react.tsx'
import { isXtreamFormComplete, xtreamDraft, type XtreamFormValue } from '../../catalogue/application/playlist_drafts.ts'
import type { XtreamUserInfo } from '../../catalogue/application/playlist_manager.ts'

/**
 * The test of the login that the user types. `outcome` is null until the login has been tried as it now stands in the
 * form.
 */
export interface LoginTest {
  outcome: Async<XtreamUserInfo> | null
  run: () => void
}

const typingPauseMs = 800

/** Tries the login by itself when the user has stopped typing, as long as the form is shown. */
export function useLoginTest(
  { host, username, password, userAgentPreset, customUserAgent }: XtreamFormValue,
  isShown: boolean,
): LoginTest {
  const c = useContainer()
  const [last, setLast] = useState<{ login: string; outcome: Async<XtreamUserInfo> } | null>(null)
  const endTrial = useRef(() => {})
  // The playlist's name and guide aren't sent to the server, so that changing them starts no new test.
  const form = useMemo(
    () => ({ name: '', epgUrl: '', host, username, password, userAgentPreset, customUserAgent }),
    [host, username, password, userAgentPreset, customUserAgent],
  )
  const login = JSON.stringify(form)
  const isComplete = isXtreamFormComplete(form)

  const run = useCallback(() => {
    if (!isComplete) return
    const ending = new AbortController()
    endTrial.current()
    endTrial.current = () => ending.abort()
    setLast({ login, outcome: loading })
    // An answer is dropped if the login in the form has changed since.
    const tell = (outcome: Async<XtreamUserInfo>) => setLast((now) => (now?.login === login ? { login, outcome } : now))
    c.read(playlistWork)
      .testXtreamCredentials(xtreamDraft(form), ending.signal)
      .then(
        (account) => tell(data(account)),
        (error: unknown) => ending.signal.aborted || tell(failed(error)),
      )
  }, [c, isComplete, login, form])

  useEffect(() => {
    if (!isShown) return
    const timer = setTimeout(run, typingPauseMs)
    return () => {
      clearTimeout(timer)
      endTrial.current()
    }
  }, [run, isShown])
  return { outcome: last?.login === login ? last.outcome : null, run }
}
