import { spawn } from 'node:child_process'
import { pipeline } from 'node:stream/promises'
import type { Answer } from './answer.ts'

/** Sends a live transport stream through ffmpeg, with these options. */
export function converted(body: Answer['body'], options: string, signal: AbortSignal): Answer['body'] {
  const ffmpeg = spawn('ffmpeg', `-v error -f mpegts -i pipe:0 -c copy ${options} pipe:1`.split(' '), {
    stdio: ['pipe', 'pipe', 'ignore'],
    signal,
  })
  ffmpeg.on('error', () => {}) // the client has left
  pipeline(body, ffmpeg.stdin).catch(() => {}) // the client has left
  return ffmpeg.stdout
}
