import { expect, test } from 'vitest'
import {
  customHeadersFromForm,
  customUserAgentPreset,
  emptyM3uForm,
  emptyXtreamForm,
  isM3uFormComplete,
  isXtreamFormComplete,
  m3uDraft,
  userAgentFromForm,
  userAgentPresetFor,
  xtreamDraft,
} from './playlist_drafts.ts'

const login = { ...emptyXtreamForm, name: ' TV ', host: ' http://host/c/ ', username: ' me ', password: ' x ' }
const list = { ...emptyM3uForm, name: 'TV', url: ' http://host/list.m3u ' }

test('only complete forms can be sent', () => {
  expect(isXtreamFormComplete(login)).toBe(true)
  for (const field of ['host', 'username', 'password'])
    expect(isXtreamFormComplete({ ...login, [field]: ' ' }), field).toBe(false)
  expect(isXtreamFormComplete({ ...login, host: 'host' })).toBe(false)
  expect(isM3uFormComplete(list)).toBe(true)
  expect(isM3uFormComplete({ ...list, url: ' ' })).toBe(false)
})

test('what becomes of the forms', () => {
  const account = { kind: 'xtream', name: 'TV', host: 'http://host', username: 'me', password: 'x', m3uUrl: null }
  expect(xtreamDraft({ ...login, epgUrl: ' ' })).toMatchObject({ ...account, epgUrl: null })
  expect(m3uDraft(list)).toMatchObject({ kind: 'm3u_url', m3uUrl: 'http://host/list.m3u', host: null })
  expect(m3uDraft({ ...list, epgUrl: 'host/guide' }).epgUrl).toBe('http://host/guide')
  // Without a name, a playlist is called by its host.
  expect(xtreamDraft({ ...login, name: ' ', host: 'http://tv.example:8080/c' }).name).toBe('tv.example')
  expect(m3uDraft({ ...list, name: '' }).name).toBe('host')
})

test('user agents and headers', () => {
  expect(userAgentFromForm('Exoplayer', 'Mine', null)).toBe('ExoPlayerLib/2.19.1')
  expect(userAgentFromForm(customUserAgentPreset, ' Mine ', 'Old')).toBe('Mine')
  expect(userAgentFromForm(customUserAgentPreset, ' ', 'Old')).toBe('Old')
  expect(userAgentFromForm(customUserAgentPreset, ' ', null)).toMatch(/^VLC/)
  expect(['ExoPlayerLib/2.19.1', 'Mine'].map(userAgentPresetFor)).toEqual(['Exoplayer', customUserAgentPreset])
  const rows = [
    { name: ' Referer ', value: 'a' },
    { name: ' ', value: 'nobody' },
    { name: 'Cookie', value: '' },
    { name: 'Referer', value: ' b ' },
  ]
  expect(Object.entries(customHeadersFromForm(rows))).toEqual([
    ['Referer', 'b'],
    ['Cookie', ''],
  ])
})
