import { expect, test } from 'vitest'
import { isPlayableStreamAddress } from './allowed_addresses.ts'

test.each([
  ['https://tv.test/1', true],
  ['RTSP://tv.test/1', true],
  ['srt://tv.test:9000?mode=caller', true],
  ['udp://@239.0.0.1:1234', true],
  ['rtsp:///1', false],
  [' rtsp://tv.test/1', false],
  ['file:///etc/passwd', false],
  ['/etc/passwd', false],
  ['javascript:alert(1)', false],
])('%s may be played: %s', (address, expected) => {
  expect(isPlayableStreamAddress(address)).toBe(expected)
})
