import { data, valueOr, type Async } from '../../../core/state/async.ts'
import { provider, type Container, type Ref } from '../../../core/state/container.ts'
import { untilData } from '../../../core/state/until_data.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import { appDatabase } from '../../../platform/services.ts'
import { tellFailure } from '../../../ui/popups/failure_notice.ts'
import { categoryChannels, channelSortMode } from '../../library/application/channel_lists.ts'
import { changeEditMode, editMode, stopEditing, type Lift } from '../../library/application/edit_mode.ts'

const longestWaitMs = 3000

/** The channels of the chosen category. A lifted channel stands where the user has moved it. */
export const arrangedChannels = provider(
  'arrangedChannels',
  (ref: Ref<Async<ListedChannel[]>>): Async<ListedChannel[]> => {
    const channels = ref.watch(categoryChannels)
    const { lift } = ref.watch(editMode)
    if (!lift || channels.status !== 'data') return channels
    const from = indexOf(channels.value, lift)
    if (from < 0 || from === lift.index) return channels
    const channel = channels.value[from]!
    return data(channels.value.toSpliced(from, 1).toSpliced(lift.index, 0, channel))
  },
)

/** False while the list is sorted by name or category, since it wouldn't show a move. */
export const canMoveChannels = provider('canMoveChannels', (ref) =>
  ['defaultOrder', 'manual'].includes(ref.watch(channelSortMode)),
)

/** Lifts a channel once the list for editing has loaded, which also has the hidden channels. */
export async function liftChannel(c: Container, channelId: number) {
  const channels = await untilData(c, categoryChannels, AbortSignal.timeout(longestWaitMs))
  const { isOn, lift } = c.read(editMode)
  const index = channels?.findIndex(({ id }) => id === channelId) ?? -1
  if (isOn && !lift && index >= 0) changeEditMode(c, { lift: { channelId, index, isKept: false } })
}

/**
 * Moves the lifted channel to the wanted place, or as near as it may go: favourites stay in front of all others. False
 * when the channel doesn't move.
 */
export function moveLiftedTo(c: Container, wanted: number): boolean {
  const { lift } = c.read(editMode)
  const list = valueOr(c.read(arrangedChannels), [])
  const channel = lift && list[lift.index]
  if (!lift || lift.isKept || channel?.id !== lift.channelId) return false
  const others = list.findIndex(({ isFavorite }) => !isFavorite)
  const border = others < 0 ? list.length : others
  const [first, last] = channel.isFavorite ? [0, border - 1] : [border, list.length - 1]
  const index = Math.max(first, Math.min(wanted, last))
  if (index === lift.index) return false
  changeEditMode(c, { lift: { ...lift, index } })
  return true
}

export function moveLiftedBy(c: Container, step: number): boolean {
  const { lift } = c.read(editMode)
  return lift !== null && moveLiftedTo(c, lift.index + step)
}

export const putLiftedBack = (c: Container) => changeEditMode(c, { lift: null })

/** Stores the lifted channel's new place. If that fails, the channel goes back, and a notice says so. */
export async function keepLifted(c: Container) {
  const { lift } = c.read(editMode)
  if (!lift || lift.isKept) return
  const kept = { ...lift, isKept: true }
  const from = indexOf(valueOr(c.read(categoryChannels), []), lift)
  const list = valueOr(c.read(arrangedChannels), [])
  changeEditMode(c, { lift: kept })
  try {
    if (from >= 0 && from !== lift.index) {
      const passed = list.slice(Math.min(from, lift.index), Math.max(from, lift.index) + 1)
      await c.read(appDatabase).channels.arrange(
        passed[0]!.playlistId,
        passed.map(({ id }) => id),
      )
      await untilListed(c, lift)
    }
  } catch (error) {
    tellFailure(c, error)
  }
  if (c.read(editMode).lift === kept) putLiftedBack(c)
}

export function finishEditing(c: Container) {
  keepLifted(c).catch(reportError)
  stopEditing(c)
}

const indexOf = (channels: readonly ListedChannel[], { channelId }: Lift) =>
  channels.findIndex(({ id }) => id === channelId)

/**
 * Waits until the list from the database has the channel at its new place. Without that, the channel would jump back
 * for a moment.
 */
function untilListed(c: Container, lift: Lift): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      stop()
      clearTimeout(timer)
      resolve()
    }
    const look = () => {
      if (indexOf(valueOr(c.read(categoryChannels), []), lift) === lift.index) end()
    }
    const stop = c.listen(categoryChannels, look)
    const timer = setTimeout(end, longestWaitMs)
    look()
  })
}
