import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { convert } from './ffmpeg.ts'

test('a picture for ffmpeg with sound of few bits, of which the first comes late, plays from the first packet', async () => {
  const source = '-v error -f lavfi -i testsrc2=s=160x90:r=25 -f lavfi -i sine -t 3'
  const encoding = '-c:v libx265 -preset ultrafast -x265-params log-level=error -c:a aac -b:a 32k -f mpegts -'
  const stream = execFileSync('ffmpeg', `${source} ${encoding}`.split(' '))
  async function* input() {
    yield stream
  }
  const video = { stream: 'V:0', copies: false }
  const audio = { stream: 'a:0', copies: true }
  const converted = convert({ input: input(), video, audio, subtitle: null }, () => {}, new AbortController().signal)
  const { value } = await converted.next()
  expect(value?.[0]).toBe(0x47)
  await converted.return(undefined)
})
