import { mayOpen } from '../../../core/network/allowed_addresses.ts'

/** The address of a trailer, for which providers give an address or only the id of a video. Null for anything else. */
export function trailerAddress(trailer: string | null): string | null {
  const text = trailer?.trim() ?? ''
  if (/^[\w-]{11}$/.test(text)) return `https://www.youtube.com/watch?v=${text}`
  return mayOpen('host', text) ? text : null
}
