import { mayOpen } from '../../core/network/allowed_addresses.ts'
import type { RequestHandler } from '../page_server.ts'
import type { ImageCache } from './image_cache.ts'
import { ImageRefused } from './image_downloads.ts'
import { imageType } from './image_type.ts'

/** Gives the page its pictures: `/image?kind=logo&url=…`, see `cachedImageAddress`. */
export function imageRoute(cache: ImageCache): RequestHandler {
  return async (request, response, { pathname, search, searchParams }) => {
    // Only the header of an answer can make the browser empty its own cache.
    if (request.method === 'DELETE') return void response.writeHead(204, { 'Clear-Site-Data': '"cache"' }).end()
    const url = URL.parse(searchParams.get('url') ?? '')
    const kind = searchParams.get('kind')
    const isAllowed = request.method === 'GET' && url !== null && mayOpen('host', url.href)
    if (!isAllowed || (kind !== 'logo' && kind !== 'art')) return void response.writeHead(400).end()

    const gone = new AbortController()
    response.once('close', () => gone.abort())
    try {
      const source = { server: searchParams.get('server'), userAgent: searchParams.get('agent') }
      const picture = await cache.find({ ...source, kind, address: url.href }, holdMs, gone.signal)
      if (!picture) {
        response.writeHead(307, { Location: pathname + search, 'Cache-Control': 'no-store' }).end()
        return
      }
      response.writeHead(200, {
        'Content-Type': imageType(picture)!,
        'Content-Length': picture.length,
        'Cache-Control': 'private, max-age=86400',
        'X-Content-Type-Options': 'nosniff',
        'Cross-Origin-Resource-Policy': 'same-origin',
      })
      response.end(picture)
    } catch (error) {
      response.writeHead(error instanceof ImageRefused ? error.status : 504, { 'Cache-Control': 'no-store' }).end()
    }
  }
}

/**
 * How long a request waits for its picture before it is sent round again, by a redirect to itself. A browser opens six
 * connections to us: six slow logos would hold up all other pictures and even scripts. A redirected request goes behind
 * whatever else waits. Chromium follows 20 redirects, which together last as long as a fetch may.
 */
const holdMs = 1500
