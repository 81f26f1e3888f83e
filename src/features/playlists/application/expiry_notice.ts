import { setting, writeSettingWithReadBack } from '../../../core/settings/setting.ts'
import { byKey, provider, type Container } from '../../../core/state/container.ts'
import { localIsoTime } from '../../../core/text/clock.ts'
import { today } from '../../../ui/clock_time.ts'
import { effectivePlaylist } from '../../library/application/playlist_state.ts'
import { accountDaysLeft, providerAccountState } from '../../library/application/provider_account.ts'

/** The account behind the selected playlist has ended, or will within days. */
export interface PlaylistExpiryBanner {
  readonly playlistId: number
  readonly playlistName: string
  readonly state: 'expired' | 'expiringSoon'
  readonly daysLeft: number
  readonly expiresAt: Date | null
}

/** The notice that the user has dismissed. When it says that the account has ended, it comes back the next day. */
interface Dismissal {
  kind: string
  expiresAt: string | null
  day: string
}

const playlistAlertDismissal = byKey((playlistId: number) =>
  setting<string, string | null>(`playlistAlert.dismissed.${playlistId}`, 'string', (stored) => stored ?? null),
)

export const playlistExpiryBanner = provider('playlistExpiryBanner', (ref): PlaylistExpiryBanner | null => {
  // Changes at midnight. Then the days left are counted anew, since a television may run for weeks.
  const day = localDateText(new Date(ref.watch(today)))
  const playlist = ref.watch(effectivePlaylist)
  if (!playlist) return null
  const state = providerAccountState(playlist)
  if (state !== 'expired' && state !== 'expiringSoon') return null
  const { id, name, accountExpiresAt: expiresAt } = playlist
  const dismissed = readDismissal(ref.watch(playlistAlertDismissal(id)))
  const isPutAway =
    dismissed?.kind === state &&
    dismissed.expiresAt === (expiresAt && localDateText(expiresAt)) &&
    (state === 'expiringSoon' || dismissed.day === day)
  if (isPutAway) return null
  return { playlistId: id, playlistName: name, state, daysLeft: accountDaysLeft(playlist), expiresAt }
})

/** Dismisses the notice. Returns false, and the notice stays, if that couldn't be stored. */
export function dismissExpiryNotice(c: Container, { playlistId, state, expiresAt }: PlaylistExpiryBanner) {
  const dismissal: Dismissal = {
    kind: state,
    expiresAt: expiresAt && localDateText(expiresAt),
    day: localDateText(new Date()),
  }
  return writeSettingWithReadBack(c, playlistAlertDismissal(playlistId), JSON.stringify(dismissal))
}

function readDismissal(stored: string | null): Dismissal | null {
  try {
    return stored === null ? null : (JSON.parse(stored) as Dismissal)
  } catch {
    // A damaged setting only makes the notice show once more.
    return null
  }
}

/** Gives the date as "2026-03-07", in the device's time zone. */
const localDateText = (time: Date) => localIsoTime(time).slice(0, 10)
