/** What a browser can play, each at `/ID/PATH` of the media port, where ID is the stream's. */
export const mediaPaths = { transportStream: 'stream', hls: 'playlist.m3u8', file: 'film' } as const

export type MediaForm = keyof typeof mediaPaths
