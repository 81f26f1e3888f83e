import type { ErrorName, FieldsOf } from './user_messages.ts'

/**
 * An error as data. A structured clone or JSON keeps neither the class nor the fields of an error, so each border
 * (socket, thread, worker) sends this form and rebuilds the error from it on the other side.
 */
export interface ErrorData {
  name: string
  message: string
  stack?: string
  fields?: Record<string, unknown>
  cause?: ErrorData
}

type ErrorClass<Fields = unknown> = abstract new (...args: never[]) => Error & Fields

const known = new Map<string, ErrorClass>()

/**
 * Registers a class of errors, so that its errors keep class and fields when they cross a border. Call it in the class
 * itself: `static { sendableError('ImportError', this) }`. The name is given as text because builds shorten class
 * names, and needs a row in `user_messages.ts`: a sentence for the user, or null.
 */
export function sendableError<Name extends ErrorName>(name: Name, errorClass: ErrorClass<FieldsOf<Name>>) {
  known.set(name, errorClass)
  Object.defineProperty(errorClass.prototype, 'name', { value: name, configurable: true, writable: true })
}

/** Turns an error and its causes into data. A loop of causes ends at the first error that is already in `outer`. */
export function errorToData(error: unknown, outer: readonly unknown[] = []): ErrorData {
  if (!(error instanceof Error)) return { name: 'Error', message: String(error) }
  const { name, message, stack } = error
  const fields = Object.fromEntries(
    Object.entries(error).filter(([key, value]) => key !== 'cause' && key !== 'name' && typeof value !== 'function'),
  )
  const chain = [...outer, error]
  return {
    name,
    message,
    stack,
    ...(Object.keys(fields).length > 0 && { fields }),
    ...(error.cause !== undefined && !chain.includes(error.cause) && { cause: errorToData(error.cause, chain) }),
  }
}

export function errorFromData({ name, message, stack, fields, cause }: ErrorData): Error {
  if (name === 'AbortError' || name === 'TimeoutError') return new DOMException(message, name)
  const error = new Error(message, cause && { cause: errorFromData(cause) })
  const errorClass = known.get(name)
  if (errorClass) Object.setPrototypeOf(error, errorClass.prototype as object)
  else if (name !== 'Error') error.name = name
  if (stack !== undefined) error.stack = stack
  return Object.assign(error, fields)
}
