import { afterEach, expect, test, vi } from 'vitest'
import { convert } from './ffmpeg.ts'
import { FilmContent } from './film_content.ts'
import { localFile } from './film_file.ts'
import { mediaFailure } from './stream_failure.ts'

afterEach(() => void vi.unstubAllEnvs())

test('without ffmpeg the browser still gets films, and what it can’t play says why', async () => {
  vi.stubEnv('PATH', '')
  const { signal } = new AbortController()
  const context = {
    request: { id: '', address: '', headers: {}, decodes: [], bufferSeconds: 4 },
    client: () => Promise.reject(new Error('not needed')),
    ownAddress: 'http://127.0.0.1:1/',
    signal,
    tell: () => {},
    announce: () => {},
  }
  const film = new FilmContent(context, localFile('film.mp4', 1000))
  await film.examine()
  const choice = { audio: null, subtitle: null, atSeconds: 0 }
  expect(film.present(choice).form).toBe('file')

  const input = { address: context.ownAddress, fromSeconds: 0 }
  const converted = convert({ input, video: null, audio: null, subtitle: null }, () => {}, signal)
  const failure = await converted.next().catch(mediaFailure)
  expect(failure).toMatchObject({ kind: 'codec', message: 'ffmpeg is not installed' })
})
