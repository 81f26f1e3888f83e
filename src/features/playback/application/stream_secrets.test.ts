import { expect, test } from 'vitest'
import { redactHeaderValue } from './stream_secrets.ts'

const hidden = 'http://tv.test/live/<redacted>/<redacted>/3.ts'

test.each([
  ['Location', '/live/ann/secret/3.ts', hidden],
  ['Refresh', '5; url=/live/ann/secret/3.ts', `5; url=${hidden}`],
  ['Link', '</live/ann/secret/3.ts>; rel=next', `<${hidden}>; rel=next`],
])('the address in "%s" is whole but for its login', (name, value, told) => {
  expect(redactHeaderValue(name, value, 'http://tv.test/live/ann/secret/1.ts')).toBe(told)
})
