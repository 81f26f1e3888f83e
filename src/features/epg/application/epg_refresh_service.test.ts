/*
 * Tests the guide refresh end to end: a real database, a local HTTP server and the real XMLTV
 * reader, with `EpgRefreshService` in between. A test fills `feeds` with what the server answers,
 * refreshes a playlist, and compares the programmes of the active revision with entries such as `a
 * 20 Film`. `runtime`, `service`, `feeds`, `asked` and `origin` are shared by the helpers and set
 * anew before each test, so a test that replaces one of them affects only itself. Tests of
 * interruptions wrap the reader so that it halts at a chosen programme, change the database
 * meanwhile, and let it go on. The last tests also use `RefreshClaim` directly, with a shifted
 * clock or shifted marks.
 */
import { userMessageForError } from '../../../core/errors/user_messages.ts'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { Catalogue } from '../../../../tools/provider/catalogue.ts'
import { startProvider } from '../../../../tools/provider/provider.ts'
import { DiskFull } from '../../../core/errors/disk_full.ts'
import { configureLogger } from '../../../core/log/logger.ts'
import type { HttpClient } from '../../../core/network/http.ts'
import { insertChannels } from '../../../database/fixture_rows.ts'
import type { Playlist } from '../../../database/records.ts'
import type { ChannelRow } from '../../../database/schema.ts'
import { readGuide } from '../../../host/workers/read_guide.ts'
import { serveForTest } from '../../../platform/node/fixture_server.ts'
import { mountSmallDisk } from '../../../platform/node/fixture_disk.ts'
import { fixtureRuntime } from '../../../platform/node/fixture_runtime.ts'
import { EpgFetchException, EpgFormatException } from '../data/epg_exceptions.ts'
import { ClaimLost, RefreshClaim } from '../data/refresh_claim.ts'
import { EpgRefreshService } from './epg_refresh_service.ts'
import { guideProblem, readSourceError } from './source_errors.ts'
import type { ReadGuide } from './guide_import.ts'

let runtime: Awaited<ReturnType<typeof fixtureRuntime>>
let service: EpgRefreshService
/** What the server answers at each path; a number is the status of a refusal. */
let feeds: Record<string, string | number | Uint8Array>
/** The paths that were asked for. */
let asked: string[]
let origin: string

// The server's handler reads `feeds` and `asked` at each request, not when it is set up. Tests can
// therefore assign a whole new object or change a single feed between two refreshes.
beforeEach(async () => {
  configureLogger({ print: () => {} })
  runtime = await fixtureRuntime()
  service = new EpgRefreshService(runtime, readGuide)
  feeds = {}
  asked = []
  const server = await serveForTest((request, response) => {
    // Cuts off only the leading slash. A query string stays in the path, so a feed with a query
    // needs it in its key, such as `bad?username=me&password=secret`.
    const path = request.url!.slice(1)
    asked.push(path)
    // A path without a feed is refused with 404. An empty string is a feed of its own, because
    // `??` replaces only null and undefined.
    const feed = feeds[path] ?? 404
    if (typeof feed === 'number') response.writeHead(feed).end('no')
    else if (typeof feed === 'string' && feed.endsWith('BREAKS')) {
      // Drops the six letters of the marker and sends the rest. The connection is cut in the
      // callback of the write, so that the client gets a part of the body before the failure
      // instead of no answer at all.
      response.write(feed.slice(0, -6), () => response.destroy())
    } else response.end(feed)
  })
  origin = server.origin
})
// Looks up `runtime` when the test is over, so it closes the one that is current then, even if the
// test has put another in its place.
afterEach(() => runtime[Symbol.asyncDispose]())

const now = new Date()
/**
 * The default channels cover the cases of the guides below. A channel id serves as the provider's
 * stream id and as the name, and it is also what the guides use as their channel id.
 */
async function addPlaylist(more: Partial<Playlist> = {}, channelIds = ['a', 'b', 'gone', 'late', 'orphan']) {
  const playlist = { name: 'TV', kind: 'm3u_url', userAgent: '', createdAt: now, updatedAt: now, ...more }
  const id = await runtime.database.playlists.insertPlaylist(playlist)
  await addChannels(id, channelIds)
  return id
}
const addChannels = (playlistId: number, ids: string[], more: Partial<ChannelRow> = {}) =>
  runtime.database.transaction(({ connection }) => {
    for (const id of ids) {
      const channel = { playlistId, providerStreamId: id, name: id, streamUrl: `http://host/${id}`, ...more }
      insertChannels(connection, [channel])
    }
  })
/**
 * Adds one after the other, because the order of the sources decides which one wins a time slot:
 * the first path has priority over the later ones.
 */
const addSources = async (playlistId: number, ...paths: string[]) => {
  for (const path of paths) await runtime.database.epgSources.addSource(playlistId, `${origin}/${path}`)
}

const hour = 3_600_000
/**
 * Midnight in UTC, as the epoch starts at midnight UTC and the division drops the rest of the day.
 * The guides are built from it and `shownGuide` subtracts it again, so the local time zone of the
 * machine plays no part.
 */
const midnight = Math.floor(Date.now() / (24 * hour)) * 24 * hour
/**
 * Keeps the digits of the ISO form and drops the milliseconds: `2030-01-01T20:00:00.000Z` becomes
 * `20300101200000000` and then `20300101200000`. XMLTV takes a time without an offset as UTC.
 */
