import { expect, test } from 'vitest'
import { accountDaysLeft, providerAccountState } from './provider_account.ts'

const now = new Date('2026-03-05T12:00:00Z')
const account = (hoursLeft: number | null, accountStatus: string | null = 'Active', accountIsTrial = false) => ({
  accountCheckedAt: now,
  accountExpiresAt: hoursLeft === null ? null : new Date(now.getTime() + hoursLeft * 3_600_000),
  accountIsTrial,
  accountStatus,
})

test.each([
  [{ ...account(500), accountCheckedAt: null }, 'unknown', 20],
  [account(9000, ' DISABLED '), 'banned', 375],
  [account(9000, 'Expired'), 'expired', 375],
  [account(0), 'expired', 0],
  [account(-30), 'expired', 0],
  [account(7 * 24), 'expiringSoon', 7],
  [account(7 * 24 + 1), 'active', 7],
  [account(72, 'Active', true), 'expiringSoon', 3],
  [account(720, 'Active', true), 'trial', 30],
  [account(null), 'active', 0],
  [account(null, 'Pending'), 'unknown', 0],
  [account(720, 'Pending'), 'active', 30],
])('%j is %s', (given, state, daysLeft) => {
  expect(providerAccountState(given, now)).toBe(state)
  expect(accountDaysLeft(given, now)).toBe(daysLeft)
})
