/*
 * Turns an address into a `Route`: the kind of request, the login it carries and a function that
 * makes the answer. Fixed pages are looked up by their exact path, then pictures and media are
 * matched by pattern, and an address that fits nothing gives undefined. Nothing is produced while
 * searching, so the caller can still refuse the login or let a fault step in before it calls
 * `answer`.
 */
import { Readable } from 'node:stream'
import { createGzip } from 'node:zlib'
import { answer, inChunks, jsonAnswer, type Answer } from './answer.ts'
import type { Catalogue } from './catalogue.ts'
import type { ProviderRequest, RequestKind } from './faults.ts'
import { guide } from './guide.ts'
import type { Media } from './media.ts'
import { picture } from './picture.ts'
import { playlist, type Account } from './playlist.ts'
import { xtreamAction } from './xtream.ts'

export interface Route {
  kind: RequestKind
  /** The login in the address, where one is needed. */
  login?: { username: string; password: string }
  answer(request: ProviderRequest): Answer | Promise<Answer>
}

/** Finds what answers an address. `account` is the login in the entries of `/playlist.m3u`, which itself needs none. */
export function findRoute(url: URL, range: string | undefined, account: Account, catalogue: Catalogue, media: Media) {
  const { pathname, searchParams: query } = url
  // A missing name or password still makes a login, so pages that need one are checked and not
  // treated as open.
  const login = { username: query.get('username') ?? '', password: query.get('password') ?? '' }
  const { base } = account
  const xmltv = () => answer('application/xml', inChunks(guide(catalogue, base)))
  // `/get.php` passes the login from its query, so the entries repeat it. A playlist fetched under
  // a fault's name therefore leads to media under that name too.
  const m3u = (of: Account) => answer('audio/x-mpegurl', inChunks(playlist(catalogue, of)))

  const pages: Record<string, Route> = {
    '/playlist.m3u': { kind: 'playlist', answer: () => m3u(account) },
    '/get.php': { kind: 'playlist', login, answer: () => m3u({ base, ...login }) },
    '/guide.xml': { kind: 'guide', answer: xmltv },
    '/guide.xml.gz': {
      kind: 'guide',
      answer: () => answer('application/gzip', Readable.from(inChunks(guide(catalogue, base))).pipe(createGzip())),
    },
    '/xmltv.php': { kind: 'guide', login, answer: xmltv },
    '/player_api.php': {
      kind: query.get('action') ? 'list' : 'account',
      login,
      // The account is the answer when `xtreamAction` returns nothing for the query.
      answer: (request) => xtreamAction(catalogue, query, base) ?? accountAnswer(request, url),
    },
  }
  return pages[pathname] ?? pictureRoute(pathname) ?? mediaRoute(atLogin(pathname, account), range, media)
}

/** Adds a login to the addresses that the fault `oddChannels` lists, and so makes them the usual ones. */
const atLogin = (pathname: string, { username, password }: Account) =>
  pathname.replace(/^\/hls\/movies\//, `/live/${username}/${password}/`)

/**
 * The account comes with the request, already holding the number of open streams. The server's
 * address is the one the client used.
 */
function accountAnswer({ account }: ProviderRequest, { protocol, hostname, port }: URL) {
  const now = new Date()
  return jsonAnswer({
    user_info: account,
    server_info: {
      url: hostname,
      port,
      server_protocol: protocol.slice(0, -1),
      timezone: 'UTC',
      timestamp_now: Math.floor(now.getTime() / 1000),
      time_now: now.toISOString().slice(0, 19).replace('T', ' '),
    },
  })
}

function pictureRoute(pathname: string): Route | undefined {
  // Nine digits at most keep the number small enough to be exact. Whether the item exists isn't
  // checked.
  const [, sort, number] = /^\/(logo|poster|cover)\/(\d{1,9})\.png$/.exec(pathname) ?? []
  if (!sort) return undefined
  return {
    kind: 'picture',
    answer: () => answer('image/png', [picture(Number(number), 200, sort === 'logo' ? 200 : 300)]),
  }
}

function mediaRoute(pathname: string, range: string | undefined, media: Media): Route | undefined {
  const [, sort, username, password, rest] =
    /^\/(live|movie|series|timeshift)\/([^/]+)\/([^/]+)\/(.+)$/.exec(pathname) ?? []
  if (!sort || !username || !password || !rest) return undefined
  // Undoes the encoding that the playlist applies to both parts.
  const login = { username: decodeURIComponent(username), password: decodeURIComponent(password) }

  const [, number, film] = /^(\d+)\.(mp4|mkv)$/.exec(rest) ?? []
  // Films and episodes share this branch, and the number alone chooses what is sent.
  if ((sort === 'movie' || sort === 'series') && (film === 'mp4' || film === 'mkv')) {
    return { kind: 'film', login, answer: () => media.film(Number(number), film, range) }
  }
  // Minutes come first and the channel last: 90 minutes of `7.ts` calls `archive(7, 90, signal)`.
  // The start time must have the right form but isn't passed on.
  const [, minutes, archived] = /^(\d+)\/\d+-\d\d-\d\d:\d\d-\d\d\/(\d+)\.ts$/.exec(rest) ?? []
  if (sort === 'timeshift' && minutes) {
    return { kind: 'live', login, answer: ({ signal }) => media.archive(Number(archived), Number(minutes), signal) }
  }
  // `5_12.ts` is segment 12 of channel 5, while `5.ts` has no segment and falls through to the
  // endless stream.
  const [, channel, segment, extension] = /^(\d+)(?:_(\d+))?\.(ts|m3u8|flv)$/.exec(rest) ?? []
  if (sort !== 'live' || !channel) return undefined
  const id = Number(channel)
  if (extension === 'flv') return { kind: 'live', login, answer: ({ signal }) => media.flv(id, signal) }
  if (extension === 'm3u8') return { kind: 'hls', login, answer: () => media.window(id) }
  // `segment` is still text here, so segment "0" counts as present.
  if (segment) return { kind: 'segment', login, answer: () => media.segment(id, Number(segment)) }
  return { kind: 'live', login, answer: ({ signal }) => media.channel(id, signal) }
}
