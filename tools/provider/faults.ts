/*
 * Makes a sample provider misbehave on purpose, by a table of faults that replace or change the
 * answers to the kinds of request they touch. For each request, the switches wrap the usual answer
 * in the faults that apply, in table order, so a later entry sees the outcome of the earlier ones
 * and may drop it. Faults without an answer of their own act on live bodies instead, checked
 * before each piece goes out. A fault applies because it was switched on or because the account
 * bears its name. Settings, pending refusals and the newest stream of each account outlast a
 * single request.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { packetBytes } from '../../src/core/network/transport_packets.ts'
import { answer, jsonAnswer, refusal, type Answer, type Piece } from './answer.ts'
import { converted } from './converted.ts'

/** `list` is an action of `player_api.php`, `playlist` the M3U, `hls` the list of a channel's segments. */
export type RequestKind = 'account' | 'list' | 'playlist' | 'guide' | 'picture' | 'live' | 'hls' | 'segment' | 'film'

/**
 * Its identity matters as much as its content: the same object must serve for the whole life of a
 * request, since counting and the check for the newest stream compare objects.
 */
export interface ProviderRequest {
  kind: RequestKind
  /** Path and query. */
  path: string
  username: string | undefined
  /**
   * In milliseconds, as it is compared with `Date.now()`.
   */
  openedAt: number
  /** What `user_info` will say. */
  account: Record<string, string | number | null>
  /** Live streams and films of the same account that were open when this request came. */
  otherStreams: number
  /** When the last stream of the same account ended. */
  lastEndAt: number
  /** The same address at the provider's second port. Undefined when the request came there. */
  otherAddress: string | undefined
  /**
   * Ends the waits of slow, stalled and frozen answers, which would otherwise go on after the
   * client has left.
   */
  signal: AbortSignal
}

export interface FaultSetting {
  /** Only requests whose path or query holds this text, such as `/live/` or `get_vod_streams`. */
  only?: string
  /** Only this many requests. Later ones are answered as usual. */
  times?: number
  /**
   * How long an answer is late, or how long a stream plays before it fails. A stream's time counts from its start, or
   * from when the fault was switched on, if that was later.
   */
  seconds?: number
  /**
   * The HTTP status that refuses a second stream, without telling the reason. With 200, the reason comes in place of
   * the stream.
   */
  status?: number
}

/**
 * An entry without `answer` does nothing by itself: its name must also be checked in `#running`.
 */
interface Fault {
  does: string
  touches: readonly RequestKind[]
  /**
   * The default when the setting gives no seconds. Without either, the fault gets 0.
   */
  seconds?: number
  /** Answers in place of the usual answer, or changes it. Without this the fault acts on running streams. */
  answer?(
    request: ProviderRequest,
    usual: () => Promise<Answer>,
    seconds: number,
    status?: number,
  ): Answer | Promise<Answer>
}

const lists = ['account', 'list', 'playlist', 'guide'] as const
const streams = ['live', 'hls', 'segment', 'film'] as const
const everything = [...lists, 'picture', ...streams] as const

/**
 * The product outgrows 32 bits, `>>` wraps it, and the buffer keeps the lowest eight bits of each
 * number. No chance is involved, so the bytes are the same in every run.
 */
const rubbish = Buffer.from(Array.from({ length: 100_000 }, (_, i) => (i * i * 31) >> 7))

/**
 * Three bytes and 185 more make the 188 of a transport packet. The PID is 0x1fff, which MPEG-TS
 * reserves for null packets, so there is nothing to play.
 */
const clipPacket = (number: number) => Buffer.concat([Buffer.from([0x47, 0x1f, 0xff]), Buffer.alloc(185, number)])

/** The newest stream of each account, by user name. */
const newestStreams = new Map<string | undefined, ProviderRequest>()

