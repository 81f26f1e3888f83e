import type { ReactNode } from 'react'
import { latestOf, type Async } from '../../../core/state/async.ts'
import type { Provider } from '../../../core/state/container.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import type { SectionId } from '../../../ui/backdrop/section_accents.ts'
import { FailedPanel } from '../../../ui/controls/failed_panel.tsx'
import { usePress } from '../../../ui/controls/pressable_surface.tsx'
import { SkeletonRowList } from '../../../ui/controls/skeletons.tsx'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { SecondaryPageFrame } from '../../../ui/layout/secondary_page_frame.tsx'
import { RowList } from '../../../ui/lists/row_list.tsx'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { openChannelOptions } from '../shared/channel_options.tsx'
import { useChannelRowHeight } from '../shared/live_channel_row.tsx'
import styles from './own_list_page.module.css'

/** A page with one list of channels, or why it is empty. */
export function OwnListPage({
  section,
  title,
  summary,
  channels,
  empty,
  labelOf,
  onSelect,
  above,
  children,
}: {
  section: SectionId
  title: string
  /** Gives the small line above the title, once there are channels. */
  summary: (channels: readonly ListedChannel[]) => string
  channels: Provider<Async<ListedChannel[]>>
  empty: ReactNode
  /** What a screen reader says of a row. */
  labelOf: (channel: ListedChannel) => string
  onSelect: (channel: ListedChannel) => void
  /** What stands above the rows, and the id of its focus zone. */
  above?: { zoneId: string; content: ReactNode }
  /** Draws a row. */
  children: (channel: ListedChannel) => ReactNode
}) {
  const c = useContainer()
  const navigator = useNavigator()
  const list = useWatch(channels, latestOf)
  const rowHeight = useChannelRowHeight('comfortable')
  return (
    <SecondaryPageFrame
      section={section}
      title={title}
      overline={list.status === 'data' && list.value.length > 0 ? summary(list.value) : undefined}
    >
      {list.status === 'loading' && <SkeletonRowList rowHeight={rowHeight} />}
      {list.status === 'error' && <FailedPanel error={list.error} readAgain={(c) => c.invalidate(channels)} />}
      {list.status === 'data' && list.value.length === 0 && empty}
      {list.status === 'data' && list.value.length > 0 && (
        <div className={styles.content}>
          {above?.content}
          <RowList
            zoneId={`${section}.channels`}
            memoryKey={{ scope: section, section: 'channels', ownerId: list.value[0]!.playlistId }}
            rows={list.value}
            rowKey={keyOf}
            rowHeight={rowHeight}
            paddingEnd={24}
            neighbours={{ above: above?.zoneId }}
            autofocus
            className={styles.list}
          >
            {(channel, _, node) => (
              <Row
                label={labelOf(channel)}
                node={node}
                onSelect={() => onSelect(channel)}
                onLongPress={() => {
                  openChannelOptions(c, navigator, channel).catch(reportError)
                }}
              >
                {children(channel)}
              </Row>
            )}
          </RowList>
        </div>
      )}
    </SecondaryPageFrame>
  )
}

const keyOf = ({ id }: ListedChannel) => `channel.${id}`

function Row({
  label,
  children,
  ...press
}: {
  label: string
  node: FocusNode
  onSelect: () => void
  onLongPress: () => void
  children: ReactNode
}) {
  return (
    <div className={styles.row} role="button" aria-label={label} {...usePress(press)}>
      {children}
    </div>
  )
}
