import { useEffect, useState } from 'react'
import { cachedImageAddress } from '../../core/network/images.ts'
import { CrossFade } from '../backdrop/cross_fade.tsx'
import { NetworkImage } from '../images/network_image.tsx'
import { useArtClock } from './art_clock.ts'
import styles from './hero_art_rotator.module.css'

/** Shows one picture at a time; every five seconds the next one fades in. */
export function HeroArtRotator({ pictures }: { pictures: readonly string[] }) {
  const [turns, setTurns] = useState(0)
  const next = pictures[(turns + 1) % pictures.length]
  useArtClock(5000, pictures.length > 1, () => setTurns((old) => old + 1))
  useEffect(() => {
    // Loads the next picture in advance, so that it is there when its turn comes.
    if (next) new Image().src = cachedImageAddress(next, 'art')
  }, [next])
  const picture = pictures[turns % pictures.length]
  if (!picture) return null
  return (
    <div className={styles.box} aria-hidden>
      <CrossFade id={picture} durationMs={700}>
        {/* Most faces are in the upper part. */}
        <NetworkImage address={picture} kind="art" position="50% 15%" placeholder={<div className={styles.tint} />} />
      </CrossFade>
    </div>
  )
}
