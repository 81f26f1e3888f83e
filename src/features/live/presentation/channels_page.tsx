import { useWatch } from '../../../core/state/react.tsx'
import { RowList } from '../../../ui/lists/row_list.tsx'
import { selectedPlaylistChannels } from '../application/channel_lists.ts'
import styles from './channels_page.module.css'

/** All channels of the playlist in one plain list. */
export function ChannelsPage() {
  const channels = useWatch(selectedPlaylistChannels)
  if (channels.status === 'error') throw channels.error
  return (
    <RowList
      zoneId="liveTv.channels"
      memoryKey={{ scope: 'liveTv', section: 'channels' }}
      status={channels.status === 'data' ? 'ready' : 'loading'}
      rows={channels.status === 'data' ? channels.value : []}
      rowKey={({ id }) => `channel.${id}`}
      rowHeight={64}
      paddingBlock={24}
      className={styles.list}
    >
      {(channel) => (
        <div className={styles.row}>
          <span className={styles.mark}>{channel.isFavorite ? '★' : ''}</span>
          <span className={styles.name} dir="auto">
            {channel.customName ?? channel.name}
          </span>
        </div>
      )}
    </RowList>
  )
}