const xmltvTime = (ms: number) => new Date(ms).toISOString().replace(/\D/g, '').slice(0, 14)
const channel = (id: string) => `<channel id="${id}"><display-name>${id}</display-name></channel>`
/** Turns entries such as `20 Film` into XMLTV: a programme at 20:00 today that lasts an hour. */
function programmes(channelId: string, ...list: string[]) {
  return list.map((entry) => {
    // The start is everything up to the first space and may be negative, broken or above 24. `-100
    // Old film` began 100 hours before today's midnight, and `30 Later` starts tomorrow at 06:00.
    const [, start, title] = /^(\S+) (.*)$/.exec(entry)!
    const at = midnight + Number(start) * hour
    return `<programme start="${xmltvTime(at)}" stop="${xmltvTime(at + hour)}" channel="${channelId}"><title>${title}</title></programme>`
  })
}
/**
 * Takes single elements and the lists that `programmes` returns side by side, and flattens them by
 * one level.
 */
const guide = (...parts: (string | string[])[]) => `<tv>${parts.flat().join('')}</tv>`

/** Lists the programmes that the program would show, such as `a 20 Film`. */
function shownGuide(playlistId: number, { withStop = false } = {}): Promise<string[]> {
  // The database holds seconds, the tests count in milliseconds. A start at 20:00 gives 20 again,
  // and an end at 21:06 gives 21.1.
  const hours = (time: unknown) => ((time as number) * 1000 - midnight) / hour
  return runtime.database.transaction(({ connection }) =>
    connection
      .values(
        `SELECT p.provider_channel_id, p.start, p.title, p.stop FROM epg_programs p JOIN epg_channels c ON c.id = p.epg_channel_id
         WHERE p.playlist_id = ? AND p.revision = (SELECT active_epg_revision FROM playlists WHERE id = ?)
           AND c.revision = p.revision AND c.provider_channel_id = p.provider_channel_id
         ORDER BY 1, 2, 3`,
        [playlistId, playlistId],
      )
      .map(([id, start, title, stop]) => `${id} ${hours(start)}${withStop ? `-${hours(stop)}` : ''} ${title}`),
  )
}
/**
 * Counts the rows of all revisions and playlists, unlike `shownGuide`, which sees only the active
 * revision. A difference between the two reveals rows that a refresh has left behind.
 */
const storedRows = () =>
  runtime.database.transaction(({ connection }) => connection.values('SELECT count(*) FROM epg_programs')[0]![0])

test("an account's guide arrives packed, and its channels find their programmes", async () => {
  const size = { channels: 20, movies: 0, series: 0, guideChannels: 20 }
  const provider = await startProvider(size)
  const { username, password, address } = provider
  const guideIds = Array.from(new Catalogue(size).channels(), ({ guideId }) => guideId ?? '')
  const id = await addPlaylist({ kind: 'xtream', host: address, username, password }, guideIds)
  const steps = new Set<string>()
  // The second call comes before the first has finished, so it must get the same promise and in
  // the end the very same report object. Only the first caller's progress function is called.
  const [report, joined] = await Promise.all([
    service.refreshPlaylist(id, (step) => steps.add(step)),
    service.refreshPlaylist(id),
  ])
  await provider.close()
  expect(joined).toBe(report)
  // A set keeps the order in which its values first came in, so this checks the order of the steps
  // however often each one is reported.
  expect([...steps]).toEqual(['preparing_guide_database', 'downloading_epg', 'writing_epg', 'cleaning_up_old_guide'])
  expect(report).toMatchObject({ errors: [], skipped: false })
  expect(report.programmesImported).toBeGreaterThan(100)
  expect(await shownGuide(id)).toHaveLength(report.programmesImported)
  expect(await runtime.database.playlists.findPlaylistRow(id)).toMatchObject({
    activeEpgRevision: 1,
    epgRefreshStartedAt: null,
    epgLastRefreshedAt: expect.any(Date),
  })
})

test('the user orders the sources', async () => {
  const { epgSources } = runtime.database
  const id = await addPlaylist()
  // The elements are awaited in the order they are written, so the three sources get ascending
  // positions. Addresses and names are trimmed, and a name of blanks alone is stored as null.
  const [a, b, c] = [
    await epgSources.addSource(id, ' http://host/a ', ' '),
    await epgSources.addSource(id, 'http://host/b', ' Sport '),
    await epgSources.addSource(id, 'http://host/c'),
  ]
  const listed = async () => (await epgSources.selectSources(id)).map((source) => [source.url, source.displayName])
  const sources = [
    ['http://host/a', null],
    ['http://host/b', 'Sport'],
    ['http://host/c', null],
  ]
  expect(await listed()).toEqual(sources)
  await epgSources.reorderSources(id, [b, c, a])
  expect(await listed()).toEqual([sources[1], sources[2], sources[0]])
  await epgSources.deleteSource(c)
  await epgSources.addSource(id, 'http://host/d')
  // After the reordering b, c and a have the positions 0, 1 and 2. Deleting c leaves a gap that
  // isn't closed, and the new source goes behind the highest position: 0, 2, 3.
  expect((await epgSources.selectSources(id)).map(({ sortOrder }) => sortOrder)).toEqual([0, 2, 3])
  // The same address can't be added twice to a playlist. The database itself refuses it.
  await expect(epgSources.addSource(id, 'http://host/a')).rejects.toThrow(/UNIQUE/)
})

