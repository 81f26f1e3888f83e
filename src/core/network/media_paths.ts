/** The forms in which the media port offers a stream to the browser. Each is at `/ID/PATH`, with the stream's id. */
export const mediaPaths = { transportStream: 'stream', hls: 'playlist.m3u8', file: 'film' } as const

export type MediaForm = keyof typeof mediaPaths
