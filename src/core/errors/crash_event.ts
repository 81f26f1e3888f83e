/**
 * A crash report. It is built from allowed fields alone, rather than by cutting secrets out of an error: no error
 * texts, no addresses, nothing of the user's. The receiving service decides how the fields are named.
 */
export interface CrashEvent {
  event_id: string
  /** Seconds since 1970. */
  timestamp: number
  platform: 'javascript'
  level: CrashLevel
  release: string
  dist: string
  environment: 'production'
  exception: { values: CrashException[] }
  contexts: { os?: { name: string; version: string } }
}

export type CrashLevel = 'fatal' | 'error'
/** Where the error was caught, or `selfTest`. */
export type CrashMechanism = 'onerror' | 'onunhandledrejection' | 'react' | 'selfTest'

interface CrashException {
  type: string
  value?: string
  mechanism: { type: CrashMechanism; handled: boolean }
  stacktrace?: { frames: CrashFrame[] }
}

interface CrashFrame {
  function?: string
  filename?: string
  lineno: number
  colno: number
  in_app: boolean
}

export interface CrashBuildInfo {
  release: string
  dist: string
  os: { name: string; version: string } | null
}

/** Thrown on purpose, to see whether reports arrive: the only error whose text is sent. */
export class CrashReportSelfTest extends Error {
  override readonly name = 'CrashReportSelfTest'
  constructor() {
    super('Crash report self-test')
  }
}

const mostExceptions = 5
const mostFrames = 150

export function buildCrashEvent(
  error: unknown,
  { mechanism, level, build }: { mechanism: CrashMechanism; level: CrashLevel; build: CrashBuildInfo },
): CrashEvent {
  const os = build.os && isDeviceText(build.os.name) && isDeviceText(build.os.version) ? build.os : undefined
  return {
    event_id: crypto.randomUUID().replaceAll('-', ''),
    timestamp: Date.now() / 1000,
    platform: 'javascript',
    level,
    release: build.release,
    dist: build.dist,
    environment: 'production',
    // The service expects the cause first, then the error that it led to.
    exception: { values: withCauses(error).map(exception(mechanism)).reverse() },
    contexts: { os },
  }
}

const isPlainText = (text: string) => /^[A-Za-z0-9_$<>.,:/ \-[\]()?]{1,200}$/.test(text)
const isFunctionName = (text: string) => /^[\w$.<>#[\] ]{1,200}$/.test(text)
const isDeviceText = (text: string) => /^[A-Za-z0-9 _.+()\-/]{1,64}$/.test(text)

function withCauses(error: unknown): unknown[] {
  const errors = [error]
  for (let at = error; at instanceof Error && at.cause != null && errors.length < mostExceptions; at = at.cause)
    errors.push(at.cause)
  return errors
}

const exception =
  (mechanism: CrashMechanism) =>
  (error: unknown): CrashException => {
    const { name, message, stack = '' } = error instanceof Error ? error : { name: 'Error', message: '' }
    // Skips the error's text, with which the stack begins: its lines may look like calls.
    const text = stack.indexOf(message)
    const frames = stackFrames(text < 0 ? stack : stack.slice(text + message.length))
    return {
      type: isPlainText(name) ? name : 'Error',
      ...(error instanceof CrashReportSelfTest && { value: error.message }),
      mechanism: { type: mechanism, handled: false },
      ...(frames.length > 0 && { stacktrace: { frames } }),
    }
  }

/** The calls in an error's stack, the outermost first, as the service expects them. */
function stackFrames(stack: string): CrashFrame[] {
  const frames = stack.split('\n').flatMap((line): CrashFrame[] => {
    const [, name, place, lineno, colno] = /^\s+at (?:(.+?) \()?(.+?):(\d+):(\d+)\)?$/.exec(line) ?? []
    if (place === undefined) return []
    const filename = ownFile(place)
    return [
      {
        ...(name !== undefined && isFunctionName(name) && { function: name }),
        ...(filename !== null && { filename }),
        lineno: Number(lineno),
        colno: Number(colno),
        in_app: filename?.startsWith('app:') === true,
      },
    ]
  })
  return frames.slice(0, mostFrames).reverse()
}

/**
 * The name of one of the program's own files, without its folder or server, or of a module of Node. Null for all other
 * files, whose names could tell something about the user.
 */
function ownFile(place: string): string | null {
  const own = /^(?:https?|file):\/\/.*?\/((?:assets|src)\/[^?#]*)/.exec(place)?.[1]
  const filename = own === undefined ? (place.startsWith('node:') ? place : null) : `app:///${own}`
  return filename !== null && isPlainText(filename) ? filename : null
}
