import { useEffect, useState } from 'react'
import { isTvLayout } from '../../../core/device/layout.ts'
import { latestOf, valueOr } from '../../../core/state/async.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { defineTexts } from '../../../core/translations/languages.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import { FocusSurfaceButton } from '../../../ui/controls/focus_surface_button.tsx'
import { usePress } from '../../../ui/controls/pressable_surface.tsx'
import { SkeletonRowList } from '../../../ui/controls/skeletons.tsx'
import { focusRegistry } from '../../../ui/focus/focus_registry.ts'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import { directionOf, isRightToLeft } from '../../../ui/focus/focus_zone.ts'
import type { KeyPress } from '../../../ui/focus/keys.ts'
import { FocusScope, KeyRegion, useFocusRef } from '../../../ui/focus/react.tsx'
import { Icon } from '../../../ui/icons/icon.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { RowList } from '../../../ui/lists/row_list.tsx'
import { afterNextFrame } from '../../../ui/motion/frames.ts'
import { useBackHandler, useNavigator, usePage } from '../../../ui/navigation/page.ts'
import { DarkPalette } from '../../../ui/theme/dark_palette.tsx'
import { useLayout } from '../../../ui/theme/screen.ts'
import { shownTextScale } from '../../../ui/theme/theme.ts'
import { visibleLiveCategories } from '../../library/application/channel_lists.ts'
import { selectLiveCategory } from '../../library/application/chosen_category.ts'
import { categoryKey, categoryOfKey } from '../../live/shared/category_key.ts'
import { CategoryList, categoryTexts } from '../../live/shared/category_list.tsx'
import { CategorySteps } from '../../live/shared/category_steps.ts'
import { openChannelOptions } from '../../live/shared/channel_options.tsx'
import { LiveChannelRow, useChannelRowLabel } from '../../live/shared/live_channel_row.tsx'
import { LiveErrorPanel } from '../../live/shared/live_error_panel.tsx'
import { PanelZone } from '../../live/shared/panel_zone.tsx'
import { browsedCategoryId, browsedChannels } from '../application/browsed_channels.ts'
import styles from './channel_panel.module.css'
import { swipeOf, useFingers } from './fingers.ts'

const railZone = 'player.categories'
const listZone = 'player.channels'

const focusZone = (zoneId: string) => void focusRegistry.focusZone(zoneId).catch(reportError)

/**
 * Shows a list of channels beside the picture, and next to it the categories. The list holds the channels of the
 * category that last had the focus.
 */
export function ChannelPanel({
  isSecond = false,
  playingId,
  onPick,
  onClose,
}: {
  /** True if the picked channel is to play beside the present one, not in its place. */
  isSecond?: boolean
  playingId: number | null
  onPick: (channel: ListedChannel) => void
  onClose: () => void
}) {
  const c = useContainer()
  const { isCurrent } = usePage()
  const language = useLanguage()
  const hasHeader = !useLayout(isTvLayout)
  const stepBack = () => {
    if (focusRegistry.lookup(railZone)?.regionNode.hasFocus) focusZone(listZone)
    else onClose()
    return true
  }
  useBackHandler(stepBack)
  const fingers = useFingers({
    drag: (axis) =>
      axis === 'y'
        ? null
        : {
            end(way, speed) {
              const swipe = swipeOf(way, speed) * (isRightToLeft() ? -1 : 1)
              if (swipe > 0) focusZone(railZone)
              if (swipe < 0) stepBack()
            },
          },
  })
  const onKey = ({ key, phase }: KeyPress) => {
    const direction = directionOf(key)
    if (direction !== 'start' && direction !== 'end') return false
    if (phase === 'down' && direction === 'start') focusZone(railZone)
    if (phase === 'down' && direction === 'end') onClose()
    return true
  }
  const pick = (picked: ListedChannel) => {
    // Live TV switches to the category of this list, but only for a channel of the first pane.
    if (!isSecond) selectLiveCategory(c, c.read(browsedCategoryId))
    onClose()
    onPick(picked)
  }
  return (
    <DarkPalette>
      <div className={styles.place} data-second={isSecond || undefined} {...fingers}>
        <div className={styles.beside} onClick={onClose} />
        <FocusScope label="player-channels" active={isCurrent} className={styles.panel}>
          <KeyRegion onKey={onKey}>
            <div className={styles.rail}>
              <Categories />
            </div>
            <div className={styles.list}>
              {isSecond && <h2 className={styles.title}>{texts(language).second}</h2>}
              {hasHeader && <CategoriesHeader />}
              <div className={styles.channels}>
                <Channels playingId={playingId} onPick={pick} />
              </div>
            </div>
          </KeyRegion>
        </FocusScope>
      </div>
    </DarkPalette>
  )
}

