/** Why a provider's account gives nothing any more. */
export type AccountEnd = 'expired' | 'banned'

export function accountEnd(status: string | null, expires: Date | null, now = new Date()): AccountEnd | null {
  const word = status?.trim().toLowerCase()
  if (word === 'banned' || word === 'disabled') return 'banned'
  return word === 'expired' || (expires !== null && expires <= now) ? 'expired' : null
}
