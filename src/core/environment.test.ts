import { expect, test } from 'vitest'
import { parseEnvironment } from './environment.ts'

test.each([
  ['https://tv.test', 'https://tv.test'],
  [' https://tv.test  # ours', 'https://tv.test'],
  ['https://tv.test/#/home', 'https://tv.test/#/home'],
  ['# none yet', ''],
  ['"https://tv.test" # ours', 'https://tv.test'],
  ["'a # b'", 'a # b'],
])('a line of .env with KEY=%s', (written, value) => {
  expect(parseEnvironment(`# first\r\nexport KEY=${written}\r\nOTHER=1`)).toEqual({ KEY: value, OTHER: '1' })
})
