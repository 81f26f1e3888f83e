import type { MovieInProgress } from '../../../database/watch_progress_dao.ts'
import { PosterPlaceholder } from '../../../ui/controls/poster_tile.tsx'
import { PressableSurface } from '../../../ui/controls/pressable_surface.tsx'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { NetworkImage } from '../../../ui/images/network_image.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import styles from './continue_card.module.css'
import { backdropOf } from './featured_item.ts'

/** The card of a begun film, with how much of it is left. */
export function ContinueCard({
  entry,
  title,
  node,
  onSelect,
  onLongPress,
}: {
  entry: MovieInProgress
  /** The film's title without the provider's tags. */
  title: string
  node: FocusNode
  onSelect: () => void
  onLongPress: () => void
}) {
  const text = texts(useLanguage())
  const { positionMs, durationMs } = entry
  const minutes = Math.floor((durationMs - positionMs) / 60_000)
  const left = minutes < 1 ? text.almostDone : text.left(Math.floor(minutes / 60), minutes % 60)
  const watched = (positionMs / durationMs) * 100
  return (
    <PressableSurface
      node={node}
      label={`${title}, ${text.watched(Math.round(watched))}, ${left}`}
      onSelect={onSelect}
      onLongPress={onLongPress}
      tvFocusScale={1.1}
      highlight="picture"
      radius={6}
      className={styles.card}
    >
      {/* A poster is cut to a strip above its middle, since titles mostly stand at the top or bottom. */}
      <NetworkImage
        address={backdropOf(entry)}
        kind="art"
        position="50% 40%"
        placeholder={<PosterPlaceholder title={title} />}
      />
      <div className={styles.texts}>
        <div className={styles.title} dir="auto">
          {title}
        </div>
        <div className={styles.left}>{left}</div>
        <div className={styles.bar}>
          <span style={{ inlineSize: `${Math.max(watched, 3)}%` }} />
        </div>
      </div>
    </PressableSurface>
  )
}

const texts = defineTexts({
  almostDone: { en: 'Almost done', fr: 'Presque fini', es: 'Casi terminada', ar: 'أوشك على الانتهاء' },
  left: {
    en: (hours: number, minutes: number) => (hours > 0 ? `${hours}h ${minutes}m left` : `${minutes} min left`),
    fr: (hours, minutes) => (hours > 0 ? `encore ${hours} h ${minutes} min` : `encore ${minutes} min`),
    es: (hours, minutes) =>
      hours > 0 ? `quedan ${hours} h ${minutes} min` : `${minutes === 1 ? 'queda' : 'quedan'} ${minutes} min`,
    ar: (hours, minutes) => (hours > 0 ? `بقي ${hours} س ${minutes} د` : `بقي ${minutes} د`),
  },
  watched: {
    en: (percent: number) => `${percent} percent watched`,
    fr: (percent) => `${percent} pour cent vus`,
    es: (percent) => `${percent} por ciento visto`,
    ar: (percent) => `شوهد ${percent} بالمئة`,
  },
})
