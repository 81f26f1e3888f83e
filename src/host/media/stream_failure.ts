import { streamFailureOf, type StreamFailure } from '../../core/errors/stream_failure.ts'

/** What ends a stream here. An error that says nothing of streams has broken its connection. */
export const mediaFailure = (error: unknown): StreamFailure => streamFailureOf(error, 'network')