test('several sources make one guide', async () => {
  const id = await addPlaylist()
  await addSources(id, 'first', 'second', 'off')
  const [, , off] = await runtime.database.epgSources.selectSources(id)
  await runtime.database.epgSources.setSourceEnabled(off!.id, false)
  feeds = {
    // "late" is only defined by the second source, "orphan" by none, and the playlist has no "foreign".
    first: guide(
      channel('a'),
      channel('foreign'),
      programmes('a', '20 Film'),
      programmes('late', '21 Talk'),
      programmes('orphan', '1 Lost'),
      programmes('foreign', '20 Other'),
    ),
    second: guide(
      channel('a'),
      channel('late'),
      programmes('a', '20 Other', '21 News'),
      programmes('late', '22 Sport'),
    ),
    off: guide(channel('b'), programmes('b', '20 Off')),
  }
  const report = await service.refreshPlaylist(id)
  // The first source has the slot at 20:00 on "a", so `20 Other` is counted as a duplicate. `late
  // 21 Talk` counts although its channel is defined only in the second source. `orphan` is
  // reported as unknown, while `foreign` is left out without a message because a source does
  // define it.
  expect(await shownGuide(id)).toEqual(['a 20 Film', 'a 21 News', 'late 21 Talk', 'late 22 Sport'])
  expect(report).toMatchObject({
    channelsImported: 3,
    programmesImported: 4,
    errors: ['1 duplicate programmes deduped across sources', '1 programmes referenced unknown channels'],
  })
  expect(await storedRows()).toBe(4)
})

// An end that reaches into the next programme is cut at the start of that one, and a missing or
// empty span is stretched up to it. The order in the file doesn't matter, as "mixed" shows.
test('the programmes of a channel never overlap', async () => {
  const id = await addPlaylist({}, ['late', 'mixed', 'open', 'gaps'])
  await addSources(id, 'first', 'second')
  /** Turns entries such as `20-21.1 Film` into XMLTV: from 20:00 to 21:06. The end may be missing. */
  const programmes = (channelId: string, ...list: string[]) => [
    channel(channelId),
    ...list.map((entry) => {
      // The title is the single word after the last space. For `20- A` the stop is an empty
      // string.
      const [, start, stop, title] = /^(.+)-(.*) (.+)$/.exec(entry)!
      const [from, to] = [start, stop].map((time) => xmltvTime(midnight + Number(time) * hour))
      // With an empty stop, `to` has been computed as midnight, since `Number('')` is 0. The `&&`
      // then yields the empty string, so that this wrong time never gets into the feed and the
      // attribute is missing altogether.
      return `<programme start="${from}" ${stop && `stop="${to}"`} channel="${channelId}"><title>${title}</title></programme>`
    }),
  ]
  // In "gaps" the first source has 20 to 21 and 23 to 24. Of the second, `19.5-20.5` and
  // `20.5-22.1` touch A and are dropped whole, and `23-24` is taken already. B fits at 21 and is
  // cut to 22 by C, and C is cut to 23 by D, which comes from the other source.
  feeds = {
    first: guide(
      programmes('late', '20-21.1 A', '21-22.1 B', '22-23.1 C'),
      programmes('mixed', '23-24 D', '20-21.1 A', '22-23.1 C', '21-22.1 B'),
      programmes('open', '20- A', '21-21 B', '22- C'),
      programmes('gaps', '20-21 A', '23-24 D'),
    ),
    second: guide(programmes('gaps', '19.5-20.5 No', '20.5-22.1 No', '21-22.1 B', '22-23.1 C', '23-24 No', '24-25 E')),
  }
  await service.refreshPlaylist(id)
  expect(await shownGuide(id, { withStop: true })).toEqual([
    'gaps 20-21 A',
    'gaps 21-22 B',
    'gaps 22-23 C',
    'gaps 23-24 D',
    'gaps 24-25 E',
    'late 20-21 A',
    'late 21-22 B',
    'late 22-23.1 C',
    'mixed 20-21 A',
    'mixed 21-22 B',
    'mixed 22-23 C',
    'mixed 23-24 D',
    // The last programme of "open" is left out: nothing tells when it ends.
    'open 20-21 A',
    'open 21-22 B',
  ])
})

