import { useWatch } from '../../../core/state/react.tsx'
import { ChannelLogoTile } from '../../../ui/images/channel_logo_tile.tsx'
import { useShellBottomInset } from '../../../ui/layout/shell_bottom.tsx'
import { RowList } from '../../../ui/lists/row_list.tsx'
import { selectedPlaylistChannels } from '../application/channel_lists.ts'
import styles from './channels_page.module.css'

/** Stands where the live TV browser is still to be built: all channels of the playlist in one plain list. */
export function ChannelsPage() {
  const bottomInset = useShellBottomInset()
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
      paddingEnd={24 + bottomInset}
      className={styles.list}
    >
      {(channel) => (
        <div className={styles.row}>
          <ChannelLogoTile name={channel.customName ?? channel.name} address={channel.logoUrl} size={44} />
          <span className={styles.mark}>{channel.isFavorite ? '★' : ''}</span>
          <span className={styles.name} dir="auto">
            {channel.customName ?? channel.name}
          </span>
        </div>
      )}
    </RowList>
  )
}
