import koffi, { type KoffiFunc, type LibraryHandle } from 'koffi'

/** The few calls of libmpv's that a player needs. Loading this file fails where the library is missing. */
export const libmpv = koffi.load('libmpv.so.2')

export type Pointer = bigint

export const createPlayer = nativeCall<() => Pointer>(libmpv, 'void *mpv_create()')
export const startPlayer = nativeCall<(player: Pointer) => number>(libmpv, 'int mpv_initialize(void *)')
export const setOption = nativeCall<(player: Pointer, name: string, value: string) => number>(
  libmpv,
  'int mpv_set_option_string(void *, const char *, const char *)',
)
export const requestLog = nativeCall<(player: Pointer, level: string) => number>(
  libmpv,
  'int mpv_request_log_messages(void *, const char *)',
)
export const errorText = nativeCall<(error: number) => string>(libmpv, 'const char *mpv_error_string(int)')

/** Sends a command, whose last word is null. The reply comes as an event, as with `requestProperty`. */
export const sendCommand = nativeCall<(player: Pointer, request: number, words: readonly (string | null)[]) => number>(
  libmpv,
  'int mpv_command_async(void *, uint64_t, const char **)',
)
export const requestProperty = nativeCall<(player: Pointer, request: number, name: string, format: number) => number>(
  libmpv,
  'int mpv_get_property_async(void *, uint64_t, const char *, int)',
)
export const observeProperty = nativeCall<(player: Pointer, request: number, name: string, format: number) => number>(
  libmpv,
  'int mpv_observe_property(void *, uint64_t, const char *, int)',
)
/** Stops observing all properties that were observed under this number. */
export const stopObserving = nativeCall<(player: Pointer, request: number) => number>(
  libmpv,
  'int mpv_unobserve_property(void *, uint64_t)',
)
export const textFormat = 1

/** A file descriptor that can be read when events wait. */
export const wakeupPipeOf = nativeCall<(player: Pointer) => number>(libmpv, 'int mpv_get_wakeup_pipe(void *)')
const waitForEvent = nativeCall<(player: Pointer, seconds: number) => Pointer>(
  libmpv,
  'void *mpv_wait_event(void *, double)',
)

export interface MpvReport {
  readonly id: number
  /** Below 0 where a request failed. */
  readonly error: number
  readonly request: number
  readonly data: Pointer
}

export const reportIds = { log: 2, property: 3, command: 5, fileStart: 6, fileEnd: 7, propertyChange: 22 } as const
export const endReasons = { endOfFile: 0, error: 4 } as const
/** Errors for a stream that holds nothing to play, or a format that libmpv doesn't know or can't play. */
export const formatErrors: readonly number[] = [-16, -17, -18]

/** Yields the events that wait. What an event's `data` points to is gone with the next event. */
export function* reportsOf(player: Pointer): Generator<MpvReport> {
  for (;;) {
    const report = koffi.decode(waitForEvent(player, 0), reportType) as MpvReport
    if (report.id === 0) return
    yield report
  }
}

const reportType = koffi.struct({ id: 'int', error: 'int', request: 'uint64_t', data: 'void *' })
const propertyType = koffi.struct({ name: 'const char *', format: 'int', value: 'void *' })
const fileEndType = koffi.struct({ reason: 'int', error: 'int', file: 'int64_t' })
const logLineType = koffi.struct({ module: 'const char *', level: 'const char *', text: 'const char *' })

export interface Property {
  readonly name: string
  /** Null while the property has no value. */
  readonly value: string | null
}

export function propertyOf({ data }: MpvReport): Property {
  const { name, format, value } = koffi.decode(data, propertyType) as { name: string; format: number; value: Pointer }
  return { name, value: format === textFormat ? (koffi.decode(value, 'const char *') as string) : null }
}

export interface FileEnd {
  readonly reason: number
  readonly error: number
  readonly file: number
}

/** The number of the file among all that were opened. */
export const startedFileOf = ({ data }: MpvReport) => koffi.decode(data, 'int64_t') as number
export const fileEndOf = ({ data }: MpvReport) => koffi.decode(data, fileEndType) as FileEnd
export const logLineOf = ({ data }: MpvReport) => koffi.decode(data, logLineType) as { module: string; text: string }

export function check(result: number, what: string) {
  if (result < 0) throw new Error(`libmpv: ${what}: ${errorText(result)}`)
}

export function nativeCall<T extends (...args: never[]) => unknown>(library: LibraryHandle, declaration: string) {
  return library.func(declaration) as unknown as KoffiFunc<T>
}
