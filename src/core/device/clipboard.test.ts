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
  { when: 'nobody may read it, but it has changed', state: 'prompt', later: 'mine', left: 'mine' },
])('a minute after a secret was copied, where $when', async ({ state, later, left }) => {
  vi.useFakeTimers()
  let held = ''
  const hold = (text: string) => {
    if (text !== held) setTimeout(() => clipboard.dispatchEvent(new Event('clipboardchange')))
    held = text
  }
  const clipboard = Object.assign(new EventTarget(), {
    writeText: async (text: string) => hold(text),
    readText: async () => {
      if (state !== 'granted') throw new Error('this would ask the user')
      return held
    },
  })
  vi.stubGlobal('document', { hasFocus: () => true })
  const permissions = { query: async () => ({ state }) }
  vi.stubGlobal('navigator', { permissions, clipboard, userActivation: { isActive: true } })
  await copySensitiveText('secret')
  await vi.advanceTimersByTimeAsync(10_000)
  hold(later)
  await vi.advanceTimersByTimeAsync(49_999)
  expect(held).toBe(later)
  await vi.advanceTimersByTimeAsync(1)
  expect(held).toBe(left)
})
