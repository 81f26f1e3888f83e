import { isNarrowPortrait, isTvLayout } from '../../../core/device/layout.ts'
import { valueOr } from '../../../core/state/async.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { localizations } from '../../../core/translations/app_localizations.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import { FocusSurfaceButton } from '../../../ui/controls/focus_surface_button.tsx'
import { FocusZoneRegion } from '../../../ui/focus/react.tsx'
import type { IconName } from '../../../ui/icons/glyphs.ts'
import { Icon } from '../../../ui/icons/icon.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { useLayout } from '../../../ui/theme/screen.ts'
import { expiryStripZone } from '../../playlists/shared/playlist_expiry_strip.tsx'
import { effectivePlaylist } from '../../library/application/playlist_state.ts'
import { confirmAndResetCustomisation } from '../../playlists/shared/reset_customisation.ts'
import { channelSortMode, hiddenLiveCategories } from '../../library/application/channel_lists.ts'
import { changeEditMode, showsHiddenCategories } from '../../library/application/edit_mode.ts'
import { chooseChannelOrder, orderTexts } from './channel_order.ts'
import styles from './edit_strip.module.css'
import { editStripZone, leaveEditing } from './leave_editing.ts'

interface Tool {
  key: string
  icon?: IconName
  label: string
  text?: string
  isOn?: boolean
  isMain?: boolean
  run: () => void
}

/** The strip above an edited list: tells how to move and mark channels, and has buttons for the whole list. */
export function EditStrip() {
  const c = useContainer()
  const navigator = useNavigator()
  const language = useLanguage()
  const text = texts(language)
  const order = useWatch(channelSortMode)
  const hiddenCount = useWatch(hiddenLiveCategories, (hidden) => valueOr(hidden, []).length)
  const showsHidden = useWatch(showsHiddenCategories)
  const isUpright = useLayout(isNarrowPortrait)
  const isTelevision = useLayout(isTvLayout)
  const reset = () => {
    const playlist = c.read(effectivePlaylist)
    if (playlist) confirmAndResetCustomisation({ c, navigator }, playlist).catch(reportError)
  }
  const tools: Tool[] = [
    {
      key: 'sort',
      icon: 'moveDown',
      label: orderTexts(language).sortChannels,
      text: orderTexts(language)[`${order}Short`],
      run: () => void chooseChannelOrder(c, navigator).catch(reportError),
    },
    { key: 'reset', icon: 'reset', label: text.resetCustomisation, text: text.reset, run: reset },
    {
      key: 'show-hidden',
      icon: showsHidden ? 'show' : 'hide',
      label: localizations(language).showHiddenLabel(hiddenCount),
      isOn: showsHidden,
      run: () => changeEditMode(c, { showsHiddenCategories: !showsHidden }),
    },
  ]
  // Leaves "Done" out on an upright phone, which has that button in its toolbar.
  if (!isUpright)
    tools.push({ key: 'done', label: text.doneEditing, text: text.done, isMain: true, run: () => leaveEditing(c) })
  return (
    <div className={styles.strip} data-upright={isUpright || undefined}>
      <p className={styles.hint}>{isTelevision ? text.remoteHint : text.touchHint}</p>
      <FocusZoneRegion
        zoneId={editStripZone}
        memoryKey={{ scope: 'liveTv', section: 'edit' }}
        itemKeys={tools.map(({ key }) => key)}
        axis="horizontal"
        neighbours={{ above: expiryStripZone, below: 'liveTv.channels' }}
        className={styles.tools}
      >
        {(zone) =>
          tools.map(({ key, icon, label, text: shown = label, isOn, isMain, run }) => (
            <FocusSurfaceButton
              key={key}
              node={zone.nodeFor(key)}
              label={label}
              selected={isOn}
              tone={isMain ? 'accent' : 'surface'}
              className={styles.tool}
              onSelect={run}
            >
              {icon && <Icon name={icon} size={16} />}
              {shown}
            </FocusSurfaceButton>
          ))
        }
      </FocusZoneRegion>
    </div>
  )
}

const texts = defineTexts({
  touchHint: {
    en: 'Editing — tap to lift, then drag to move',
    fr: 'Modification — appuie pour soulever, puis fais glisser pour déplacer',
    es: 'Edición: toca para levantar y luego arrastra para mover',
    ar: 'وضع التحرير — اضغط لرفع الصف، ثم اسحبه لتحريكه',
  },
  remoteHint: {
    en: 'Editing — OK lifts a row, then ↑↓ moves it. Menu opens more options.',
    fr: "Modification — OK soulève une ligne, puis ↑↓ la déplace. Le bouton Menu ouvre plus d'options.",
    es: 'Edición: OK levanta una fila y ↑↓ la mueve. El botón Menú abre más opciones.',
    ar: 'وضع التحرير — زر OK يرفع الصف، و↑↓ يحرّكه. زر القائمة يفتح خيارات إضافية.',
  },
})
