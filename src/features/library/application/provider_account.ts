import type { Playlist } from '../../../database/records.ts'

/** What the provider's answer says of the user's account. */
export type ProviderAccountState = 'active' | 'expiringSoon' | 'expired' | 'banned' | 'trial' | 'unknown'

export type ProviderAccount = Pick<
  Playlist,
  'accountCheckedAt' | 'accountExpiresAt' | 'accountIsTrial' | 'accountStatus'
>

const dayMs = 24 * 3_600_000

export function providerAccountState(account: ProviderAccount, now = new Date()): ProviderAccountState {
  const { accountCheckedAt, accountExpiresAt, accountIsTrial, accountStatus } = account
  if (!accountCheckedAt) return 'unknown'
  const status = accountStatus?.trim().toLowerCase()
  const leftMs = accountExpiresAt && accountExpiresAt.getTime() - now.getTime()
  if (status === 'banned' || status === 'disabled') return 'banned'
  if (status === 'expired' || (leftMs !== null && leftMs <= 0)) return 'expired'
  if (leftMs !== null && leftMs <= 7 * dayMs) return 'expiringSoon'
  if (accountIsTrial) return 'trial'
  return leftMs === null && status !== 'active' ? 'unknown' : 'active'
}

/** Whole days until the account expires; 0 without a date. */
export function accountDaysLeft({ accountExpiresAt }: ProviderAccount, now = new Date()): number {
  return accountExpiresAt ? Math.max(0, Math.trunc((accountExpiresAt.getTime() - now.getTime()) / dayMs)) : 0
}
