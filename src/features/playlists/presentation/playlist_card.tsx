import { useRef, type ReactNode } from 'react'
import { isTvLayout } from '../../../core/device/layout.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import type { Playlist } from '../../../database/records.ts'
import { PressableSurface } from '../../../ui/controls/pressable_surface.tsx'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { isRightToLeft } from '../../../ui/focus/focus_zone.ts'
import { Icon } from '../../../ui/icons/icon.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { useDrag } from '../../../ui/popups/drag.ts'
import { useLayout } from '../../../ui/theme/screen.ts'
import styles from './playlist_card.module.css'
import { PlaylistChannelsLine, PlaylistEpgLine, ProviderAccountBadge } from './playlist_status_lines.tsx'

/** A playlist with its source, its age and its account's state. Pressing the card offers the playlist's actions. */
export function PlaylistCard({
  playlist,
  node,
  openActions,
  confirmSwipe,
  remove,
}: {
  playlist: Playlist
  node: FocusNode
  openActions: () => void
  confirmSwipe: () => Promise<boolean>
  /** Deletes the playlist. Resolves with false if it is still there. */
  remove: () => Promise<boolean>
}) {
  const text = texts(useLanguage())
  const { name, kind, remoteLocked } = playlist
  return (
    <SwipeAway isAllowed={!remoteLocked} confirm={confirmSwipe} remove={remove}>
      <PressableSurface
        node={node}
        label={remoteLocked ? name + text.locked : name}
        radius={16}
        className={styles.card}
        onSelect={openActions}
        onLongPress={openActions}
      >
        <div className={styles.icon}>
          <Icon name={kind === 'xtream' ? 'account' : 'link'} size={28} />
        </div>
        <div className={styles.texts}>
          <div className={styles.titleLine}>
            <span className={styles.name} dir="auto">
              {name}
            </span>
            <span className={styles.kind}>{kind === 'xtream' ? 'Xtream Codes' : text.m3uUrl}</span>
            {remoteLocked && <Icon name="lock" size={16} className={styles.lock} />}
          </div>
          <PlaylistChannelsLine playlist={playlist} />
          <PlaylistEpgLine playlist={playlist} />
          <ProviderAccountBadge playlist={playlist} />
        </div>
        <Icon name="more" size={24} className={styles.more} />
      </PressableSurface>
    </SwipeAway>
  )
}

/** Lets a finger push the card out towards the start. It comes back unless its playlist has been removed. */
function SwipeAway({
  isAllowed,
  confirm,
  remove,
  children,
}: {
  isAllowed: boolean
  confirm: () => Promise<boolean>
  remove: () => Promise<boolean>
  children: ReactNode
}) {
  const isTouch = !useLayout(isTvLayout)
  const element = useRef<HTMLDivElement>(null)
  const moveTo = (place: string) => {
    if (element.current) element.current.style.translate = place
  }
  const towardsStart = (way: number) => (isRightToLeft() ? Math.max(0, way) : Math.min(0, way))
  const askAndRemove = async () => {
    if (await confirm()) {
      moveTo(isRightToLeft() ? '100%' : '-100%')
      if (await remove()) return
    }
    moveTo('')
  }
  const drag = useDrag({
    axis: 'x',
    mayStart: () => isTouch && isAllowed,
    move(way) {
      element.current!.dataset.moving = ''
      moveTo(`${towardsStart(way)}px`)
    },
    end(way) {
      const width = element.current!.offsetWidth
      delete element.current!.dataset.moving
      if (Math.abs(towardsStart(way)) < 0.4 * width) moveTo('')
      else askAndRemove().catch(reportError)
    },
  })
  return (
    <div className={styles.swipe}>
      <div className={styles.behind} aria-hidden>
        <Icon name="delete" size={24} />
      </div>
      <div ref={element} className={styles.moved} {...drag}>
        {children}
      </div>
    </div>
  )
}

const texts = defineTexts({
  locked: { en: ', locked', fr: ', verrouillée', es: ', bloqueada', ar: '، مقفلة' },
})
