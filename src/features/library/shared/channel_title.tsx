import { Fragment } from 'react'
import { normalisedTitle } from '../../../core/text/title.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import { classNames } from '../../../ui/controls/class_names.ts'
import styles from './channel_title.module.css'

/** A channel's name, after the number that the user has given the channel, and its quality. */
export function ChannelTitle({
  channel,
  className,
  twoLines = false,
}: {
  channel: Pick<ListedChannel, 'name' | 'customName' | 'customNumber'>
  className?: string
  /** Lets a long name go on in a second line. */
  twoLines?: boolean
}) {
  const { title, tags } = normalisedTitle(channel)
  const { customNumber } = channel
  return (
    <span className={styles.channel}>
      <span className={classNames(twoLines ? styles.twoLines : styles.title, className)} dir="auto">
        {customNumber === null ? title : `${channelNumberText(customNumber)} · ${title}`}
      </span>
      {tags.map((tag) => (
        <Fragment key={tag}>
          {' '}
          <span className={styles.tag}>{tag}</span>
        </Fragment>
      ))}
    </span>
  )
}

/** A channel's number with at least three digits: 007. */
export const channelNumberText = (number: number) => String(number).padStart(3, '0')
