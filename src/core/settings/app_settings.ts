import { parseSupportedLocale, type Language } from '../translations/languages.ts'
import { boundedSetting, choiceSetting, flagSetting, setting } from './setting.ts'

// Every user setting with its key, default and bounds. Unknown texts read as the default.

/** The language that the user has chosen, or null to follow the device. */
export const appLanguageSetting = setting<string, Language | null>('i18n.language', 'string', parseSupportedLocale)
export const reduceAnimationsSetting = flagSetting('home.reduceAnimations', false)
/** A damaged value counts as locked. */
export const adultLockSetting = flagSetting('parental.lock_enabled_v1', false, { ifDamaged: true })
/** A hash of the PIN, or null without a PIN. A damaged value reads as '', which no PIN fits. */
export const parentalPinSetting = setting<string, string | null>(
  'parental.pin_hash_v1',
  'string',
  (stored) => stored ?? null,
  { ifDamaged: '' },
)
export const hardwareDecodeSetting = flagSetting('player_hw_decode_v1', true)
export const onboardingCompletedSetting = flagSetting('onboarding_completed_v1', false)
/** Whether crash reports are sent. The onboarding switches them on, and the user can switch them off in the settings. */
export const crashReportsSetting = flagSetting('crash_reporting_opt_in_v1', false)
export const playlistsOnWebToldSetting = flagSetting('playlists_on_web_told_v1', false)
/**
 * Whether the user has opened the onboarding again from the settings. If so, the notice about playlists on the web
 * stays when the onboarding ends.
 */
export const onboardingReplaySetting = flagSetting('playlists_on_web_onboarding_replay_v1', false)
/** The host has put a new database in the place of a damaged one, and the user hasn't heard of it yet. */
export const databaseMendedSetting = flagSetting('database_mended_v1', false)
/**
 * The key with which the user and this device sign in to the web portal. The `catalogue` worker gets and changes it.
 */
export const portalKeySetting = setting<string, string | null>('portal_key_v1', 'string', (stored) => stored || null)
/** Whether the program starts with the last channel. While it is null, only televisions do. */
export const resumeLastChannelSetting = setting<boolean, boolean | null>(
  'startup.resumeLastChannel',
  'boolean',
  (stored) => stored ?? null,
)

export const bufferSizeSetting = boundedSetting('playback.buffer_size_seconds', 8, 4, 20)
export const connectTimeoutSetting = boundedSetting('playback.connect_timeout_seconds', 10, 5, 60)
export const receiveTimeoutSetting = boundedSetting('playback.receive_timeout_seconds', 20, 5, 120)

export const defaultPlaylistSetting = setting<number, number | null>(
  'playlist.default',
  'number',
  (stored) => stored ?? null,
)
/** The colour as 0xAARRGGBB. */
export const accentColorSetting = setting<number, number>('theme.accent', 'number', (stored) => stored ?? 0xffff6a2b)

export const epgRefreshIntervals = ['off', 'h6', 'h12', 'daily'] as const
export type EpgRefreshInterval = (typeof epgRefreshIntervals)[number]
export const epgRefreshIntervalSetting = choiceSetting('epg.refreshInterval', epgRefreshIntervals, 'daily')

export const themeModes = ['dark', 'amoled', 'light', 'appleDark'] as const
export type ThemeMode = (typeof themeModes)[number]
export const themeModeSetting = choiceSetting('theme.mode', themeModes, 'appleDark')

export const ambientBackdropSetting = choiceSetting('home.ambient_backdrop_mode', ['on', 'off', 'auto'], 'auto')
export const splitViewQualitySetting = choiceSetting('player.splitViewQuality', ['lowest', 'auto'], 'lowest')
export const defaultPlayerSetting = choiceSetting(
  'playback.default_player',
  ['alwaysAsk', 'vlc', 'internal'],
  'internal',
)
