/** The thread that unpacks and reads a guide feed, while the thread that has started it writes the programmes. */
import { pipeline, Readable } from 'node:stream'
import { createGunzip } from 'node:zlib'
import { readGuideFeed, type GuideRequest } from '../../features/epg/data/guide_reader.ts'
import { serveStream } from '../../platform/node/stream_thread.ts'

/** With Node's default size, unpacking takes three times as long. */
const chunkSize = 256 * 1024

await serveStream((feed: AsyncIterable<Uint8Array>, request: GuideRequest) =>
  readGuideFeed(feed, request, (packed) => pipeline(Readable.from(packed), createGunzip({ chunkSize }), () => {})),
)
