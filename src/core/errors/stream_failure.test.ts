import { expect, test } from 'vitest'
import { HttpFailure } from '../network/http.ts'
import { errorFromData, errorToData } from './error_data.ts'
import type { StreamFailureKind } from './failure_table.ts'
import { failureSentence, StreamError, streamFailure, streamFailureOf } from './stream_failure.ts'

const withCode = (code: string) => Object.assign(new Error('raw'), { code })

test.each<[string, unknown, StreamFailureKind]>([
  ['a name that nobody knows', new HttpFailure('connectionError', '', withCode('EAI_AGAIN')), 'unreachable'],
  ['a home without a way out', new HttpFailure('connectionError', '', withCode('ENETUNREACH')), 'unreachable'],
  ['a connection that breaks', new HttpFailure('connectionError', '', withCode('ECONNRESET')), 'network'],
  ['a stream that falls silent', new HttpFailure('receiveTimeout', ''), 'silent'],
  ['a file that is gone', withCode('ENOENT'), 'gone'],
  ['a fault of ours', new TypeError('x is undefined'), 'unknown'],
])('%s is told as what it is, also by the other side of the port', (_, error, kind) => {
  expect(streamFailureOf(error).kind).toBe(kind)
  expect(streamFailureOf(errorFromData(errorToData(error))).kind).toBe(kind)
})

test('a failure crosses the port unchanged, without the login', () => {
  const failure = streamFailure('auth', 'refused at http://tv.test/me/secret/1.ts', { httpStatus: 403, mayPass: true })
  expect(streamFailureOf(errorFromData(errorToData(new StreamError(failure))))).toEqual(failure)
  expect(failure.message).toBe('refused at <url>')
})

test('its sentence says what has happened, and names the provider’s status', () => {
  expect(failureSentence(streamFailure('concurrent', '', { httpStatus: 403 }), 'en')).toBe(
    "The provider's connection limit was reached (HTTP 403)",
  )
  expect(failureSentence(streamFailure('silent', 'the stream timed out'), 'es')).toBe(
    'La transmisión dejó de enviar datos',
  )
  expect(failureSentence(streamFailure('unknown', 'never heard of'), 'ar')).toBe('never heard of')
})
