import type { ReactNode } from 'react'
import { isRightToLeft } from '../focus/focus_zone.ts'
import { useBoxSize } from './box_size.ts'
import { placeHeroArt, type HeroArtKind, type HeroArtLayout, type Rect, type Size } from './hero_art_layout.ts'
import styles from './hero_art_stage.module.css'

/** A section's text with its art around it, on a background that fills the card. */
export function HeroArtStage({
  layout,
  art,
  stage,
  text,
  band,
  children,
}: {
  layout: HeroArtLayout
  art: HeroArtKind
  stage: ReactNode
  text: ReactNode
  /** Fills the room below the text, in front of the art. */
  band?: ReactNode
  /** Draws one piece of the art. The first one stands in front. */
  children: (index: number, box: Size) => ReactNode
}) {
  const [box, boxRef] = useBoxSize<HTMLDivElement>()
  const [textSize, textRef] = useBoxSize<HTMLDivElement>()
  const places = box && textSize && placeHeroArt({ box, text: textSize, layout, art, mirrored: isRightToLeft() })
  const { left, top, right, bottom } = layout.stageBleed
  return (
    <div ref={boxRef} className={styles.box}>
      <div className={styles.stage} style={{ left: -left, top: -top, right: -right, bottom: -bottom }}>
        {stage}
      </div>
      {places && <div className={styles.scrim} style={position(places.text)} />}
      {places?.art.map((place, index) => (
        <div key={index} className={styles.art} style={{ ...position(place), zIndex: places.art.length - index }}>
          {children(index, place)}
        </div>
      ))}
      {places && band && (
        <div className={styles.art} style={position(places.band)}>
          {band}
        </div>
      )}
      <div
        ref={textRef}
        className={styles.text}
        style={{ maxInlineSize: `${layout.textWidthFraction * 100}%`, top: places?.text.top }}
      >
        {text}
      </div>
    </div>
  )
}

const position = ({ left, top, width, height }: Rect) => ({ left, top, width, height })
