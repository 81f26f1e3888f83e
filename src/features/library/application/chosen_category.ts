import { AppLogger } from '../../../core/log/logger.ts'
import { settingsStore } from '../../../core/settings/setting.ts'
import { valueOr } from '../../../core/state/async.ts'
import { byKey, provider, state, type Container, type Ref } from '../../../core/state/container.ts'
import { effectivePlaylistId } from './playlist_state.ts'

const storedAs = (playlistId: number) => `liveTv.selectedCategory.${playlistId}`

/** A playlist's chosen category, which begins with the stored one. */
const chosenCategory = byKey((playlistId: number) =>
  state(`chosenLiveCategory(${playlistId})`, (ref: Ref<number | null>): number | null => {
    const stored = ref.read(settingsStore).get(storedAs(playlistId))
    return typeof stored === 'string' && /^\d+$/.test(stored) ? Number(stored) : null
  }),
)

/** The category chosen in live TV, which each playlist remembers, or null for all channels. */
export const selectedLiveCategoryId = provider('selectedLiveCategoryId', (ref): number | null => {
  const playlistId = valueOr(ref.watch(effectivePlaylistId), null)
  return playlistId === null ? null : ref.watch(chosenCategory(playlistId))
})

export function selectLiveCategory(c: Container, categoryId: number | null) {
  const playlistId = valueOr(c.read(effectivePlaylistId), null)
  if (playlistId === null || categoryId === c.read(selectedLiveCategoryId)) return
  c.set(chosenCategory(playlistId), categoryId)
  c.read(settingsStore)
    .set(storedAs(playlistId), categoryId === null ? 'all' : String(categoryId))
    .catch((error: unknown) => AppLogger.warn('selected category save failed', error))
}
