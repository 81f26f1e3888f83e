import { streamFailureOf } from '../../core/errors/stream_failure.ts'
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm, stat } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import type { MediaEvent } from '../../platform/contracts.ts'
import { convert } from './ffmpeg.ts'
import { FilmContent } from './film_content.ts'
import { localFile } from './film_file.ts'

const { signal } = new AbortController()
const context = {
  request: { id: '', address: '', headers: {}, decodes: [], bufferSeconds: 4 },
  client: () => Promise.reject(new Error('not needed')),
  ownAddress: 'http://127.0.0.1:1/',
  signal,
  tell: () => {},
  announce: () => {},
}
const choice = { audio: null, subtitle: null, atSeconds: 0 }

afterEach(() => void vi.unstubAllEnvs())

test('without ffmpeg the browser still gets films, and what it can’t play says why', async () => {
  vi.stubEnv('PATH', '')
  const film = new FilmContent(context, localFile('film.mp4', 1000))
  await film.examine()
  expect(film.present(choice).form).toBe('file')

  const input = { address: context.ownAddress, fromSeconds: 0 }
  const converted = convert({ input, video: null, audio: null, subtitle: null }, () => {}, signal)
  const failure = await converted.next().catch(streamFailureOf)
  expect(failure).toMatchObject({ kind: 'codec', message: 'ffmpeg is not installed' })
})

test('H.264 in AVI plays from any place, though the file does not say when its pictures are shown', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'qorvane-film-'))
  const path = join(folder, 'film.avi')
  const source = '-v error -f lavfi -i testsrc2=s=160x90:r=25 -f lavfi -i sine -t 2'
  execFileSync('ffmpeg', [...`${source} -c:v libx264 -bf 2 -c:a libmp3lame`.split(' '), path])
  const server = createServer((request, response) => {
    film.serve(request, response, new URL('http://host'), signal).catch(() => response.destroy())
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const ownAddress = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  const starts: number[] = []
  const tell = (event: MediaEvent) => event.type === 'start' && starts.push(event.seconds)
  const film = new FilmContent({ ...context, ownAddress, tell }, localFile(path, (await stat(path)).size))
  await film.examine()
  for (const atSeconds of [0, 1.5]) {
    let seconds = 0
    for await (const part of film.stream({ ...choice, atSeconds }, signal)) ({ seconds } = part)
    expect(Math.abs(starts.at(-1)! - atSeconds)).toBeLessThan(0.1)
    expect(Math.abs(seconds - (2 - atSeconds))).toBeLessThan(0.2)
  }
  server.close()
  await rm(folder, { recursive: true })
})
