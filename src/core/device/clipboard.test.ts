import { afterEach, expect, test, vi } from 'vitest'
import { copySensitiveText } from './clipboard.ts'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test.each([
  { when: 'it still holds the secret', state: 'granted', later: 'secret', left: '' },
  { when: 'it holds something else', state: 'granted', later: 'mine', left: 'mine' },
  { when: 'nobody may read it', state: 'prompt', later: 'secret', left: '' },
])('a minute after a secret was copied, where $when', async ({ state, later, left }) => {
  vi.useFakeTimers()
  let held = ''
  vi.stubGlobal('document', { hasFocus: () => true })
  vi.stubGlobal('navigator', {
    permissions: { query: async () => ({ state }) },
    clipboard: {
      writeText: async (text: string) => void (held = text),
      readText: async () => {
        if (state !== 'granted') throw new Error('this would ask the user')
        return held
      },
    },
  })
  await copySensitiveText('secret')
  held = later
  await vi.advanceTimersByTimeAsync(59_999)
  expect(held).toBe(later)
  await vi.advanceTimersByTimeAsync(1)
  expect(held).toBe(left)
})