test("an account's own guide fills the gaps of the added ones, unless the user has it among them", async () => {
  // The account's password is `a+b`. The plus must be sent as `%2B`, as a bare plus in a query can
  // be read as a space, and the server finds this feed only under exactly this path and query.
  const own = 'xmltv.php?username=me&password=a%2Bb'
  // Earlier versions stored addresses as they were typed.
  const typed = `${origin}/typed`.replace('http://', '')
  const id = await addPlaylist({ kind: 'xtream', host: origin, username: 'me', password: 'a+b', epgUrl: typed })
  await addSources(id, 'added')
  const { epgSources } = runtime.database
  const typedSource = await epgSources.addSource(id, typed)
  feeds = {
    added: guide(channel('a'), programmes('a', '20 Film')),
    typed: guide(channel('a'), programmes('a', '22 Late')),
    [own]: guide(channel('a'), channel('b'), programmes('a', '20 Other', '21 Talk'), programmes('b', '20 News')),
  }
  await service.refreshPlaylist(id)
  const whole = ['a 20 Film', 'a 21 Talk', 'a 22 Late', 'b 20 News']
  expect(await shownGuide(id)).toEqual(whole)
  // The added sources still answer. The own guide's failure isn't listed among the errors, and
  // what it brought last time, `a 21 Talk` and `b 20 News`, stays.
  feeds[own] = 503
  expect(await service.refreshPlaylist(id)).toMatchObject({ errors: [] })
  expect(await shownGuide(id)).toEqual(whole)

  // A deleted source takes its programmes with it, and nothing else, even while another source fails.
  await epgSources.deleteSource(typedSource)
  await service.refreshPlaylist(id)
  expect(await shownGuide(id)).toEqual(['a 20 Film', 'a 21 Talk', 'b 20 News'])

  // The same address as the own guide, with the parameters in another order and `%2b` in small
  // letters. It must be recognised all the same: as the user has switched it off, the own guide
  // may not be fetched on its own account either.
  const off = await epgSources.addSource(id, `${origin}/xmltv.php?password=a%2bb&username=me`)
  await epgSources.setSourceEnabled(off, false)
  // Forgets the earlier requests, so that the list below holds those of the last refresh alone.
  asked = []
  await service.refreshPlaylist(id)
  expect(asked).toEqual(['added'])
  expect(await shownGuide(id)).toEqual(['a 20 Film'])
})

test('a channel that is added during a refresh has its programmes when that ends', async () => {
  const id = await addPlaylist({ epgUrl: `${origin}/guide` }, ['a'])
  feeds.guide = guide(channel('a'), channel('b'), programmes('a', '20 Film'), programmes('b', '20 News'))
  const { read, stopped, goOn } = readerThatStops(0)
  // The reader is fixed when a service is made, so a halting reader needs a service of its own.
  const refresh = new EpgRefreshService(runtime, read).refreshPlaylist(id)
  await stopped
  // The reader waits before the first programme, so the import began with a playlist that has only
  // "a". The refresh notices at its end that channels were added and runs a second time.
  await addChannels(id, ['b'])
  // The gate stays open from here on. The second run reads the feed again and comes to the same
  // halt, but the promise is already resolved.
  goOn()
  await refresh
  expect(await shownGuide(id)).toEqual(['a 20 Film', 'b 20 News'])
})

test("a source that the user takes away takes its own programmes along, and no others'", async () => {
  const { epgSources, playlists } = runtime.database
  const id = await addPlaylist({ epgUrl: `${origin}/own` })
  const [kept, gone] = [
    await epgSources.addSource(id, `${origin}/kept`),
    await epgSources.addSource(id, `${origin}/gone`),
  ]
  feeds = {
    own: guide(channel('a'), programmes('a', '20 Own')),
    kept: guide(channel('b'), programmes('b', '20 Kept')),
    gone: guide(channel('a'), channel('gone'), programmes('a', '21 Wrong'), programmes('gone', '20 Wrong')),
  }
  await service.refreshPlaylist(id)
  expect(await shownGuide(id)).toHaveLength(4)

  // The remaining sources fail at the first refresh after "gone" is deleted.
  await epgSources.deleteSource(gone)
  // Every source that is left now answers 503, so the refresh is rejected. The programmes of the
  // deleted source have to go even then, and those of the failing sources have to stay.
  feeds = { own: 503, kept: 503 }
  await expect(service.refreshPlaylist(id)).rejects.toThrow('503')
  expect(await shownGuide(id)).toEqual(['a 20 Own', 'b 20 Kept'])
  // The failed refresh doesn't stamp a new time, but it must not erase the time of the last good
  // one either.
  expect((await playlists.findPlaylistRow(id))!.epgLastRefreshedAt).not.toBeNull()

  // Switching a source off counts like deleting it: `b 20 Kept` disappears although this refresh
  // fails as well.
  await epgSources.setSourceEnabled(kept, false)
  await expect(service.refreshPlaylist(id)).rejects.toThrow('503')
  expect(await shownGuide(id)).toEqual(['a 20 Own'])
})

test.each(['deleted', 'switched off'])('a source that is %s while it is fetched fills nothing', async (how) => {
  const { epgSources } = runtime.database
  const id = await addPlaylist({ epgUrl: `${origin}/own` })
  const wrong = await epgSources.addSource(id, `${origin}/wrong`)
  // Both sources have a programme on "b" at 20:00. If the source that is taken away still counted,
  // its `20 Wrong` could hold the slot and keep `20 News` out.
  feeds = {
    own: guide(channel('b'), programmes('b', '20 News')),
    wrong: guide(channel('a'), channel('b'), programmes('a', '20 Wrong'), programmes('b', '20 Wrong')),
  }
  const { read, stopped, goOn } = readerThatStops(0)
  const refresh = new EpgRefreshService(runtime, read).refreshPlaylist(id)
  await stopped
  if (how === 'deleted') await epgSources.deleteSource(wrong)
  else await epgSources.setSourceEnabled(wrong, false)
  goOn()
  await refresh
  expect(await shownGuide(id)).toEqual(['b 20 News'])
  // The programmes of the removed source must be gone from the table, not merely hidden.
  expect(await storedRows()).toBe(1)
})

