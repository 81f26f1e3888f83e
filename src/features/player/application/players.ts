import { keyed, provider, type Ref } from '../../../core/state/container.ts'
import { ChannelPreviewController, type ChannelPreviewState } from './channel_preview.ts'
import { PlayerController } from './player_controller.ts'
import type { PlayerState } from './player_state.ts'

// Players live as long as the program, so that a covered page keeps its own. Whoever opens something there stops it.

/** The player of each pane; pane 0 is the main one. */
export const paneController = keyed(
  'paneController',
  (ref, _pane: number) => {
    const controller = new PlayerController(ref.container)
    // The page may be closed or reloaded without another word.
    const save = () => controller.saveProgress()
    globalThis.addEventListener?.('pagehide', save)
    ref.onDispose(() => {
      globalThis.removeEventListener?.('pagehide', save)
      controller.dispose().catch(() => {}) // never fails
    })
    return controller
  },
  { keepMs: Infinity },
)

export const paneState = keyed('paneState', (ref: Ref<PlayerState>, pane: number): PlayerState => {
  const controller = ref.watch(paneController(pane))
  ref.onDispose(controller.stateChanges.listen((state) => ref.set(state)))
  return controller.state
})

export const channelPreview = provider('channelPreview', (ref) => {
  const controller = new ChannelPreviewController(ref.container)
  ref.onDispose(() => {
    controller.dispose().catch(() => {}) // never fails
  })
  return controller
})

export const channelPreviewState = provider(
  'channelPreviewState',
  (ref: Ref<ChannelPreviewState>): ChannelPreviewState => {
    const controller = ref.watch(channelPreview)
    ref.onDispose(controller.stateChanges.listen((state) => ref.set(state)))
    return controller.state
  },
)
