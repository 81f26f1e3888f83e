import { expect, test } from 'vitest'
import { configureLogger } from '../../../core/log/logger.ts'
import { fixtureSettings } from '../../../core/settings/fixture_settings.ts'
import { settingsStore } from '../../../core/settings/setting.ts'
import { Container } from '../../../core/state/container.ts'
import { noTracks } from '../player_engine.ts'
import { FakeEngine } from './fake_engine.ts'
import { matchTrack, PlayerTracks, type TrackPreference } from './track_preferences.ts'

const track = (id: string, language: string | null = null, title: string | null = null) => ({
  id,
  language,
  title,
  codec: null,
  bitrate: null,
})
const tracks = [
  track('1', 'de'),
  track('2', 'EN', 'Stereo'),
  track('3', 'en', ' Commentary '),
  track('4', null, 'Stereo'),
]

test.each<[TrackPreference, string | undefined]>([
  [{ language: 'en' }, '2'],
  [{ language: 'ger' }, '1'],
  [{ language: ' En', title: 'commentary' }, '3'],
  [{ language: 'en', title: 'Surround' }, '2'],
  [{ language: 'fr', title: 'Stereo' }, undefined],
  [{ title: 'STEREO' }, '2'],
  [{ title: 'Surround' }, undefined],
  [{}, undefined],
])('of four tracks %j wants %s', (preference, id) => {
  expect(matchTrack(preference, tracks)?.id).toBe(id)
})

test('a single track fits whoever wants nothing special', () => {
  expect(matchTrack({}, [track('1', 'de')])?.id).toBe('1')
  expect(matchTrack({ language: 'en' }, [track('1', 'de')])).toBeUndefined()
})

test.each([
  ['{"language":"en"}', ['audio 2', 'subtitle 2']],
  ['{"disabled":true}', ['subtitle no']],
  ['{', []],
])('%s is chosen once for a stream, subtitles as soon as they are known', async (stored, chosen) => {
  const settings = await fixtureSettings({
    player_pref_audio_v2: stored.replace('{"disabled":true}', ''),
    player_pref_subtitle_v2: stored,
  })
  const engine = new FakeEngine()
  const restore = new PlayerTracks(
    new Container().override(settingsStore, () => settings),
    () => engine,
  )
  restore.apply(engine, { ...noTracks, audio: tracks })
  restore.apply(engine, { ...noTracks, audio: tracks, subtitle: tracks })
  restore.apply(engine, { ...noTracks, audio: tracks, subtitle: tracks })
  expect(engine.chosenTracks).toEqual(chosen)
  restore.startOver()
  restore.apply(engine, { ...noTracks, audio: tracks, subtitle: tracks })
  expect(engine.chosenTracks).toEqual([...chosen, ...chosen])
})

test('a track that the engine refuses changes nothing', async () => {
  configureLogger({ print: () => {} })
  const settings = await fixtureSettings()
  const engine = new FakeEngine()
  engine.setAudioTrack = engine.setSubtitleTrack = () => Promise.reject(new Error('unsupported format'))
  const chosen = new PlayerTracks(
    new Container().override(settingsStore, () => settings),
    () => engine,
  )
  for (const kind of ['audio', 'subtitle'] as const) await expect(chosen.choose(kind, '2')).resolves.toBeUndefined()
})
