import { useCallback, useLayoutEffect, useMemo, useState } from 'react'
import { isNarrowPortrait, isTvLayout } from '../../../core/device/layout.ts'
import { latestOf, valueOr, type Async } from '../../../core/state/async.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { cleanTitleCached } from '../../../core/text/title.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import { usePress } from '../../../ui/controls/pressable_surface.tsx'
import { SkeletonRowList } from '../../../ui/controls/skeletons.tsx'
import { focusRegistry } from '../../../ui/focus/focus_registry.ts'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import type { FocusNeighbours } from '../../../ui/focus/focus_zone.ts'
import type { KeyPress } from '../../../ui/focus/keys.ts'
import { KeyRegion } from '../../../ui/focus/react.tsx'
import { useShellBottomInset } from '../../../ui/layout/shell_bottom.tsx'
import { RowList } from '../../../ui/lists/row_list.tsx'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { useLayout } from '../../../ui/theme/screen.ts'
import { ChannelNumberCard } from '../../playback/shared/channel_number_card.tsx'
import { ChannelNumberEntry } from '../../playback/shared/channel_number_entry.ts'
import { activeLiveCategoryId, visibleLiveCategories } from '../../library/application/channel_lists.ts'
import { expiryStripZone } from '../../playlists/shared/playlist_expiry_strip.tsx'
import { arrangedChannels } from '../application/channel_moves.ts'
import { editMode, isEditing, startEditing } from '../../library/application/edit_mode.ts'
import { lastWatchedChannelId } from '../../library/application/last_watched.ts'
import { chooseChannel, focusedChannelId, openChannelPlayer } from '../../playback/application/live_preview.ts'
import { channelPreviewState } from '../../playback/application/players.ts'
import {
  channelRowDensity,
  LiveChannelRow,
  useChannelRowHeight,
  useChannelRowLabel,
  type ChannelRowDensity,
} from '../shared/live_channel_row.tsx'
import { openChannelOptions } from '../shared/channel_options.tsx'
import { categoryKey } from '../shared/category_key.ts'
import styles from './channels_pane.module.css'
import { EditedChannelRow } from './edited_channel_row.tsx'
import { editStripZone, markedBarZone } from './leave_editing.ts'
import { focusChannelFromNumber } from './live_focus.ts'
import { markedBarHeight } from './marked_bar.tsx'
import { PanelZone } from '../shared/panel_zone.tsx'
import { LiveErrorPanel } from '../shared/live_error_panel.tsx'
import { ChannelsEmptyState } from './status_panels.tsx'

/**
 * Keeps the last rows while new ones load, if they belong to the same playlist. Those of another playlist would look
 * like the new ones on an upright phone, which shows little else.
 */
const ofPlaylist = (playlistId: number) => (channels: Async<ListedChannel[]>) =>
  channels.status === 'loading' && channels.last?.value[0]?.playlistId === playlistId ? channels.last : channels

/** The channels of the chosen category, or why there are none. */
export function ChannelsPane({ playlistId }: { playlistId: number }) {
  const c = useContainer()
  const channels = useWatch(arrangedChannels, useLayout(isNarrowPortrait) ? ofPlaylist(playlistId) : latestOf)
  const isEdited = useWatch(isEditing)
  const category = useWatch(activeLiveCategoryId)
  const density = useLayout(channelRowDensity)
  const rowHeight = useChannelRowHeight(density)
  const bottomInset = useShellBottomInset()
  const [number] = useState(() => new ChannelNumberEntry((typed) => focusChannelFromNumber(c, typed)))
  const typeNumber = ({ key, phase, raw }: KeyPress) => {
    if (key !== 'digit' || phase !== 'down' || isEdited) return false
    number.type(raw)
    return true
  }
  const row = useRowContext(density, category === null, number)
  const drawRow = useCallback(
    (channel: ListedChannel, _: number, node: FocusNode) =>
      isEdited ? (
        <EditedChannelRow
          channel={channel}
          node={node}
          density={density}
          category={row.names?.get(channel.categoryId ?? 0)}
          rowHeight={rowHeight}
        />
      ) : (
        <ChannelRow channel={channel} node={node} row={row} />
      ),
    [row, isEdited, density, rowHeight],
  )
  const follow = (key: string) => c.set(focusedChannelId, Number(key))
  const liftedAt = useWatch(editMode, ({ lift }) => lift?.index)
  useLayoutEffect(() => {
    const list = focusRegistry.lookup('liveTv.channels')
    if (liftedAt !== undefined) Promise.resolve(list?.config.reveal?.(liftedAt)).catch(reportError)
  }, [liftedAt])
  const zone = {
    zoneId: 'liveTv.channels',
    memoryKey: { scope: 'liveTv', section: 'channels', ownerId: playlistId, subKey: categoryKey(category) },
    neighbours: isEdited ? editedNeighbours : neighbours,
  }
  if (channels.status === 'loading') {
    // Has a focus zone while the list loads, so that an arrow key can lead to it and wait for the channels.
    return (
      <PanelZone {...zone} status="loading">
        {() => <SkeletonRowList rowHeight={rowHeight} />}
      </PanelZone>
    )
  }
  if (channels.status === 'error') {
    return (
      <PanelZone {...zone} status="error">
        {(node) => <LiveErrorPanel error={channels.error} node={node} autofocus />}
      </PanelZone>
    )
  }
  if (channels.value.length === 0) {
    return <PanelZone {...zone}>{(node) => <ChannelsEmptyState playlistId={playlistId} node={node} />}</PanelZone>
  }
  return (
    <KeyRegion onKey={typeNumber} onLeave={number.clear}>
      <RowList
        {...zone}
        onFocus={follow}
        onReplaced={follow}
        rows={channels.value}
        rowKey={keyOf}
        rowHeight={rowHeight}
        paddingBlock={8}
        paddingEnd={8 + bottomInset + (isEdited ? markedBarHeight : 0)}
        className={styles.list}
      >
        {drawRow}
      </RowList>
      <ChannelNumberCard entry={number} />
    </KeyRegion>
  )
}

