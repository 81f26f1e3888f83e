import { afterEach, expect, test } from 'vitest'
import { AppLogger, configureLogger, logDebug, logThreshold } from './logger.ts'

let lines: string[] = []
const print = (line: string) => void lines.push(line)

afterEach(() => {
  lines = []
  configureLogger({ threshold: 'warning' })
})

test('warnings stand in a box, the lines of a boot step don’t', () => {
  configureLogger({ print })
  logDebug('unseen')
  AppLogger.info('unseen')
  AppLogger.warn('prefs: password=x\nsecond line')
  configureLogger({ threshold: logThreshold('info') })
  logDebug('unseen')
  AppLogger.info('boot: 12ms, token=x')
  expect(lines).toEqual([
    `┌${'─'.repeat(99)}`,
    '│ prefs: password: ***',
    '│ second line',
    `└${'─'.repeat(99)}`,
    'boot: 12ms, token: ***',
  ])
})

test('an error shows its text, its causes and where it was thrown, readable and without secrets', () => {
  configureLogger({ print })
  const cause = new Error('connect ECONNREFUSED 192.0.2.7:80')
  const error = new Error('import failed', { cause })
  error.stack = [
    'Error: import failed',
    '    at read (http://127.0.0.1:4000/src/core/playlist_import.ts?key=x:12:5)',
    ...Array.from({ length: 9 }, (_, i) => `    at file:///app/src/main.ts:${i}:1`),
  ].join('\n')
  AppLogger.error('refresh failed', error)
  const divider = `├${'┄'.repeat(99)}`
  expect(lines.slice(1, -1)).toEqual([
    '│ Error: import failed',
    expect.stringMatching(/^│ caused by Error: connect ECONNREFUSED <host \w{8}>$/),
    divider,
    '│ at read (/src/core/playlist_import.ts:12:5)',
    ...Array.from({ length: 4 }, (_, i) => `│ at /app/src/main.ts:${i}:1`),
    divider,
    '│ refresh failed',
  ])
})

test('what strangers write can’t control the terminal', () => {
  configureLogger({ print })
  AppLogger.warn('M3U: dropping "One \x1b]52;c;ZXZpbA==\x07\x9b2J\r"\tand more')
  expect(lines[1]).toBe(String.raw`│ M3U: dropping "One \x1b]52;c;ZXZpbA==\x07\x9b2J\x0d"` + '\tand more')
})
