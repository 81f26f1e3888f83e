import { defaultUserAgent, UserAgentPresets } from '../../../core/network/request_headers.ts'
import { withScheme } from '../../../core/network/server_address.ts'
import { nameOrHost, readListAddress, readLogin } from '../xtream_address.ts'
import type { PlaylistDraft } from './playlist_manager.ts'

/** The form for a new account, as the user is filling it in. */
export interface XtreamFormValue extends FormValue {
  host: string
  username: string
  password: string
}

export interface M3uFormValue extends FormValue {
  url: string
}

interface FormValue {
  name: string
  userAgentPreset: string
  customUserAgent: string
  epgUrl: string
}

/** Stands in place of a preset's name when the user types his own User-Agent. */
export const customUserAgentPreset = '__custom__'

const emptyForm: FormValue = { name: '', userAgentPreset: 'VLC', customUserAgent: '', epgUrl: '' }
export const emptyXtreamForm: XtreamFormValue = { ...emptyForm, host: '', username: '', password: '' }
export const emptyM3uForm: M3uFormValue = { ...emptyForm, url: '' }

/** Whether the form is complete enough to try the login. */
export function isXtreamFormComplete(form: XtreamFormValue): boolean {
  return readLogin(form) !== null
}

export function isM3uFormComplete({ url }: M3uFormValue): boolean {
  return readListAddress(url) !== null
}

const nowhere = { host: null, username: null, password: null, m3uUrl: null }

export function xtreamDraft(form: XtreamFormValue): PlaylistDraft {
  return { ...draftOf(form, form.host), kind: 'xtream', ...nowhere, ...readLogin(form) }
}

export function m3uDraft(form: M3uFormValue): PlaylistDraft {
  return { ...draftOf(form, form.url), kind: 'm3u_url', ...nowhere, m3uUrl: readListAddress(form.url) }
}

/** The User-Agent that the user has chosen. `fallback` is used if his own text is empty. */
export function userAgentFromForm(preset: string, custom: string, fallback: string | null): string {
  const chosen =
    preset === customUserAgentPreset ? custom.trim() : UserAgentPresets[preset as keyof typeof UserAgentPresets]
  return chosen || fallback || defaultUserAgent
}

export function userAgentPresetFor(userAgent: string | null): string {
  const preset = Object.entries(UserAgentPresets).find(([, text]) => text === userAgent)
  return preset?.[0] ?? customUserAgentPreset
}

export interface HeaderRow {
  name: string
  value: string
}

/** Turns rows into headers. Rows without a name are left out; of two with the same name, the later one counts. */
export function customHeadersFromForm(rows: readonly HeaderRow[]): Record<string, string> {
  const named = rows.map(({ name, value }) => [name.trim(), value.trim()] as const).filter(([name]) => name !== '')
  return Object.fromEntries(named)
}

function draftOf({ name, userAgentPreset, customUserAgent, epgUrl }: FormValue, address: string) {
  return {
    name: nameOrHost(name, address),
    userAgent: userAgentFromForm(userAgentPreset, customUserAgent, null),
    epgUrl: withScheme(epgUrl) || null,
  }
}