test('what only a failed source had stays, and its row says why it failed', async () => {
  const id = await addPlaylist()
  await addSources(id, 'good', 'bad?username=me&password=secret')
  feeds = {
    good: guide(channel('a'), channel('gone'), programmes('a', '20 Film', '22 Late'), programmes('gone', '20 Old')),
    'bad?username=me&password=secret': guide(
      channel('b'),
      programmes('a', '21 Extra'),
      programmes('b', '20 News', '21 Sport'),
    ),
  }
  await service.refreshPlaylist(id)
  feeds = {
    // No source defines the channel "b" this time, but the old guide does.
    good: guide(channel('a'), programmes('a', '20 New film'), programmes('b', '20 Fresh news')),
    'bad?username=me&password=secret': 503,
  }
  // Only one of two sources fails, so the refresh succeeds and names the failure in its report.
  // The address there has its credentials blacked out.
  const { errors } = await service.refreshPlaylist(id)
  expect(errors).toEqual([expect.stringMatching(/^Source "http:.*<redacted>": HTTP 503 fetching EPG from http:/)])
  // While a source fails, old programmes stay wherever the new guide has none.
  expect(await shownGuide(id)).toEqual([
    'a 20 New film',
    'a 21 Extra',
    'a 22 Late',
    'b 20 Fresh news',
    'b 21 Sport',
    'gone 20 Old',
  ])
  const [good, bad] = await runtime.database.epgSources.selectSources(id)
  expect(good).toMatchObject({ lastError: null, lastRefreshedAt: expect.any(Date) })
  expect(readSourceError(bad!.lastError!)).toMatchObject({ name: 'EpgFetchException', status: 503 })
  // The stored error is checked for the password and for the server's address, neither of which
  // may end up in the database row.
  expect(bad!.lastError).not.toMatch(/secret|127\.0\.0\.1/)

  // The provider's script dies after the first programme.
  feeds.good = guide(channel('a'), programmes('a', '20 New film'))
  feeds['bad?username=me&password=secret'] = `<tv>${channel('b')}${programmes('b', '20 Late news')}`
  // The feed has no closing `</tv>`. What came before the end still counts, so `20 Late news`
  // takes the slot at 20:00, but the source is treated as failed and the old `21 Sport` is kept.
  const cutOff = await service.refreshPlaylist(id)
  expect(cutOff.errors).toEqual([expect.stringMatching(/ended early$/)])
  expect((await shownGuide(id)).filter((entry) => entry.startsWith('b'))).toEqual(['b 20 Late news', 'b 21 Sport'])

  // Both sources work again, so what neither of them sends disappears.
  feeds['bad?username=me&password=secret'] = guide(channel('b'), programmes('b', '21 Sport'))
  await service.refreshPlaylist(id)
  expect(await shownGuide(id)).toEqual(['a 20 New film', 'b 21 Sport'])
})

test('a playlist that names no guide says so, rather than that a download failed', async () => {
  const id = await addPlaylist()
  // Turns the rejection into a value, so that the same error object can be given to
  // `userMessageForError`.
  const failure: unknown = await service.refreshPlaylist(id).catch((thrown: unknown) => thrown)
  const context = { language: 'en', connectTimeoutSeconds: 1, receiveTimeoutSeconds: 1 } as const
  expect(userMessageForError(failure, context)).toBe('This playlist has no EPG source yet.')
})

// Each `feed` is what the second refresh receives, after a first one has brought a good guide.
// `fails` lists what the error must hold: its message by pattern, other fields such as `status` by
// value. The two feeds that never close are megabytes long, so the reader has to give up on them
// with a format error.
for (const { what, feed, fails, error } of [
  { what: 'refused', feed: 404, error: EpgFetchException, fails: { status: 404, message: /^HTTP 404 fetching EPG/ } },
  { what: 'empty', feed: '', error: EpgFetchException, fails: { message: 'Empty EPG response body' } },
  { what: 'a guide without channels', feed: '<tv/>', error: EpgFetchException, fails: { message: /no usable data/ } },
  {
    what: 'one of channels alone',
    feed: guide(channel('a')),
    error: EpgFetchException,
    fails: { message: /no usable/ },
  },
  { what: 'a web page', feed: '<!doctype html><p>Hi', error: EpgFormatException, fails: { message: /is no XMLTV$/ } },
  {
    what: 'no gzip',
    feed: new Uint8Array([0x1f, 0x8b, 8, 1, 2, 3]),
    error: EpgFormatException,
    fails: { message: /^Corrupt gzip/ },
  },
  {
    what: 'endless',
    feed: `<tv x="${'x'.repeat(2e6)}`,
    error: EpgFormatException,
    fails: { message: /never closes$/ },
  },
  {
    what: 'one text with a million tags',
    feed: `<tv>${channel('a')}<programme start="20300101200000" channel="a"><title>${'a<b/>'.repeat(1e6)}`,
    error: EpgFormatException,
    fails: { message: /never closes$/ },
  },
  {
    what: 'broken off',
    feed: `${guide(channel('a'))}BREAKS`,
    error: EpgFetchException,
    fails: { message: /^Network error/ },
  },
]) {
  test(`a feed that is ${what} leaves the old guide`, async () => {
    // The blanks around the address are intended: a pasted address with blanks must work as well.
    const id = await addPlaylist({ epgUrl: ` ${origin}/guide ` })
    feeds.guide = guide(channel('a'), programmes('a', '20 Film'))
    await service.refreshPlaylist(id)
    feeds.guide = feed
    const failure: unknown = await service.refreshPlaylist(id).catch((thrown: unknown) => thrown)
    expect(failure).toBeInstanceOf(error)
    // The message is taken out because it is matched as a pattern, where a plain string only needs
    // to be contained. The remaining fields are compared as they are.
    const { message, ...fields } = fails as { message: string | RegExp }
    expect(failure).toMatchObject({ message: expect.stringMatching(message), ...fields })
    expect(await shownGuide(id)).toEqual(['a 20 Film'])
    // A failure must give the claim back. Otherwise the playlist would count as being refreshed
    // until the mark gets too old.
    expect(await runtime.database.playlists.findPlaylistRow(id)).toMatchObject({ epgRefreshStartedAt: null })
  })
}

