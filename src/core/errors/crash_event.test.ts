import { expect, test } from 'vitest'
import { buildCrashEvent, CrashReportSelfTest } from './crash_event.ts'

const build = { release: 'com.qorvane.app@1.0+7', dist: '7', os: { name: 'Linux', version: '6.1' } }
const report = (error: unknown) => buildCrashEvent(error, { mechanism: 'onerror', level: 'fatal', build })

test('a report names types and places in our own files, and nothing that an error says', () => {
  const cause = new TypeError('http://tv.example/get.php?username=bob&password=x')
  cause.stack = 'TypeError: secret\n    at https://stranger.example/spy.js?token=x:1:2'
  const error = new Error('playlist of bob\n    at password (/x:1:1)', { cause })
  error.stack = [
    `Error: ${error.message}`,
    '    at Importer.read (http://127.0.0.1:4000/assets/index-a1.js:12:5)',
    '    at async open (file:///home/bob/qorvane/src/host/main.ts:3:1)',
    '    at node:internal/process/task_queues:95:5',
    '    at http://bob.example (http://127.0.0.1:4000/assets/index-a1.js:1:1)',
  ].join('\n')
  const event = report(error)
  expect(JSON.stringify(event)).not.toMatch(/bob|password|secret|stranger|token/)
  const place = { lineno: expect.any(Number) as number, colno: expect.any(Number) as number }
  expect(event).toMatchObject({ event_id: expect.stringMatching(/^[\da-f]{32}$/) as string, dist: '7' })
  expect(event.exception.values).toEqual([
    {
      type: 'TypeError',
      mechanism: { type: 'onerror', handled: false },
      stacktrace: { frames: [{ ...place, in_app: false }] },
    },
    {
      type: 'Error',
      mechanism: { type: 'onerror', handled: false },
      stacktrace: {
        frames: [
          { ...place, filename: 'app:///assets/index-a1.js', in_app: true },
          { ...place, filename: 'node:internal/process/task_queues', in_app: false },
          { ...place, function: 'async open', filename: 'app:///src/host/main.ts', in_app: true },
          { ...place, function: 'Importer.read', filename: 'app:///assets/index-a1.js', in_app: true },
        ],
      },
    },
  ])
})

test('endless causes, odd names and things that are no errors', () => {
  const loop = new Error('a')
  loop.cause = loop
  const odd = Object.assign(new Error('b'), { name: 'Ünicode "type"' })
  const types = (error: unknown) => report(error).exception.values.map(({ type, value }) => value ?? type)
  expect([types(loop).length, types(odd), types('just a text'), types(new CrashReportSelfTest())]).toEqual([
    5,
    ['Error'],
    ['Error'],
    ['Crash report self-test'],
  ])
})
