/** The thread that unpacks and reads a guide feed while the one that started it writes. */
import { pipeline, Readable } from 'node:stream'
import { createGunzip } from 'node:zlib'
import { readGuideFeed } from '../../features/epg/data/guide_reader.ts'
import { serveStream } from '../../platform/node/stream_thread.ts'

/** The default makes unpacking three times as long. */
const chunkSize = 256 * 1024

await serveStream((feed: AsyncIterable<Uint8Array>, source: string) =>
  readGuideFeed(feed, source, (packed) => pipeline(Readable.from(packed), createGunzip({ chunkSize }), () => {})),
)
