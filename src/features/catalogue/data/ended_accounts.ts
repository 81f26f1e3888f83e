import { accountEnd } from '../account_end.ts'
import { XtreamAccountEnded } from '../import_errors.ts'
import type { XtreamUserInfo } from './xtream_answers.ts'

/** What the server says about the account behind a playlist. The answer may come late. Null if there is none. */
export type AskedAccount = Promise<XtreamUserInfo | null>

/** Throws `XtreamAccountEnded` if the account has ended. */
export async function refuseEnded(account: AskedAccount, cause?: unknown) {
  const info = await account
  const end = info && accountEnd(info.status, info.expires)
  if (end) throw new XtreamAccountEnded(end, cause)
}

/**
 * Throws if the new list is at most half as long as the old one and the account has ended. Such an account often gives
 * an empty list, or a single channel with a notice, which mustn't replace what the playlist has.
 */
export async function refuseRemains(account: AskedAccount, count: number, oldCount: number) {
  if (count <= oldCount / 2) await refuseEnded(account)
}