test('why a part of the guide is missing is remembered until a refresh brings it', async () => {
  const id = await addPlaylist()
  await addSources(id, 'long', 'foreign', 'good')
  // The first feed has 130 MiB, more than a guide may have. The second is well formed, but the
  // playlist has no channel "x", so nothing of it fits. The third is good, which lets the refresh
  // succeed in spite of the other two.
  feeds = {
    long: Buffer.alloc(130 * 2 ** 20),
    foreign: guide(channel('x'), programmes('x', '20 Film')),
    good: guide(channel('a'), programmes('a', '20 Film')),
  }
  await service.refreshPlaylist(id)
  const sources = await runtime.database.epgSources.selectSources(id)
  expect(sources.map(({ lastError }) => lastError && readSourceError(lastError).name)).toEqual([
    'GuideTooLarge',
    'NoFittingProgramme',
    null,
  ])
  // Reads the setting anew at each call, so the same function shows the state before and after the
  // next refresh.
  const problem = () => guideProblem(id).readFrom(runtime.settings)
  expect(problem()).toMatchObject({ name: 'GuideTooLarge' })
  feeds.long = guide(channel('b'))
  await service.refreshPlaylist(id)
  expect(problem()).toBeNull()
})

test('a source that is added while the others fail is fetched before the failure is told', async () => {
  const id = await addPlaylist({ epgUrl: `${origin}/gone` })
  // Not awaited, so that the source can be added while the refresh runs. The path `gone` has no
  // feed and is answered with 404.
  const refresh = service.refreshPlaylist(id)
  await addSources(id, 'added')
  feeds.added = guide(channel('a'), programmes('a', '20 Film'))
  // The second call joins the running refresh and starts none of its own. The new source is still
  // fetched, because the service asks whether the import is outdated before it passes on the
  // failure.
  expect(service.refreshPlaylist(id)).toBe(refresh)
  await refresh
  expect(await shownGuide(id)).toEqual(['a 20 Film'])
})

test('a source that drips for hours is given up, and the next one comes in', async () => {
  // Only `performance` is faked. Real timers keep running, which the server and the database may
  // need, while the test can let hours pass on the clock that measures the download.
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const id = await addPlaylist()
  await addSources(id, 'drips', 'good')
  feeds.good = guide(channel('a'), programmes('a', '20 Film'))
  let seconds = 0
  const drip = (controller: ReadableStreamDefaultController) => {
    vi.advanceTimersByTime(1000)
    // Each pull costs one second of the faked clock and brings a single blank, so data never stops
    // coming. The stream would end by itself after 10,000 seconds, which keeps the test finite if
    // nobody gives up.
    if (seconds++ < 10_000) controller.enqueue(Buffer.from(' '))
    else controller.close()
  }
  // Replaces the network only for the dripping address. The good source still goes through the
  // real client to the test server.
  const http: HttpClient = async (request) =>
    request.url.endsWith('drips')
      ? { status: 200, headers: {}, url: request.url, body: new ReadableStream({ pull: drip }) }
      : runtime.http(request)
  const { errors } = await new EpgRefreshService({ ...runtime, http }, readGuide).refreshPlaylist(id)
  expect(errors).toEqual([expect.stringMatching(/\(receiveTimeout\)$/)])
  expect(seconds).toBeLessThan(100)
  expect(await shownGuide(id)).toEqual(['a 20 Film'])
})

test('a disk that gets full leaves the old guide, and nothing of the new one', async ({ skip }) => {
  const disk = mountSmallDisk(64)
  if (!disk) return skip('nobody may mount a small disk here')
  // The runtime from `beforeEach` has to be closed here, since `afterEach` closes only the one
  // that takes its place. The playlist is created after the change because the new runtime has its
  // own database.
  await runtime[Symbol.asyncDispose]()
  runtime = await fixtureRuntime(disk.folder)
  // Vitest calls this after `afterEach`, so the database on the small disk is closed before the
  // disk is unmounted.
  onTestFinished(() => disk.unmount())
  service = new EpgRefreshService(runtime, readGuide)
  const id = await addPlaylist({ epgUrl: `${origin}/guide` })
  feeds.guide = guide(channel('a'), programmes('a', '20 Film'))
  await service.refreshPlaylist(id)
  disk.fill(40 * 1024 * 1024)
  // The titles alone come to 18 million characters: 20,000 programmes with 100 times the nine
  // characters of `New film `. The parameter `hour` hides the constant of that name and simply
  // numbers the programmes.
  const many = Array.from({ length: 20_000 }, (_, hour) => `${hour} ${'New film '.repeat(100)}`)
  feeds.guide = guide(channel('a'), programmes('a', ...many))
  await expect(service.refreshPlaylist(id)).rejects.toThrow(DiskFull)
  expect(await shownGuide(id)).toEqual(['a 20 Film'])
  // One row is left, that of the old guide. The rows that were written before the disk was full
  // must not stay, as they would take up space that is already short.
  expect(await storedRows()).toBe(1)
  expect(await runtime.database.playlists.findPlaylistRow(id)).toMatchObject({ epgRefreshStartedAt: null })
})

