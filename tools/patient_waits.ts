/**
 * Runs before each test file, and makes `vi.waitUntil` and `vi.waitFor` more patient: by default they give up after a
 * second, which is nothing on a busy machine.
 */
import { vi } from 'vitest'

const { waitFor, waitUntil } = vi
const patient = <T>(options: T) => (typeof options === 'number' ? options : { timeout: 30_000, ...options })
vi.waitFor = (callback, options) => waitFor(callback, patient(options))
vi.waitUntil = (callback, options) => waitUntil(callback, patient(options))
