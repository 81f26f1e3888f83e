import { expect, test } from 'vitest'
import { FocusMemory } from './focus_memory.ts'

const list = { scope: 'liveTv', section: 'channels' }

test('an item that has gone is replaced by the next one, in the list that the user was in last', () => {
  const memory = new FocusMemory()
  const walk = (keys: string[], to: string) => {
    memory.setOrder(list, keys)
    memory.remember(list, to, keys)
  }
  walk(['a1', 'a2', 'a3'], 'a3')
  walk(['b1', 'b2', 'b3', 'b4'], 'b2')
  expect(memory.recall(list, ['b1', 'b3', 'b4'])).toBe('b3')
  // A refresh may empty the list for a moment.
  memory.setOrder(list, [])
  memory.setOrder(list, ['b0', 'b1', 'b4'])
  expect(memory.recall(list, ['b0', 'b1', 'b4'])).toBe('b4')
  expect(memory.recall(list, ['b0', 'b1'])).toBe('b1')
})