const keyOf = ({ id }: ListedChannel) => String(id)

const neighbours = { start: 'liveTv.categories', above: expiryStripZone, end: 'liveTv.preview' }
const editedNeighbours: FocusNeighbours = {
  start: 'liveTv.categories',
  above: editStripZone,
  resolve: (direction) =>
    direction === 'end' ? (focusRegistry.lookup(markedBarZone) ? markedBarZone : editStripZone) : undefined,
}

/** What a row needs besides its channel. It is the same for all rows. */
interface RowContext {
  readonly density: ChannelRowDensity
  /** The names of the categories, or null when the list shows only one. */
  readonly names: ReadonlyMap<number, string> | null
  readonly lastWatchedId: number | null
  /** The channel that plays in the preview. */
  readonly playingId: number | null
  readonly labelOf: ReturnType<typeof useChannelRowLabel>
  onSelect(channel: ListedChannel): void
  onTap(channel: ListedChannel): void
  onLongPress(channel: ListedChannel): void
}

function ChannelRow({ channel, node, row }: { channel: ListedChannel; node: FocusNode; row: RowContext }) {
  const press = usePress({
    node,
    onSelect: () => row.onSelect(channel),
    onTap: () => row.onTap(channel),
    onLongPress: () => row.onLongPress(channel),
  })
  return (
    <div
      className={styles.row}
      role="button"
      aria-label={row.labelOf(channel, channel.id === row.lastWatchedId)}
      {...press}
    >
      <LiveChannelRow
        channel={channel}
        density={row.density}
        category={row.names?.get(channel.categoryId ?? 0)}
        isPlaying={channel.id === row.playingId}
      />
    </div>
  )
}

/** Returns the same object until something changes for all rows, so that they don't render again. */
function useRowContext(density: ChannelRowDensity, showsCategory: boolean, number: ChannelNumberEntry): RowContext {
  const c = useContainer()
  const navigator = useNavigator()
  const labelOf = useChannelRowLabel()
  const previewsByTap = useLayout((screen) => isTvLayout(screen) || isNarrowPortrait(screen))
  const lastWatchedId = useWatch(lastWatchedChannelId, lastOf)
  const playingId = useWatch(channelPreviewState, ({ status, channelId }) => (status === 'playing' ? channelId : null))
  const categories = useWatch(visibleLiveCategories, latestOf)
  return useMemo(
    () => ({
      density,
      names: showsCategory
        ? new Map(valueOr(categories, []).map(({ id, name }) => [id, cleanTitleCached(name).title]))
        : null,
      lastWatchedId,
      playingId,
      labelOf,
      onSelect: (channel) => (number.isTyping ? number.commit() : chooseChannel(c, navigator, channel)),
      onLongPress: (channel) =>
        void openChannelOptions(c, navigator, channel, { edit: () => startEditing(c) }).catch(reportError),
      onTap: (channel) => (previewsByTap ? chooseChannel : openChannelPlayer)(c, navigator, channel),
    }),
    [c, navigator, density, showsCategory, categories, lastWatchedId, playingId, labelOf, number, previewsByTap],
  )
}

const lastOf = (id: Async<number | null>) => valueOr(latestOf(id), null)
