import type { Playlist } from '../../../database/records.ts'
import { accountEnd } from '../../catalogue/account_end.ts'

/** What the provider's answer says of the user's account. */
export type ProviderAccountState = 'active' | 'expiringSoon' | 'expired' | 'banned' | 'trial' | 'unknown'

type AccountColumns = Pick<Playlist, 'accountCheckedAt' | 'accountExpiresAt' | 'accountIsTrial' | 'accountStatus'>

const dayMs = 24 * 3_600_000

export function providerAccountState(account: AccountColumns, now = new Date()): ProviderAccountState {
  const { accountCheckedAt, accountExpiresAt, accountIsTrial, accountStatus } = account
  if (!accountCheckedAt) return 'unknown'
  const end = accountEnd(accountStatus, accountExpiresAt, now)
  if (end) return end
  const leftMs = accountExpiresAt && accountExpiresAt.getTime() - now.getTime()
  if (leftMs !== null && leftMs <= 7 * dayMs) return 'expiringSoon'
  if (accountIsTrial) return 'trial'
  return leftMs === null && accountStatus?.trim().toLowerCase() !== 'active' ? 'unknown' : 'active'
}

/** Whole days until the account expires; 0 without a date. */
export function accountDaysLeft({ accountExpiresAt }: AccountColumns, now = new Date()): number {
  return accountExpiresAt ? Math.max(0, Math.trunc((accountExpiresAt.getTime() - now.getTime()) / dayMs)) : 0
}
