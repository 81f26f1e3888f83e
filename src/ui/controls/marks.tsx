import type { CSSProperties } from 'react'
import { defineTexts } from '../../core/translations/languages.ts'
import type { IconName } from '../icons/glyphs.ts'
import { Icon } from '../icons/icon.tsx'
import { useLanguage } from '../language.ts'
import { classNames } from './class_names.ts'
import styles from './marks.module.css'

/** Three dots that light up in turn: something is loading, and nobody knows for how long. */
export function TypingDots({ size = 10 }: { size?: number }) {
  const { busy } = texts(useLanguage())
  return (
    <span
      className={styles.dots}
      style={{ '--size': `${size}px` } as CSSProperties}
      role="progressbar"
      aria-label={busy}
    >
      <span className={styles.dot} />
      <span className={styles.dot} />
      <span className={styles.dot} />
    </span>
  )
}

export function SpinningIcon({ name, size = 22 }: { name: IconName; size?: number }) {
  return <Icon name={name} size={size} className={styles.spinning} />
}

/** A red dot and the word "LIVE", beside what is on air now. */
export function LiveBadge({
  compact = false,
  overPicture = false,
  pulse = false,
}: {
  /** Shows only the dot. */
  compact?: boolean
  overPicture?: boolean
  pulse?: boolean
}) {
  const { live } = texts(useLanguage())
  return (
    <span className={styles.live} role="img" aria-label={live} data-over-picture={overPicture || undefined}>
      <span className={classNames(styles.liveDot, pulse && styles.pulsing)} />
      {!compact && <span className="typeLabel">{live}</span>}
    </span>
  )
}

const texts = defineTexts({
  busy: { en: 'Loading', fr: 'Chargement', es: 'Cargando', ar: 'جارٍ التحميل' },
  live: { en: 'LIVE', fr: 'EN DIRECT', es: 'EN VIVO', ar: 'مباشر' },
})