// The declaration names Latin-1 in both cases, but only one feed keeps to it. `É` is one byte in
// Latin-1 and two in UTF-8, so a reader that trusted the declaration blindly would garble the
// title of the second.
for (const encoding of ['latin1', 'utf8'] as const) {
  test(`a guide that declares Latin-1 and is ${encoding}`, async () => {
    const id = await addPlaylist({ epgUrl: `${origin}/guide` })
    const declaration = '<?xml version="1.0" encoding="ISO-8859-1"?>'
    feeds.guide = Buffer.from(declaration + guide(channel('a'), programmes('a', '20 Été à Málaga')), encoding)
    await service.refreshPlaylist(id)
    expect(await shownGuide(id)).toEqual(['a 20 Été à Málaga'])
  })
}

test('the past of channels that can replay it is kept for seven days', async () => {
  const id = await addPlaylist({ epgUrl: `${origin}/guide` }, ['b'])
  // Only "a" can replay the past. "b" gets the same past programmes and must lose them all.
  await addChannels(id, ['a'], { tvArchive: true })
  const past = ['-180 Gone', '-100 Old film', '-99 Old talk']
  feeds.guide = guide(channel('a'), channel('b'), programmes('a', ...past, '30 Later'), programmes('b', ...past))
  await service.refreshPlaylist(id)
  feeds.guide = guide(channel('a'), channel('b'), programmes('a', '-98.5 Corrected', '40 Next'))
  await service.refreshPlaylist(id)
  // `-180 Gone` lies more than the 168 hours of seven days back. `-99 Old talk` would last until
  // -98 and so overlaps the new programme at -98.5, which wins. `Old film` ends at -99 and stays,
  // though the second guide no longer has it. `30 Later` isn't past, so it goes with the old
  // guide.
  expect(await shownGuide(id)).toEqual(['a -100 Old film', 'a -98.5 Corrected', 'a 40 Next'])
  expect(await storedRows()).toBe(3)

  // The guide is refreshed twice before the network sets the clock.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2000-01-01') })
  onTestFinished(() => void vi.useRealTimers())
  // For a clock in the year 2000 the whole guide lies in the future, including `Old film`, which
  // no source sends any more. It must survive both times: the second refresh builds on what the
  // first one wrote.
  for (let i = 0; i < 2; i++) await service.refreshPlaylist(id)
  expect(await shownGuide(id)).toEqual(['a -100 Old film', 'a -98.5 Corrected', 'a 40 Next'])
})

/** Reads one programme at a time, and after `behind` of them waits until the test calls `goOn`. */
function readerThatStops(behind: number) {
  const stopped = Promise.withResolvers<void>()
  const goOn = Promise.withResolvers<void>()
  // The channels of each part are passed on before its programmes, so an import that halts at the
  // first programme has already been given the channels read with it.
  const read: ReadGuide = async function* (feed, source) {
    let count = 0
    for await (const { channels, programmes } of readGuide(feed, source)) {
      yield { channels, programmes: [] }
      for (const programme of programmes) {
        // Counts across all parts of one feed and halts before handing over the next programme:
        // with `behind` at 2, two have been passed on and the third waits. Each new read counts
        // from 0 again, but waits no longer once `goOn` was called.
        if (count++ === behind) {
          stopped.resolve()
          await goOn.promise
        }
        yield { channels: [], programmes: [programme] }
      }
    }
  }
  return { read, stopped: stopped.promise, goOn: goOn.resolve }
}

/**
 * Cut to whole seconds. A negative number gives a time in the future: `minutesAgo(-60)` is an hour
 * from now.
 */
const minutesAgo = (minutes: number) => new Date(Math.floor(Date.now() / 1000) * 1000 - minutes * 60_000)

// The new guide has three programmes, so the import halts before the first, between them, and
// before the last.
for (const behind of [0, 1, 2]) {
  test(`a refresh that dies behind ${behind} programmes leaves the old guide, and the next one cleans up`, async () => {
    const id = await addPlaylist({ epgUrl: `${origin}/guide` })
    feeds.guide = guide(channel('a'), programmes('a', '20 Film', '21 News', '22 Late'))
    await service.refreshPlaylist(id)
    feeds.guide = guide(channel('b'), programmes('b', '20 New film', '21 Talk', '22 Sport'))
    const { read, stopped, goOn } = readerThatStops(behind)
    const dying = new EpgRefreshService(runtime, read).refreshPlaylist(id)
    await stopped
    const old = ['a 20 Film', 'a 21 News', 'a 22 Late']
    expect(await shownGuide(id)).toEqual(old)
    // `service` knows nothing of the other service's refresh and can't join it. It finds the claim
    // in the database and reports that it skipped the work.
    expect(await service.refreshPlaylist(id)).toMatchObject({ skipped: true, programmesImported: 0 })

    // The claim of the dead worker is old now, so another worker takes over.
    await runtime.database.playlists.updatePlaylist(id, { epgRefreshStartedAt: minutesAgo(15) })
    await service.refreshPlaylist(id)
    const next = ['b 20 New film', 'b 21 Talk', 'b 22 Sport']
    expect(await shownGuide(id)).toEqual(next)
    expect(await storedRows()).toBe(3)

    // The first worker wasn't dead, the machine only slept. That worker must not write any more.
    goOn()
    // The late worker finds its claim lost when it goes on. The service turns that into a skipped
    // report instead of an error.
    expect(await dying).toMatchObject({ skipped: true })
    expect(await shownGuide(id)).toEqual(next)
    expect(await storedRows()).toBe(3)
  })
}

