import { accountEnd } from '../account_end.ts'
import { XtreamAccountEnded } from '../import_errors.ts'
import type { XtreamUserInfo } from './xtream_answers.ts'

/** What the server says of the account behind a playlist, which may come late; none where it says nothing. */
export type AskedAccount = Promise<XtreamUserInfo | null>

/** Fails with the reason where the account has ended. */
export async function refuseEnded(account: AskedAccount, cause?: unknown) {
  const info = await account
  const end = info && accountEnd(info.status, info.expires)
  if (end) throw new XtreamAccountEnded(end, cause)
}

/**
 * An account that has ended often gives an empty list, or a single channel that tells of it. Neither takes the place of
 * what the playlist has.
 */
export async function refuseRemains(account: AskedAccount, count: number, oldCount: number) {
  if (count <= oldCount / 2) await refuseEnded(account)
}
