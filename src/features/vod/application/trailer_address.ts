/** Providers give a page's address, or only the id of a video. None for anything else. */
export function trailerAddress(trailer: string | null): string | null {
  const text = trailer?.trim() ?? ''
  if (/^[\w-]{11}$/.test(text)) return `https://www.youtube.com/watch?v=${text}`
  const url = URL.parse(text)
  return url?.protocol === 'http:' || url?.protocol === 'https:' ? text : null
}