function Categories() {
  const c = useContainer()
  const categories = valueOr(useWatch(visibleLiveCategories, latestOf), [])
  const browse = (id: number | null) => c.set(browsedCategoryId, id)
  const [steps] = useState(() => new CategorySteps((key) => browse(categoryOfKey(key))))
  useEffect(() => () => steps.finish(), [steps])
  return (
    <CategoryList
      zoneId={railZone}
      neighbours={{ end: listZone, passThrough: 'start' }}
      categories={categories}
      chosen={browsedCategoryId}
      rowHeight={useLayout(isTvLayout) ? 64 : 50}
      paddingEnd={16}
      onMoved={(key) => steps.moveTo(key)}
      onSelect={(id) => {
        browse(id)
        afterNextFrame(() => focusZone(listZone))
      }}
    />
  )
}

/** Shows the category's name, and opens the list of categories. For phones and tablets, which have no arrow keys. */
function CategoriesHeader() {
  const language = useLanguage()
  const text = texts(language)
  const browsed = useWatch(browsedCategoryId)
  const categories = valueOr(useWatch(visibleLiveCategories, latestOf), [])
  const name =
    browsed === null
      ? categoryTexts(language).allChannels
      : (categories.find(({ id }) => id === browsed)?.name ?? text.categories)
  return (
    <FocusSurfaceButton
      label={text.showCategories(name)}
      radius={12}
      className={styles.header}
      onSelect={() => focusZone(railZone)}
    >
      <Icon name="channels" size={20} />
      <span className={styles.name} dir="auto">
        {name}
      </span>
    </FocusSurfaceButton>
  )
}

function Channels({ playingId, onPick }: { playingId: number | null; onPick: (channel: ListedChannel) => void }) {
  const c = useContainer()
  const navigator = useNavigator()
  const text = texts(useLanguage())
  const channels = useWatch(browsedChannels, latestOf)
  const category = categoryKey(useWatch(browsedCategoryId))
  const rowHeight = useLayout((screen) => (isTvLayout(screen) ? 96 : 76)) * shownTextScale()
  /** The key of the row that last had the focus, for each category that was shown since the panel opened. */
  const [places] = useState(() => new Map<string, string>())
  const labelOf = useChannelRowLabel()
  const zone = { zoneId: listZone, neighbours: { start: railZone, passThrough: 'end' } } as const
  if (channels.status === 'loading') {
    return (
      <PanelZone {...zone} status="loading">
        {() => <SkeletonRowList rowHeight={rowHeight} />}
      </PanelZone>
    )
  }
  if (channels.status === 'error') {
    return (
      <PanelZone {...zone} status="error">
        {(node) => <LiveErrorPanel error={channels.error} node={node} />}
      </PanelZone>
    )
  }
  if (channels.value.length === 0)
    return <PanelZone {...zone}>{(node) => <Note node={node}>{text.none}</Note>}</PanelZone>
  return (
    <RowList
      {...zone}
      autofocus
      memoryKey={{ scope: 'player', section: 'channels', subKey: category }}
      policy="selectedFirst"
      preferredKey={() => places.get(category) ?? String(playingId)}
      onFocus={(key) => places.set(category, key)}
      rows={channels.value}
      rowKey={keyOf}
      rowHeight={rowHeight}
      paddingBlock={8}
      className={styles.rows}
    >
      {(channel, _, node) => (
        <ChannelRow
          channel={channel}
          node={node}
          isPlaying={channel.id === playingId}
          label={labelOf(channel, false)}
          onPick={() => onPick(channel)}
          onOptions={() => {
            openChannelOptions(c, navigator, channel, { play: () => onPick(channel) }).catch(reportError)
          }}
        />
      )}
    </RowList>
  )
}

const keyOf = ({ id }: ListedChannel) => String(id)

function ChannelRow({
  channel,
  node,
  isPlaying,
  label,
  onPick,
  onOptions,
}: {
  channel: ListedChannel
  node: FocusNode
  isPlaying: boolean
  label: string
  onPick: () => void
  onOptions: () => void
}) {
  const press = usePress({ node, onSelect: onPick, onLongPress: onOptions })
  return (
    <div className={styles.row} role="button" aria-label={label} aria-current={isPlaying || undefined} {...press}>
      <LiveChannelRow channel={channel} density="compact" isPlaying={isPlaying} />
    </div>
  )
}

/** A text in place of an empty list. It can have the focus, so that arrows still lead away. */
function Note({ node, children }: { node: FocusNode; children: string }) {
  const ref = useFocusRef<HTMLParagraphElement>(node)
  return (
    <p ref={ref} className={styles.none}>
      {children}
    </p>
  )
}

const texts = defineTexts({
  second: {
    en: 'Pick a second channel',
    fr: 'Choisis une seconde chaîne',
    es: 'Elige un segundo canal',
    ar: 'اختر قناة ثانية',
  },
  categories: { en: 'Categories', fr: 'Catégories', es: 'Categorías', ar: 'الفئات' },
  showCategories: {
    en: (name: string) => `Show categories, showing ${name}`,
    fr: (name) => `Afficher les catégories, affichage : ${name}`,
    es: (name) => `Mostrar categorías, mostrando: ${name}`,
    ar: (name) => `عرض الفئات، المعروض: ${name}`,
  },
  none: {
    en: 'Your channels live here',
    fr: "C'est ici que vivront tes chaînes",
    es: 'Aquí vivirán tus canales',
    ar: 'هنا مكان قنواتك',
  },
})
