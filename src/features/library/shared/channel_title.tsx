import { Fragment } from 'react'
import { normalisedTitle } from '../../../core/text/title.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import { classNames } from '../../../ui/controls/class_names.ts'
import styles from './channel_title.module.css'

/** A channel's name, behind the number that the user gave it, and its quality. */
export function ChannelTitle({
  channel,
  className,
  twoLines = false,
}: {
  channel: Pick<ListedChannel, 'name' | 'customName' | 'customNumber'>
  className?: string
  /** A long name goes on in a second line. */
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

/** At least three digits: 007. */
export const channelNumberText = (number: number) => String(number).padStart(3, '0')