// `mark` is the age of the claim in minutes, and `skipped` means that it still holds. It holds at
// 14 minutes but not at 16, and a mark from the future doesn't count. A last refresh older than
// the mark changes nothing, while one at the same time or later shows that the marked refresh has
// ended.
for (const { mark, lastRefresh = null, skipped } of [
  { mark: 14, skipped: true },
  { mark: 16, skipped: false },
  { mark: -60, skipped: false },
  { mark: 10, lastRefresh: 20, skipped: true },
  { mark: 10, lastRefresh: 10, skipped: false },
]) {
  test(`a refresh marked ${mark} minutes ago, the last one ${lastRefresh}: ${skipped ? 'runs' : 'is over'}`, async () => {
    const id = await addPlaylist({ epgUrl: `${origin}/guide` })
    feeds.guide = guide(channel('a'))
    await runtime.database.playlists.updatePlaylist(id, {
      epgRefreshStartedAt: minutesAgo(mark),
      epgLastRefreshedAt: lastRefresh === null ? null : minutesAgo(lastRefresh),
    })
    expect(await service.refreshPlaylist(id)).toMatchObject({ skipped })
  })
}

test('a claim lasts as long as it is renewed, and then belongs to the next one', async () => {
  const { database } = runtime
  const id = await addPlaylist()
  const mark = async () => (await database.playlists.findPlaylistRow(id))!.epgRefreshStartedAt
  const start = Date.now()
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  // Sets the clock to that many minutes after the start and doesn't add to the previous call.
  const wait = (minutes: number) => vi.setSystemTime(start + minutes * 60_000)

  const claim = (await RefreshClaim.take(database, id))!
  wait(10)
  // Moves the mark to minute 10. At minute 20 it is ten minutes old and still holds, at minute 26
  // it is 16 minutes old and the next one gets the claim. Without the renewal it would have been
  // free by minute 20.
  await claim.renew()
  wait(20)
  expect(await RefreshClaim.take(database, id)).toBeNull()
  wait(26)
  expect(await RefreshClaim.take(database, id)).not.toBeNull()
  const next = await mark()
  await expect(claim.renew()).rejects.toThrow(ClaimLost)
  // Releasing a claim that was lost must do no harm: the mark belongs to the next owner by now and
  // has to stay as it is.
  await claim.release({ epgLastRefreshedAt: now })
  expect(await mark()).toEqual(next)
})

test('claims from an earlier run of the program end at its start, those of this run stay', async () => {
  const { database } = runtime
  const [ended, running] = [await addPlaylist(), await addPlaylist()]
  await database.playlists.updatePlaylist(ended, { epgRefreshStartedAt: minutesAgo(5) })
  await database.playlists.updatePlaylist(running, { epgRefreshStartedAt: minutesAgo(1) })
  // Ends the claims that were marked before the given time, here two minutes ago. The mark of five
  // minutes ago is cleared, although by its age alone it would still hold, and the one of a minute
  // ago stays.
  await database.playlists.endGuideRefreshes(minutesAgo(2))
  expect(await RefreshClaim.take(database, ended)).not.toBeNull()
  expect(await RefreshClaim.take(database, running)).toBeNull()
})

test('a clock that was set back lets no two refreshes write the same guide', async () => {
  const { database } = runtime
  // The last refresh lies an hour in the future, so a mark set now looks older than it and seems
  // to be finished. That is why the second claim can be taken although the first was never
  // released.
  const id = await addPlaylist({ epgLastRefreshedAt: minutesAgo(-60) })
  const first = (await RefreshClaim.take(database, id))!
  const second = (await RefreshClaim.take(database, id))!
  // The newer claim wins. The check runs in a transaction and throws for the first owner, which
  // stops it there, while the second passes.
  await expect(database.transaction((db) => first.check(db))).rejects.toThrow(ClaimLost)
  await database.transaction((db) => second.check(db))
})

test('a playlist that is deleted meanwhile ends its refresh', async () => {
  const id = await addPlaylist({ epgUrl: `${origin}/guide` })
  feeds.guide = guide(channel('a'), programmes('a', '20 Film', '21 News'))
  const { read, stopped, goOn } = readerThatStops(1)
  const refresh = new EpgRefreshService(runtime, read).refreshPlaylist(id)
  await stopped
  await runtime.database.playlists.softDelete(id, now)
  goOn()
  // A deleted playlist is an error for the caller and not a skipped report, which is what a lost
  // claim would give.
  await expect(refresh).rejects.toThrow(`Playlist ${id} was deleted during EPG refresh`)
})
