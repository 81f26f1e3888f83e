import { memo, useState, type CSSProperties } from 'react'
import { monogramOf } from '../images/monogram.ts'
import { NetworkImage } from '../images/network_image.tsx'
import { useArtClock } from './art_clock.ts'
import { useBoxSize } from './box_size.ts'
import styles from './live_logo_wall.module.css'
import { logoSize, placeLogoWall, swapOneIn, type ChannelLogo } from './logo_places.ts'

/** A wall of channel logos, as many as fit. Every second a few of them are replaced by others. */
export function LiveLogoWall({ channels }: { channels: readonly ChannelLogo[] }) {
  const [box, ref] = useBoxSize<HTMLDivElement>()
  const [order, setOrder] = useState(() => [...channels.keys()])
  if (order.length !== channels.length) setOrder([...channels.keys()])
  const { rows, cell, count } = placeLogoWall(box ?? { width: 0, height: 0 }, channels.length)
  useArtClock(1000, box !== null && count < channels.length, () => {
    const swaps = 3 + Math.floor(Math.random() * 2)
    setOrder((old) => Array.from({ length: swaps }).reduce<number[]>((next) => swapOneIn(next, count), old))
  })
  return (
    <div ref={ref} className={styles.frame} aria-hidden>
      {box && (
        <div className={styles.wall} style={{ '--cell': `${cell}px`, '--rows': rows } as CSSProperties}>
          {order.slice(0, count).map((index, place) => (
            <LogoWallCell key={place} channel={channels[index]!} size={cell} />
          ))}
        </div>
      )}
    </div>
  )
}

const LogoWallCell = memo(function LogoWallCell({
  channel: { logo, name },
  size,
}: {
  channel: ChannelLogo
  size: number
}) {
  const [aspect, setAspect] = useState(1)
  const { width, height } = logoSize(size, logo ? aspect : 1)
  return (
    <div
      className={styles.cell}
      style={{ inlineSize: width }}
      onLoadCapture={({ target }) => {
        const { naturalWidth, naturalHeight } = target as HTMLImageElement
        setAspect(naturalWidth / naturalHeight || 1)
      }}
    >
      <div className={styles.logo} style={{ blockSize: height }}>
        <NetworkImage address={logo} kind="logo" fit="contain" placeholder={<ChannelMonogram name={name} />} />
      </div>
    </div>
  )
})

/** Shown in place of a missing logo. */
function ChannelMonogram({ name }: { name: string }) {
  return <span className={styles.monogram}>{monogramOf(name)}</span>
}
