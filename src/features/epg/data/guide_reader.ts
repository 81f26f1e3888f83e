import { ArrivingText } from '../../../core/text/arriving_text.ts'
import { EpgFetchException, EpgFormatException } from './epg_exceptions.ts'
import { limitFeed, maxUnpackedBytes } from './guide_feed.ts'
import { ListedIds } from './listed_ids.ts'
import { EndlessXml } from './xml_tokeniser.ts'
import { XmltvParser, type XmltvChannel, type XmltvProgramme } from './xmltv_parser.ts'

/** A piece of a feed, in the feed's order. The playlist's channels have the ids that the playlist gives them. */
export interface GuideBatch {
  channels: XmltvChannel[]
  programmes: XmltvProgramme[]
  /** The feed broke off before its end, for example because the provider's script ran out of time. */
  isCutOff?: boolean
}

export interface GuideRequest {
  /** The feed's name in error messages. */
  source: string
  /** Programmes of other channels are left out. */
  channelIds: ReadonlySet<string>
}

type Bytes = AsyncIterable<Uint8Array>

/** Unpacks a gzip body as it arrives. */
export type Gunzip = (packed: Bytes) => Bytes

/** A batch is this many programmes, or fewer where their texts are very long. */
const batchSize = 5000
const batchBytes = 8 * 1024 * 1024

/** The most channels to keep beside the playlist's own. Some guides name millions, which would fill the memory. */
const mostOtherChannels = 50_000

/** Reads a feed, gzipped or not. */
export async function* readGuideFeed(
  feed: Bytes,
  { source, channelIds }: GuideRequest,
  gunzip: Gunzip,
): AsyncGenerator<GuideBatch> {
  let batch: GuideBatch = { channels: [], programmes: [] }
  let length = 0
  let otherChannels = 0
  const listed = new ListedIds(channelIds)
  /** The playlist's ids for the programme that is being read. */
  let ids: readonly string[] = []
  const parser = new XmltvParser(
    (channel) => {
      const own = listed.find(channel.id)
      for (const id of own) batch.channels.push({ ...channel, id })
      if (own.length === 0 && otherChannels++ < mostOtherChannels) batch.channels.push(channel)
    },
    (programme) => {
      for (const channelId of ids) {
        batch.programmes.push(channelId === programme.channelId ? programme : { ...programme, channelId })
      }
    },
    (channelId) => (ids = listed.find(channelId)).length > 0,
  )
  const text = new ArrivingText()
  try {
    for await (const chunk of limitFeed(unpacked(feed, gunzip), maxUnpackedBytes, source)) {
      for (const piece of text.read(chunk)) parser.push(piece)
      length += chunk.length
      if (batch.programmes.length >= batchSize || length > batchBytes) {
        yield batch
        batch = { channels: [], programmes: [] }
        length = 0
      }
    }
    parser.push(text.readEnd())
  } catch (error) {
    if (error instanceof EndlessXml) {
      throw new EpgFormatException(`EPG feed from ${source} has an element that never closes`)
    }
    if (String((error as { code?: unknown }).code).startsWith('Z_')) {
      throw new EpgFormatException(`Corrupt gzip EPG body from ${source}`, { cause: error })
    }
    throw error
  } finally {
    parser.logSkipped()
  }
  // Some providers answer with a web page where their guide should be.
  if (!parser.isXmltv) throw new EpgFormatException(`EPG feed from ${source} is no XMLTV`)
  yield { ...batch, isCutOff: parser.isOpen }
}

async function* unpacked(feed: Bytes, gunzip: Gunzip): AsyncGenerator<Uint8Array> {
  const chunks = feed[Symbol.asyncIterator]()
  let head = new Uint8Array()
  while (head.length < 2) {
    const { done, value } = await chunks.next()
    if (done) break
    const longer = new Uint8Array(head.length + value.length)
    longer.set(head)
    longer.set(value, head.length)
    head = longer
  }
  if (head.length === 0) throw new EpgFetchException('Empty EPG response body')
  const whole = (async function* () {
    yield head
    yield* { [Symbol.asyncIterator]: () => chunks }
  })()
  yield* head[0] === 0x1f && head[1] === 0x8b ? gunzip(whole) : whole
}
