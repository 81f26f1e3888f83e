import { allData, latestOf, loading, mapData, valueOr, withLast, type Async } from '../../../core/state/async.ts'
import { keyed, provider, type Container, type Ref } from '../../../core/state/container.ts'
import { adultLockSetting } from '../../../core/settings/app_settings.ts'
import { compileAdultCategoryPattern, isAdultCategory, type NamePattern } from '../../../database/category_filters.ts'
import type { RecordedChannel, RecordedSource } from '../../../database/channel_dao.ts'
import { recordingFromRow, type Recording } from '../../../database/records.ts'
import { fromDatabase } from '../../../platform/services.ts'
import { adultContentUnlocked } from './adult_content.ts'
import { playlistList } from './playlist_state.ts'

/** What records now, what will, and what was recorded, newest first; those of all playlists. */
export const allRecordings = provider('allRecordings', (ref) =>
  fromDatabase(
    ref,
    (db) => db.recordings.listAll,
    [],
    (rows) => rows.map(recordingFromRow),
  ),
)

const activeRecordings = keyed('activeRecordings', (ref, playlistId: number) =>
  fromDatabase(ref, (db) => db.recordings.activeForPlaylist, [playlistId]),
)

export const isPlaylistRecording = keyed('isPlaylistRecording', (ref, playlistId: number): boolean =>
  valueOr(latestOf(ref.watch(activeRecordings(playlistId))), []).some(({ status }) => status === 'running'),
)

/** What decides whether a recording may be seen. */
export type RecordingLockKey = Pick<
  Recording,
  'playlistId' | 'channelId' | 'sourceKind' | 'sourceKey' | 'categoryName' | 'categoryMetadataKnown'
>

const sourceOf = ({ playlistId, sourceKind, sourceKey }: RecordingLockKey): RecordedSource | null =>
  sourceKind && sourceKey ? [playlistId, sourceKind, sourceKey] : null

/** A text, so that a recording that grows changes nothing here. */
const recordedSources = provider('recordedSources', (ref) => {
  const recordings = valueOr(latestOf(ref.watch(allRecordings)), [])
  const sources = recordings.flatMap((recording) => {
    const source = sourceOf(recording)
    return source ? [JSON.stringify(source)] : []
  })
  return `[${[...new Set(sources)].join()}]`
})

/** By their sources; several where a source doesn't tell channels apart. */
const recordedChannels = provider('recordedChannels', (ref) =>
  fromDatabase(
    ref,
    (db) => db.channels.listRecorded,
    [JSON.parse(ref.watch(recordedSources)) as RecordedSource[]],
    (channels) => Map.groupBy(channels, ({ source }) => JSON.stringify(source)),
  ),
)

/** Why the user may not see a recording: its channel is hidden, or it comes from an adult category while these are locked. */
export const recordingMask = provider('recordingMask', (ref): Async<RecordingMask> => {
  const isLocked = ref.watch(adultLockSetting) && !ref.watch(adultContentUnlocked)
  return mapData(allData([ref.watch(recordedChannels), ref.watch(playlistList)]), ([channels, playlists]) => {
    const patterns = new Map(playlists.map(({ id, adultRegex }) => [id, compileAdultCategoryPattern(adultRegex)]))
    return (recording) => {
      const source = sourceOf(recording)
      const known = (source && channels.get(JSON.stringify(source))) ?? []
      const own = known.filter(({ id }) => id === recording.channelId)
      const now = own.length > 0 ? own : known
      if (isLocked && isAdultRecording(recording, patterns.get(recording.playlistId), source && now)) return 'locked'
      return now.length === 1 && now[0]!.isHidden ? 'hidden' : null
    }
  })
})
type RecordingMask = (recording: RecordingLockKey) => 'locked' | 'hidden' | null

/** For one that plays: what the user merely hid may go on. */
export const isRecordingLocked = keyed('isRecordingLocked', (ref, key: RecordingLockKey): boolean => {
  const mask = latestOf(ref.watch(recordingMask))
  return mask.status === 'data' && mask.value(key) === 'locked'
})

export const lockKeyOf = (recording: RecordingLockKey): RecordingLockKey => {
  const { playlistId, channelId, sourceKind, sourceKey, categoryName, categoryMetadataKnown } = recording
  return { playlistId, channelId, sourceKind, sourceKey, categoryName, categoryMetadataKnown }
}

/** What can't be told counts as adult. `now` are the channels that fit its source, if it has one. */
export function isAdultRecording(
  { categoryName, categoryMetadataKnown }: Pick<Recording, 'categoryName' | 'categoryMetadataKnown'>,
  pattern: NamePattern | undefined,
  now: readonly Pick<RecordedChannel, 'categoryName'>[] | null,
): boolean {
  if (!categoryMetadataKnown || !pattern || !now || now.length > 1) return true
  // The channel may have moved since. Of one that is gone, the category in which it was recorded tells enough.
  return [categoryName, now[0]?.categoryName].some((name) => name != null && isAdultCategory(pattern, name))
}

export interface VisibleRecordings {
  readonly recordings: readonly Recording[]
  /** Recordings that are shown without their names: what records or will must be seen to be stopped. */
  readonly maskedIds: ReadonlySet<number>
}

export const visibleRecordings = provider(
  'visibleRecordings',
  (ref: Ref<Async<VisibleRecordings>>): Async<VisibleRecordings> => {
    const known = mapData(allData([ref.watch(allRecordings), ref.watch(recordingMask)]), ([recordings, mask]) => {
      const masked = new Set(recordings.filter(mask))
      const maskedIds = new Set([...masked].map(({ id }) => id))
      const before = valueOr(latestOf(ref.current() ?? loading), null)?.maskedIds
      const isActive = ({ status }: Recording) => status === 'pending' || status === 'running'
      return {
        recordings: recordings.filter((recording) => isActive(recording) || !masked.has(recording)),
        // While one grows, only its own row is drawn anew.
        maskedIds: before?.symmetricDifference(maskedIds).size === 0 ? before : maskedIds,
      }
    })
    return known.status === 'data' ? known : withLast(known, ref.current())
  },
)

/** After a failure of whatever the list is made from. */
export function readRecordingsAgain(c: Container) {
  for (const source of [allRecordings, recordedChannels, playlistList]) c.invalidate(source)
}
