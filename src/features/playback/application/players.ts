import { beforeProgramEnds } from '../../../core/program_end.ts'
import { keyed, provider, type Container, type Ref } from '../../../core/state/container.ts'
import { inPipMode } from '../../../platform/services.ts'
import { noStats, type PlaybackStats } from '../player_engine.ts'
import { ChannelPreviewController, type ChannelPreviewState } from './channel_preview.ts'
import { PlayerController } from './player_controller.ts'
import type { PlayerState } from './player_state.ts'

// Players live as long as the program, so that a page which another one covers keeps its player. The code that opens a
// source in a player has to stop it, too.

/** The player of each pane; pane 0 is the main one. */
export const paneController = keyed(
  'paneController',
  (ref, _pane: number) => {
    const controller = new PlayerController(ref.container)
    const stop = beforeProgramEnds(() => controller.saveProgress())
    ref.onDispose(() => {
      stop()
      controller.dispose().catch(() => {}) // never fails
    })
    followSight(ref, controller)
    return controller
  },
  { keepMs: Infinity },
)

export const panePlayers = (c: Container) => [0, 1].map((id) => c.read(paneController(id)))

export const paneState = keyed('paneState', (ref: Ref<PlayerState>, pane: number): PlayerState => {
  const controller = ref.watch(paneController(pane))
  ref.onDispose(controller.stateChanges.listen((state) => ref.set(state)))
  return controller.state
})

/** The position and length of a pane's content. They are kept while it is opened again. */
export const paneTimes = keyed('paneTimes', (ref: Ref<PaneTimes>, pane: number): PaneTimes => {
  const state = ref.watch(paneState(pane))
  const contentId = 'contentId' in state ? state.contentId : 0
  if ('positionMs' in state) return { contentId, positionMs: state.positionMs, durationMs: state.durationMs ?? 0 }
  const before = ref.current()
  return before?.contentId === contentId ? before : { contentId, positionMs: 0, durationMs: 0 }
})
interface PaneTimes {
  readonly contentId: number
  readonly positionMs: number
  /** 0 while the length isn't known. */
  readonly durationMs: number
}

/** A pane's tracks, and the ids of those that play. */
export const paneTracks = keyed('paneTracks', (ref: Ref<PaneTracks>, pane: number): PaneTracks => {
  const { tracks, trackChanges } = ref.watch(paneController(pane))
  const now = () => ({ list: tracks.list, selection: tracks.selection })
  ref.onDispose(trackChanges.listen(() => ref.set(now())))
  return now()
})
type PaneTracks = Pick<PlayerController['tracks'], 'list' | 'selection'>

/** A pane's statistics. They are new every second while somebody watches them. */
export const paneStats = keyed(
  'paneStats',
  (ref: Ref<PlaybackStats>, pane: number): PlaybackStats => {
    ref.onDispose(ref.watch(paneController(pane)).stats.listen((stats) => ref.set(stats)))
    return noStats
  },
  { keepMs: 0 },
)

export const channelPreview = provider('channelPreview', (ref) => {
  const controller = new ChannelPreviewController(ref.container)
  ref.onDispose(() => {
    controller.dispose().catch(() => {}) // never fails
  })
  followSight(ref, controller)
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

/** Whether the user sees the program, or at least its picture. */
const isInSight = provider('isInSight', (ref: Ref<boolean>): boolean => {
  if (ref.watch(inPipMode) || !globalThis.document) return true
  const isVisible = () => document.visibilityState === 'visible'
  const follow = () => ref.set(isVisible())
  document.addEventListener('visibilitychange', follow)
  ref.onDispose(() => document.removeEventListener('visibilitychange', follow))
  return isVisible()
})

/** Pauses the player or preview while the program is out of sight. */
function followSight(
  { container, onDispose }: Ref<never>,
  controller: { onAppPaused(): Promise<void>; onAppResumed(): Promise<void> },
) {
  const follow = () => {
    const change = container.read(isInSight) ? controller.onAppResumed() : controller.onAppPaused()
    change.catch(() => {}) // never fails
  }
  onDispose(container.listen(isInSight, follow))
  if (!container.read(isInSight)) follow()
}
