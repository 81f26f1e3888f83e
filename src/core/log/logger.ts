import { redactLogLine } from './redaction.ts'

export type LogLevel = 'debug' | 'info' | 'warning' | 'error'

export interface LoggerSettings {
  /** The least severe events that are written. */
  threshold: LogLevel
  /** Receives each line, with its secrets masked. */
  print: (line: string) => void
}

/**
 * Writes diagnostic lines, with their secrets masked. Nothing else in the program prints such lines. Each worker has
 * its own logger.
 */
export const AppLogger = {
  debug: logDebug,
  info: (message: string) => logLine('info', message),
  warn: (message: string, error?: unknown) => logBox('warning', message, error),
  error: (message: string, error?: unknown) => logBox('error', message, error),
}

export function logDebug(message: string) {
  logLine('debug', message)
}

export function configureLogger(changes: Partial<LoggerSettings>) {
  settings = { ...settings, ...changes }
}

/** Reads the threshold from the value of the variable `QORVANE_LOG`. */
export function logThreshold(value: string | undefined): LogLevel {
  return value === 'info' || value === 'debug' ? value : 'warning'
}

let settings: LoggerSettings = { threshold: 'warning', print: (line) => console.log(line) }

const severity: Record<LogLevel, number> = { debug: 0, info: 1, warning: 2, error: 3 }

function isOn(level: LogLevel): boolean {
  return severity[level] >= severity[settings.threshold]
}

function logLine(level: LogLevel, message: string) {
  if (isOn(level)) settings.print(redactLogLine(message))
}

function logBox(level: LogLevel, message: string, error: unknown) {
  if (!isOn(level)) return
  const content = (lines: string[]) => lines.map((line) => `│ ${line}`)
  const divider = `├${'┄'.repeat(99)}`
  const lines = [
    `┌${'─'.repeat(99)}`,
    ...(error === undefined ? [] : [...content(errorTexts(error)), divider, ...content(stackFrames(error)), divider]),
    ...content(message.split('\n')),
    `└${'─'.repeat(99)}`,
  ]
  for (const line of lines) settings.print(redactLogLine(line))
}

/**
 * The texts of the error and of its causes: many of our own errors name only a kind of failure, and the cause tells
 * more.
 */
function errorTexts(error: unknown, before = '', deeper = 5): string[] {
  const lines = `${before}${String(error)}`.split('\n')
  const cause = error instanceof Error && deeper > 0 ? error.cause : undefined
  return cause == null ? lines : [...lines, ...errorTexts(cause, 'caused by ', deeper - 1)]
}

function stackFrames(error: unknown): string[] {
  const stack = error instanceof Error ? error.stack : new Error().stack
  return (stack ?? '')
    .split('\n')
    .filter((line) => /^\s+at /.test(line) && !line.includes('/log/logger.'))
    .slice(0, 5)
    .map((line) => line.trim().replace(ownOrigin, '$1'))
}

// Matches the address of a file in a stack. Only its path is logged, since a whole address would be masked.
const ownOrigin = /(?<![a-z])[a-z]+:\/\/[^/\s]*(\/[^\s?#)]*)(?:[?#][^\s:)]*)?/