/** What providers do wrong. Each fault also has an account, with its name as user name and the usual password. */
export const faults = {
  refusedLogin: {
    does: 'the account is told "auth": 0, all else 401',
    touches: [...lists, ...streams],
    answer: (request) => refusedLogin(request.kind),
  },
  unauthorised: { does: 'status 401', touches: everything, answer: () => refusal(401, 'Unauthorized') },
  expired: {
    does: 'the account has expired, its streams answer 403',
    touches: ['account', ...streams],
    // The account has to change before `usual()` runs, as the usual answer is made from it.
    answer({ kind, account }, usual) {
      if (kind !== 'account') return refusal(403, 'Account expired')
      Object.assign(account, { status: 'Expired', exp_date: secondsFromNow(-3 * 86_400) })
      return usual()
    },
  },
  emptied: {
    does: 'the account has expired, and its lists are empty',
    touches: lists,
    // Three outcomes: a list is an empty array, the M3U and the guide are refused, and the account
    // is told with an end three days ago.
    answer({ kind, account }, usual) {
      if (kind === 'list') return jsonAnswer([])
      if (kind !== 'account') return refusal(403, 'Account expired')
      Object.assign(account, { status: 'Expired', exp_date: secondsFromNow(-3 * 86_400) })
      return usual()
    },
  },
  disabled: {
    does: 'the account is disabled, and told in place of each list',
    touches: lists,
    // Builds the answer from a copy and never calls `usual`, so faults further up the table have
    // no effect on these requests. `status` stands last to win over the account's own.
    answer: ({ kind, account }) =>
      kind === 'account' || kind === 'list'
        ? jsonAnswer({ user_info: { ...account, status: 'Disabled' } })
        : refusal(403, 'Account disabled'),
  },
  endless: {
    does: 'the account has no end, which is told as "0"',
    touches: ['account'],
    answer({ account }, usual) {
      account['exp_date'] = '0'
      return usual()
    },
  },
  trial: {
    does: 'the account is a trial that ends in ten days',
    touches: ['account'],
    answer({ account }, usual) {
      Object.assign(account, { is_trial: '1', exp_date: secondsFromNow(10 * 86_400) })
      return usual()
    },
  },
  forbidden: { does: 'status 403', touches: everything, answer: () => refusal(403, 'Forbidden') },
  notFound: { does: 'status 404', touches: everything, answer: () => refusal(404, 'Not found') },
  unavailable: { does: 'status 503', touches: everything, answer: () => refusal(503, 'Service unavailable') },
  webPage: {
    does: 'a web page in place of the list or the stream, status 200',
    touches: [...lists, 'live'],
    answer: () =>
      answer('text/html', ['<!DOCTYPE html>\n<html><head><title>Welcome</title></head><body>It works</body></html>\n']),
  },
  clip: {
    does: 'a short clip in place of the stream, always the same',
    touches: ['live'],
    answer: () => answer('video/mp2t', [Buffer.concat(Array.from({ length: 100 }, (_, i) => clipPacket(i)))]),
  },
  emptyList: {
    does: 'a list without entries',
    touches: ['list', 'playlist', 'guide'],
    answer: ({ kind }) => answer('text/plain', [kind === 'list' ? '[]' : kind === 'guide' ? '<tv></tv>' : '#EXTM3U\n']),
  },
  invalidJson: {
    does: 'JSON that ends half-way, in a complete answer',
    touches: ['account', 'list'],
    // The half is sent as one whole body, so the client sees a proper end and can notice the
    // damage only by parsing.
    answer: async (_, usual) => answer('application/json', [await firstHalf(await usual())]),
  },
  noCategories: {
    does: 'categories answer 500, what stands in them comes',
    touches: ['list'],
    answer: ({ path }, usual) => (path.includes('_categories') ? refusal(500, 'Server error') : usual()),
  },
  oddJson: {
    does: 'lists are numbered, behind a warning of PHP, with tabs and "\\\'" in their names',
    touches: ['list'],
    answer: (_, usual) =>
      rewritten(usual, (list) => {
        // Spreading an array into an object turns its positions into keys: `[{"a":1}]` becomes
        // `{"0":{"a":1}}`.
        const numbered = JSON.stringify({ ...(JSON.parse(list) as object) })
        // Changes the first space of a name into a raw tab and `\'`, so `"Le Phare"` becomes
        // `"Le`, tab, `\'Phare"`. JSON allows neither inside a string, so a strict parser fails
        // even once the warning is cut off.
        const names = numbered.replace(/("(?:category_)?name":"[^" ]+) /g, "$1\t\\'")
        return `<br />\n<b>Warning</b>: Undefined index: id in <b>api.php</b> on line <b>7</b><br />\n${names}`
      }),
  },
  severalCategories: {
    does: 'categories are told as `category_ids` alone, and each film of the first one is among the adults, too',
    touches: ['list'],
    // The lists of categories stay as they are, since the numbers in the other lists refer to
    // them.
    answer: ({ path }, usual) =>
      path.includes('_categories')
        ? usual()
        : rewritten(usual, (list) =>
            list.replace(/"category_id":"(\d+)"/g, (_all, id: string) => {
              // In the list of films, `"category_id":"1"` becomes null with `[1,5]`. A "7" becomes
              // `[7]`, as does a "1" in other lists `[1]`.
              const ids = path.includes('get_vod_streams') && id === '1' ? [1, 5] : [Number(id)]
              return `"category_id":null,"category_ids":${JSON.stringify(ids)}`
            }),
          ),
  },
  hlsOnly: {
    does: 'the account allows HLS alone, other live streams answer 403',
    touches: ['account', 'live'],
    async answer({ kind, account }, usual) {
      // Requests of the kinds `hls` and `segment` are not touched, so that way of playing stays
      // open.
      if (kind === 'live') return refusal(403, 'Forbidden')
      Object.assign(account, { allowed_output_formats: ['m3u8'] })
      return usual()
    },
  },
  otherServer: {
    does: 'streams come from another port alone, which the M3U list names',
    touches: ['playlist', ...streams],
    async answer({ kind, otherAddress }, usual) {
      // A request without another address has already reached the second port and must get the
      // real answer.
      if (!otherAddress) return usual()
      if (kind !== 'playlist') return refusal(404, 'Not found')
      const { origin } = new URL(otherAddress)
      // With the `m` flag, `^` matches at each line start, so only lines that begin with an
      // address change. Addresses inside the attributes of an entry keep their port.
      return rewritten(usual, (list) => list.replace(/^http:\/\/[^/]+/gm, origin))
    },
  },
  listAlone: {
    does: 'the interface for players answers 403, the M3U list comes',
    touches: ['account', 'list'],
    answer: () => refusal(403, 'Forbidden'),
  },
  westernLetters: oldList('Western letters', (list) => inLetters('windows-1252', list)),
  arabicLetters: oldList('Arabic letters', (list) => inLetters('windows-1256', list)),
  cyrillicLetters: oldList('Cyrillic letters', (list) =>
    inLetters('windows-1251', list.replaceAll('Le Phare', 'Маяк').replaceAll('Info Continue', 'Новости')),
  ),
  oddArchives: oldList('archives without an address, or with a word in it that nobody knows', (list) =>
    list.replace(/catchup="default"(.*?) catchup-source="(.*?)\/(\d+)\.ts"/g, (_all, days: string, address, id) =>
      Number(id) % 4 === 1
        ? `catchup="shift"${days}`
        : `catchup="default"${days} catchup-source="${address}/{word}/${id}.ts"`,
    ),
  ),
  oddChannels: oldList('channels in a folder "movies", and with "4x4" in their names', (list) =>
    list.replace(/,(.*)\n(.*)\/live\/.*\/(\d+)\..*/g, ',$1 4x4\n$2/hls/movies/$3.m3u8'),
  ),
  tornList: {
    does: 'an M3U list that ends inside an entry, in a complete answer',
    touches: ['playlist'],
    // Searches from the middle on, so at least half of the list remains and the cut falls just
    // before an attribute. Without a match, `indexOf` gives -1 and only the last character is
    // lost.
    answer: (_, usual) => rewritten(usual, (list) => list.slice(0, list.indexOf('group-title', list.length / 2))),
  },
  newPassword: {
    does: 'the addresses of an M3U list have another password',
    touches: ['playlist'],
    // Puts `new-` before the part after the user name: `/live/user/pass/7.ts` becomes
    // `/live/user/new-pass/7.ts`.
    answer: (_, usual) => rewritten(usual, (list) => list.replace(/(\/(?:live|movie|series)\/[^/]+\/)/g, '$1new-')),
  },
  renumbered: {
    does: 'streams, films, series and categories have the number of their neighbour',
    touches: ['list', 'playlist'],
    // Adds one to numbers in JSON and in addresses alike, so both interfaces still agree:
    // `"stream_id":12` becomes 13, and `/live/user/pass/12` ends in 13. Only the lists change; a
    // request for 13 is not translated back.
    answer: (_, usual) =>
      rewritten(usual, (list) =>
        list.replace(
          /("(?:stream|series|category)_id":"?|\/(?:live|movie|series)\/[^/]+\/[^/]+\/)(\d+)/g,
          (_all, before: string, number) => before + (Number(number) + 1),
        ),
      ),
  },
  renamedChannels: {
    does: 'channels and their groups have other names',
    touches: ['list', 'playlist'],
    // Among the JSON lists, only those with `get_live` in their path change. In the M3U, an entry
    // needs `tvg-chno` before its group, and gets `VIP ` before both group and name.
    answer: ({ kind, path }, usual) =>
      kind === 'list' && !path.includes('get_live')
        ? usual()
        : rewritten(usual, (list) =>
            list
              .replace(/"(category_)?name":"/g, '$&VIP ')
              .replace(/(tvg-chno=.* group-title=")(.*",)/g, '$1VIP $2VIP '),
          ),
  },
  roughTexts: {
    does: 'names are escaped for web pages, people come as lists, and episodes without title, number and length in seconds',
    touches: ['list', 'playlist'],
    // Works on the raw text, so each removed field takes its comma along to leave valid JSON.
    // People are split at comma and space: `"A, B"` becomes `["A","B"]`.
    answer: (_, usual) =>
      rewritten(usual, (list) =>
        list
          .replace(/ & |’|é/g, (letter) => ({ ' & ': ' &amp; ', '’': '&#39;', é: '&eacute;' })[letter]!)
          .replace(/"cast":"(.*?)"/g, (_all, names: string) => `"cast":${JSON.stringify(names.split(', '))}`)
          .replace(/"(?:episode_num|duration_secs)":\d+,|"title":".*?",/g, ''),
      ),
  },
  stalledBody: {
    does: 'half of the answer, then nothing more',
    touches: [...lists, 'segment', 'film'],
    // 2 ** 31 - 1 milliseconds, almost 25 days, is the longest delay that a Node timer takes; a
    // longer one would fire almost at once. In practice the signal ends the wait.
    answer: ({ signal }, usual) => interrupted(usual, () => wait(2 ** 31 - 1, undefined, { signal })),
  },
  brokenBody: {
    does: 'half of the answer, then the connection breaks',
    touches: [...lists, 'segment', 'film'],
    answer: (_, usual) =>
      interrupted(usual, async () => {
        // Without a pause, the first half would not leave this machine.
        await wait(50)
        // The error comes out of the body's generator while the answer is being sent, after its
        // head and first half.
        throw new BrokenConnection()
      }),
  },
  droppedStream: { does: 'a stream plays for some seconds, then the connection breaks', touches: ['live'], seconds: 8 },
  refusedAfterCut: {
    does: 'a stream breaks after some seconds, and the next one is refused once with status 403',
    touches: ['live'],
    seconds: 8,
  },
  lostPackets: {
    does: 'every few seconds some packets of a stream are missing',
    touches: ['live'],
    seconds: 8,
    answer(_, usual, seconds) {
      // Each stream has its own clock, which starts with its answer. The next loss is timed from
      // the last one, not from a fixed beat.
      let nextLossAt = Date.now() + seconds * 1000
      return withPieces(usual, (piece) => {
        if (Date.now() < nextLossAt) return piece
        nextLossAt = Date.now() + seconds * 1000
        const packets = packetsOf(piece)
        // Takes out up to seven whole packets from the middle, so the rest stays aligned. Of 101
        // packets, those from 50 to 56 go, as `toSpliced` cuts 50.5 down to 50.
        return Buffer.concat(packets.toSpliced(packets.length / 2, 7))
      })
    },
  },
  frozenStream: {
    does: 'a stream plays for some seconds, then sends nothing until this is cleared',
    touches: ['live'],
    seconds: 8,
  },
  oneConnection: {
    does: 'a second stream is refused while one is open',
    touches: ['account', ...streams],
    answer: onlyOneStream,
  },
  lateEnd: {
    does: 'a second stream is refused while one is open, and for some seconds after its end',
    touches: ['account', ...streams],
    seconds: 1.5,
    answer: onlyOneStream,
  },
  newestOnly: {
    does: 'a new stream ends the one that is open',
    touches: ['live'],
    // Registers the request before waiting for the usual answer, so the older stream already ends
    // while the new one is prepared. Requests without a user name share one entry.
    async answer(request, usual) {
      newestStreams.set(request.username, request)
      const whole = await usual()
      async function* body() {
        for await (const piece of whole.body) {
          // An older stream learns of its successor only when its next piece arrives, and that
          // piece is not sent.
          if (newestStreams.get(request.username) !== request) throw new BrokenConnection()
          yield piece
        }
      }
      return { ...whole, body: body() }
    },
  },
  expiringToken: {
    does: 'HLS leads to addresses that are refused after some seconds, while a fresh start gives new ones',
    touches: ['hls', 'segment'],
    seconds: 10,
    answer: expiringAddress,
  },
  encryptedHls: {
    does: 'the segments are encrypted',
    touches: ['hls'],
    // A text pattern replaces only the first match. That is enough, as a key tag in HLS holds for
    // the segments after it until another key tag comes.
    answer: (_, usual) =>
      rewritten(usual, (list) => list.replace('#EXTINF', '#EXT-X-KEY:METHOD=AES-128,URI="key"\n#EXTINF')),
  },
  brokenPacket: {
    does: 'a stream begins within a packet',
    touches: ['live'],
    // Drops 100 of the first packet's 188 bytes. The client gets an 88-byte remainder, and whole
    // packets after it.
    answer: (_, usual) => withPieces(usual, (piece, isFirst) => (isFirst ? piece.subarray(100) : piece)),
  },
  rubbishFirst: {
    does: 'a stream begins with 100 KB of something else',
    touches: ['live'],
    answer: (_, usual) => withPieces(usual, (piece, isFirst) => (isFirst ? Buffer.concat([rubbish, piece]) : piece)),
  },
  timedPackets: {
    does: 'each packet of a stream comes behind four bytes that tell the time',
    touches: ['live'],
    // The packets grow from 188 to 192 bytes, so a reader that expects a packet start every 188
    // bytes loses its place.
    answer: (_, usual) =>
      withPieces(usual, (piece) => Buffer.concat(packetsOf(piece).flatMap((packet) => [Buffer.alloc(4, 1), packet]))),
  },
  soundOnly: {
    does: 'a stream has no picture, as radio',
    touches: ['live'],
    // ffmpeg leaves out the video and copies the rest without encoding it again. The signal stops
    // the process when the request is aborted.
    async answer({ signal }, usual) {
      const whole = await usual()
      return { ...whole, body: converted(whole.body, '-vn -f mpegts', signal) }
    },
  },
  redirected: {
    does: 'status 302 to another port, which answers',
    touches: everything,
    // The second port has no other address to name and answers as usual, which keeps the redirect
    // from going round in circles.
    answer: ({ otherAddress }, usual) =>
      otherAddress === undefined ? usual() : refusal(302, 'Moved', { location: otherAddress }),
  },
  slow: {
    does: 'the answer begins late',
    touches: everything,
    seconds: 5,
    // If the client leaves during the wait, the signal makes it reject and `usual` is never
    // called.
    async answer({ signal }, usual, seconds) {
      await wait(seconds * 1000, undefined, { signal })
      return usual()
    },
  },
} satisfies Record<string, Fault>

/** A fault of a provider that has an M3U list and nothing else. */
function oldList(what: string, change: (list: string) => string | Uint8Array): Fault {
  // Runs while the table above is being built. That works because this is a function declaration,
  // which is hoisted; a `const` would not be ready yet.
  return {
    does: `no interface for players, and an M3U list with ${what}`,
    touches: ['account', 'list', 'playlist'],
    answer: ({ kind }, usual) => (kind === 'playlist' ? rewritten(usual, change) : refusal(404, 'Not found')),
  }
}

/** Writes a text in an encoding that has a byte for each letter. Letters that it lacks become "?". */
function inLetters(encoding: string, text: string): Uint8Array {
  // Decodes all 256 bytes once and turns the result round: the position of a letter is its byte.
  // In windows-1252, "é" stands at 233 and is written as that byte.
  const letters = new TextDecoder(encoding).decode(Uint8Array.from({ length: 256 }, (_, byte) => byte))
  const bytes = new Map(Array.from(letters, (letter, byte) => [letter, byte]))
  return Uint8Array.from(text, (letter) => bytes.get(letter) ?? 63)
}

/**
 * The names are known to the compiler because the table uses `satisfies`. Declaring it as a
 * `Record<string, Fault>` would reduce this type to `string`.
 */
export type FaultName = keyof typeof faults

/**
 * Asks for own keys only, so that a word such as `toString`, which every object inherits, is not
 * taken for a fault.
 */
export function isFaultName(name: unknown): name is FaultName {
  return typeof name === 'string' && Object.hasOwn(faults, name)
}

/** Thrown to end the connection to the client, without a proper end of the answer. */
export class BrokenConnection extends Error {}

/**
 * Requests to the JSON interface get a JSON body that says no, the others a plain 401.
 */
export function refusedLogin(kind: RequestKind): Answer {
  return kind === 'account' || kind === 'list'
    ? answer('application/json', ['{"user_info":{"auth":0}}'])
    : refusal(401, 'Unauthorized')
}

/**
 * Serves two faults that differ in their seconds. With 0, only an open stream counts; with 1.5, a
 * stream that ended at 10,000 ms blocks others until 11,500.
 */
function onlyOneStream(
  { kind, account, otherStreams, lastEndAt }: ProviderRequest,
  usual: () => Promise<Answer>,
  seconds: number,
  status?: number,
) {
  // Set before `usual()` so that the account tells the limit. The account itself is answered even
  // while a stream is open.
  account['max_connections'] = '1'
  const isCounted = otherStreams > 0 || Date.now() < lastEndAt + seconds * 1000
  if (kind === 'account' || !isCounted) return usual()
  // Without a status it is 403 with the reason, with 200 the reason comes under that status, and
  // any other status, such as 429, says just "Refused".
  return refusal(status ?? 403, status === undefined || status === 200 ? 'Max connections reached' : 'Refused')
}

/**
 * Answers with a first list that leads to the usual one. The addresses in both hold the time of the first answer, and
 * are refused some seconds after it.
 */
async function expiringAddress({ kind, path }: ProviderRequest, usual: () => Promise<Answer>, seconds: number) {
  // The path must end in a file name, with at most the token behind it: `/hls/7.m3u8?token=5000`
  // gives `7.m3u8` and `5000`.
  const [, name, madeAt] = /([^/?]+)(?:\?token=(\d+))?$/.exec(path)!
  if (kind === 'hls' && madeAt === undefined) {
    // The name is relative, so the client looks for it beside the first list and comes back with
    // the token.
    const list = `#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=1000000\n${name}?token=${Date.now()}\n`
    return answer('application/vnd.apple.mpegurl', [list])
  }
  // A segment asked for without a token is refused as well. With 10 seconds, a token of 5000 is
  // good up to 15,000 ms.
  if (!madeAt || Date.now() > Number(madeAt) + seconds * 1000) return refusal(403, 'Token expired')
  const { body, ...head } = await usual()
  if (kind === 'segment') return { ...head, body }
  // Hands on the old token instead of a new time. Loading the list again therefore doesn't prolong
  // anything; only a start without a token does.
  return { ...head, body: [(await wholeOf(body)).toString().replaceAll('.ts', `.ts?token=${madeAt}`)] }
}

interface ActiveFault extends FaultSetting {
  setAt: number
  /**
   * Filled only when `times` is set. It keeps the requests themselves, so one that was counted
   * stays under the fault for as long as it runs.
   */
  touched: Set<ProviderRequest>
}

export class FaultSwitches {
  readonly #active = new Map<FaultName, ActiveFault>()
  /** Accounts whose next stream is refused. */
  readonly #cutAccounts = new Set<string | undefined>()

  /** Switches a fault on. Streams that already play are touched, too. */
  set(name: FaultName, setting: FaultSetting = {}) {
    // Setting a fault again replaces its entry, so its time and its count start anew.
    this.#active.set(name, { ...setting, setAt: Date.now(), touched: new Set() })
  }

  /** Switches a fault off; without a name, all of them. */
  clear(name?: FaultName) {
    // Running streams notice this at their next check, and a frozen one goes on. A refusal still
    // pending in `#cutAccounts` is not withdrawn.
    if (name === undefined) this.#active.clear()
    else this.#active.delete(name)
  }

  get active(): FaultName[] {
    // Accounts that have a fault by their user name don't appear here.
    return [...this.#active.keys()]
  }

  async answer(request: ProviderRequest, usual: () => Promise<Answer>): Promise<Answer> {
    // `delete` returns true only if the account was there, so asking also uses up the refusal.
    // This comes first, so the refused request doesn't count towards the `times` of any fault.
    if (request.kind === 'live' && this.#cutAccounts.delete(request.username)) return refusal(403, 'Forbidden')
    let next = usual
    for (const name of Object.keys(faults).filter(isFaultName)) {
      const fault: Fault = faults[name]
      // Looking up the setting also counts the request. It counts even if a fault further down the
      // table answers without calling this one.
      const setting = fault.answer && this.#settingFor(name, request)
      if (!setting) continue
      // Keeps the chain as it is now. A closure over `next` itself would see its later value and
      // call itself without end.
      const inner = next
      next = async () => fault.answer!(request, inner, setting.seconds ?? fault.seconds ?? 0, setting.status)
    }
    const result = await next()
    // Only live bodies are watched. The wrapper is added last, around whatever the faults have
    // made of the answer.
    return request.kind === 'live' ? { ...result, body: this.#running(request, result.body) } : result
  }

  async *#running(request: ProviderRequest, body: Answer['body']): AsyncGenerator<Piece> {
    for await (const piece of body) {
      // Holds the piece back and asks again every 100 ms. Once the fault is cleared, the stream
      // continues with this very piece; if the client leaves, the signal ends the loop.
      while (this.#isDue('frozenStream', request)) await wait(100, undefined, { signal: request.signal })
      if (this.#isDue('droppedStream', request)) throw new BrokenConnection()
      if (this.#isDue('refusedAfterCut', request)) {
        // Must come before the throw, since nothing after it runs. The next live request of this
        // account then finds the entry.
        this.#cutAccounts.add(request.username)
        throw new BrokenConnection()
      }
      yield piece
    }
  }

  #isDue(name: 'frozenStream' | 'droppedStream' | 'refusedAfterCut', request: ProviderRequest) {
    const setting = this.#settingFor(name, request)
    if (!setting) return false
    // A stream opened at second 0 and a fault switched on at second 60 with 8 seconds give second
    // 68. Counting from the opening alone would break long-running streams at once.
    const since = Math.max(request.openedAt, setting.setAt)
    return Date.now() >= since + (setting.seconds ?? faults[name].seconds) * 1000
  }

  /**
   * Decides whether a fault applies to a request, and counts it if the fault is limited. It may be
   * asked again for each piece of a stream, so a request counted before must get the same reply.
   */
  #settingFor(name: FaultName, request: ProviderRequest): ActiveFault | undefined {
    const touches: readonly RequestKind[] = faults[name].touches
    if (!touches.includes(request.kind)) return undefined
    // An account named after the fault has it without limits: `only` and `times` play no part, and
    // time counts from the opening of the stream, as `setAt` is 0.
    if (request.username === name) return { setAt: 0, touched: new Set() }
    const setting = this.#active.get(name)
    if (!setting || !request.path.includes(setting.only ?? '')) return undefined
    // With `times` 2, the third request finds two others and is spared, while the first two still
    // pass because they are in the set. With 0, nobody is touched.
    if (!setting.touched.has(request) && setting.touched.size >= (setting.times ?? Infinity)) return undefined
    // A stream counts from its first check, even before its fault is due.
    if (setting.times !== undefined) setting.touched.add(request)
    return setting
  }
}

/** Changes the pieces of a running stream, which hold whole packets. */
async function withPieces(usual: () => Promise<Answer>, change: (piece: Buffer, isFirst: boolean) => Uint8Array) {
  const whole = await usual()
  async function* body() {
    let isFirst = true
    for await (const piece of whole.body) {
      // The copy gives `change` a `Buffer` of its own, so it may use methods such as `subarray` on
      // any kind of piece.
      yield change(Buffer.from(piece), isFirst)
      isFirst = false
    }
  }
  return { ...whole, body: body() }
}

/**
 * Expects whole packets: 376 bytes give two. `Array.from` cuts a fractional length down, so a
 * remainder at the end would be dropped.
 */
const packetsOf = (piece: Piece) =>
  Array.from({ length: piece.length / packetBytes }, (_, i) =>
    Buffer.from(piece.slice(i * packetBytes, (i + 1) * packetBytes)),
  )

/**
 * Reads the usual body to its end before sending half of it, so it suits only answers that end.
 * What follows the half is up to `interruption`, which may wait or throw.
 */
async function interrupted(usual: () => Promise<Answer>, interruption: () => Promise<unknown>): Promise<Answer> {
  const whole = await usual()
  async function* body() {
    yield await firstHalf(whole)
    await interruption()
  }
  return { ...whole, body: body() }
}

async function firstHalf({ body }: Answer) {
  const whole = await wholeOf(body)
  // `subarray` cuts a fraction down, so 5 bytes give 2. The cut may fall inside a letter of
  // several bytes.
  return whole.subarray(0, whole.length / 2)
}

/**
 * Collects the whole text first, so that a pattern can't miss a match split between two pieces. An
 * endless live body would never get through.
 */
async function rewritten(usual: () => Promise<Answer>, change: (text: string) => string | Uint8Array): Promise<Answer> {
  const whole = await usual()
  return { ...whole, body: [change((await wholeOf(whole.body)).toString())] }
}

async function wholeOf(body: Answer['body']) {
  const pieces: Buffer[] = []
  for await (const piece of body) pieces.push(Buffer.from(piece))
  return Buffer.concat(pieces)
}

/**
 * Unix time in whole seconds, as text. A negative number lies in the past: at 1,700,000,000, three
 * days back give "1699740800".
 */
function secondsFromNow(seconds: number) {
  return String(Math.floor(Date.now() / 1000) + seconds)
}
