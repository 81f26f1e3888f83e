/*
 * Draws up to eight channels on tilted plates and keeps their order as state. The order is a list
 * of indices into `channels`, of which the first eight are in view. A clock callback swaps one of
 * these with an index out of view, and the stage's render function then looks up the channel for
 * each plate. Plates keep their place, tilt and colour; only the logo on them changes, with a
 * cross-fade.
 */
import { useState, type CSSProperties, type ReactNode } from 'react'
import { CrossFade } from '../backdrop/cross_fade.tsx'
import { isRightToLeft } from '../focus/focus_zone.ts'
import { monogramOf } from '../images/monogram.ts'
import { NetworkImage } from '../images/network_image.tsx'
import { useArtClock } from './art_clock.ts'
import { FanStage } from './fan_stage.tsx'
import type { HeroArtLayout, Size } from './hero_art_layout.ts'
import { HeroArtStage } from './hero_art_stage.tsx'
import { swapOneIn, type ChannelLogo } from './logo_places.ts'
import styles from './logo_plate_stage.module.css'
import { TiltedPosterCard } from './tilted_poster_card.tsx'

const plateCount = 8
const accent = '#b646da'
/**
 * One hue for each plate, as an offset from 285, the hue of `accent`, wrapped to stay below 360:
 * -90 gives 195, and 115 gives 400, which becomes 40.
 */
const hues = [-90, 0, 115, -145, 95, -90, 20, 45].map((offset) => (285 + offset + 360) % 360)

/** Eight coloured plates with channel logos. Now and then one of the plates shows another channel. */
export function LogoPlateStage({
  channels,
  layout,
  text,
  band,
}: {
  channels: readonly ChannelLogo[]
  layout: HeroArtLayout
  text: ReactNode
  band?: ReactNode
}) {
  const [order, setOrder] = useState(() => [...channels.keys()])
  // Setting state while rendering makes React render again at once, before the children see an
  // order that doesn't fit the list. Only the length is compared: a new list of equal length keeps
  // the current order, whose indices are still valid.
  if (order.length !== channels.length) setOrder([...channels.keys()])
  // Up to eight channels are all in view, so there is nothing to swap. The updater form works on
  // the latest order, not on the one from the render that made the callback.
  useArtClock(1500, channels.length > plateCount, () => setOrder((old) => swapOneIn(old, plateCount)))
  // A plate beyond the end of the order looks up index -1, which gives undefined, and so stays
  // empty.
  return (
    <HeroArtStage
      layout={layout}
      art={{ kind: 'plates' }}
      stage={<FanStage accent={accent} wall />}
      text={text}
      band={band}
    >
      {(index, box) => <GeneratedPoster index={index} box={box} channel={channels[order[index] ?? -1]} />}
    </HeroArtStage>
  )
}

/**
 * Draws one plate, coloured by its index, with the channel's logo or its monogram as placeholder.
 * Without a channel the plate is marked empty. The fade's id joins name and logo, so a change of
 * either counts as another channel. A null `aspect` gives the card the shape of its box instead of
 * a poster's 2:3.
 */
function GeneratedPoster({ index, box, channel }: { index: number; box: Size; channel?: ChannelLogo }) {
  // Flips the turns about the upright axis and within the plane for right-to-left languages. The
  // tilt across is the same in both directions.
  const mirror = isRightToLeft() ? -1 : 1
  // Plates 4 to 7 repeat the upright angles of 0 to 3, but lean the other way: their upper edge
  // comes towards the viewer, while the front plates bring their lower edge nearer. Only those
  // behind are reflected.
  const isBehind = index >= 4
  return (
    <TiltedPosterCard
      box={box}
      tilt={{
        upright: -mirror * [0.25, 0.12, -0.12, -0.25][index % 4]!,
        across: isBehind ? -0.14 : 0.1,
        inPlane: mirror * (index % 2 === 1 ? 0.05 : -0.05),
      }}
      glow={`hsl(${hues[index]} 88% 67%)`}
      aspect={null}
      eyeDistance={400}
      radius={10}
      reflects={isBehind}
    >
      <div
        className={styles.plate}
        style={{ '--plate': `hsl(${hues[index]} 88% 67%)` } as CSSProperties}
        data-empty={!channel || undefined}
      >
        {channel && (
          <CrossFade id={`${channel.name}|${channel.logo}`} durationMs={320}>
            <div className={styles.logo}>
              <NetworkImage
                address={channel.logo}
                kind="logo"
                fit="contain"
                placeholder={<span className={styles.monogram}>{monogramOf(channel.name)}</span>}
              />
            </div>
          </CrossFade>
        )}
      </div>
    </TiltedPosterCard>
  )
}
