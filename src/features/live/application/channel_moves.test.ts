import { expect, test } from 'vitest'
import type { MessageContext } from '../../../core/errors/user_messages.ts'
import { data } from '../../../core/state/async.ts'
import { Container } from '../../../core/state/container.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import type { AppDatabase } from '../../../platform/app_database.ts'
import { appDatabase } from '../../../platform/services.ts'
import { messageContext } from '../../../ui/message_context.ts'
import { categoryChannels } from '../../library/application/channel_lists.ts'
import { arrangedChannels, keepLifted, liftChannel, moveLiftedTo } from './channel_moves.ts'
import { editMode, startEditing } from '../../library/application/edit_mode.ts'

/** Starts editing a list of five channels, of which 1 and 2 are favourites. */
function edited(arrange: () => Promise<void> = async () => {}) {
  const list = [1, 2, 3, 4, 5].map((id) => ({ id, playlistId: 7, isFavorite: id < 3 }) as ListedChannel)
  const c = new Container()
    .override(categoryChannels, () => data(list))
    .override(appDatabase, () => ({ channels: { arrange } }) as unknown as AppDatabase)
    .override(messageContext, () => ({ language: 'en' }) as MessageContext)
  startEditing(c)
  const order = () => {
    const channels = c.read(arrangedChannels)
    return channels.status === 'data' && channels.value.map(({ id }) => id)
  }
  return { c, order }
}

for (const { lifted, to, order } of [
  { lifted: 4, to: 2, order: [1, 2, 4, 3, 5] },
  { lifted: 4, to: 0, order: [1, 2, 4, 3, 5] },
  { lifted: 3, to: 9, order: [1, 2, 4, 5, 3] },
  { lifted: 1, to: 4, order: [2, 1, 3, 4, 5] },
]) {
  test(`channel ${lifted} moves towards place ${to}, but not past its own kind`, async () => {
    const { c, order: shown } = edited()
    await liftChannel(c, lifted)
    moveLiftedTo(c, to)
    expect(shown()).toEqual(order)
    expect(moveLiftedTo(c, to)).toBe(false)
  })
}

test('only the channels between the old place and the new one are arranged; when that fails, all is as before', async () => {
  const calls: unknown[][] = []
  const { c, order } = edited(async (...call: unknown[]) => {
    calls.push(call)
    throw new Error('disk full')
  })
  await liftChannel(c, 5)
  moveLiftedTo(c, 3)
  const kept = keepLifted(c)
  expect(order()).toEqual([1, 2, 3, 5, 4])
  await kept
  expect(calls).toEqual([[7, [5, 4]]])
  expect(order()).toEqual([1, 2, 3, 4, 5])
  expect(c.read(editMode)).toMatchObject({ isOn: true, lift: null })
})
