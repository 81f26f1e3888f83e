import { valueOr } from '../../../core/state/async.ts'
import { playConfirmHaptic } from '../../../core/device/haptics.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { localizations } from '../../../core/translations/app_localizations.ts'
import { counted } from '../../../core/translations/counted.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import { appDatabase } from '../../../platform/services.ts'
import { FocusSurfaceButton } from '../../../ui/controls/focus_surface_button.tsx'
import { focusRegistry } from '../../../ui/focus/focus_registry.ts'
import { FocusZoneRegion } from '../../../ui/focus/react.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { ConfirmDialog } from '../../../ui/popups/confirm_dialog.tsx'
import { showAppDialog } from '../../../ui/popups/popups.tsx'
import { useShellBottomInset } from '../../../ui/layout/shell_bottom.tsx'
import { categoryChannels, visibleLiveChannels } from '../../library/application/channel_lists.ts'
import { changeEditMode, editMode } from '../../library/application/edit_mode.ts'
import { hideChannels } from '../shared/hide_channels.ts'
import { markedBarZone } from './leave_editing.ts'
import styles from './marked_bar.module.css'

/** The height that lists leave free below their last row, so that the bar doesn't cover it. */
export const markedBarHeight = 72

/** The buttons for marked channels. They show while any channel is marked. */
export function MarkedBar() {
  const c = useContainer()
  const navigator = useNavigator()
  const language = useLanguage()
  const text = texts(language)
  const bottom = useShellBottomInset()
  const marked = useWatch(editMode, (mode) => mode.marked)
  const hasVisible = useWatch(visibleLiveChannels, (channels) =>
    valueOr(channels, []).some(({ id, isHidden }) => !isHidden && marked.has(id)),
  )
  if (marked.size === 0) return null
  // Moves the focus to the list first, since the bar disappears with the marks.
  const toList = () => focusRegistry.backToZone('liveTv.channels')
  const unmark = () => changeEditMode(c, { marked: new Set() })
  const markAll = () =>
    changeEditMode(c, { marked: new Set(valueOr(c.read(categoryChannels), []).map(({ id }) => id)) })
  const confirmHiding = (count: number) =>
    showAppDialog<boolean>(navigator, () => (
      <ConfirmDialog
        title={text.hideMany(count)}
        message={text.canBeShown}
        yes={localizations(language).hideSelectedLabel(count)}
      />
    ))
  const toggle = async () => {
    const ids = [...marked]
    if (hasVisible && ids.length > screenful && !(await confirmHiding(ids.length))) return
    await toList()
    await (hasVisible ? hideChannels(c, ids) : c.read(appDatabase).channels.setHidden(ids, false))
    playConfirmHaptic()
    unmark()
  }
  const buttons = {
    cancel: { label: text.cancel, run: () => void toList().then(unmark).catch(reportError) },
    all: { label: text.selectAll, run: markAll },
    hide: {
      label: hasVisible ? localizations(language).hideSelectedLabel(marked.size) : text.show,
      run: () => void toggle().catch(reportError),
    },
  }
  return (
    <FocusZoneRegion
      zoneId={markedBarZone}
      memoryKey={{ scope: 'liveTv', section: 'marked' }}
      itemKeys={Object.keys(buttons)}
      policy="selectedFirst"
      preferredKey="hide"
      axis="horizontal"
      neighbours={{ start: 'liveTv.channels', above: 'liveTv.channels' }}
      className={styles.bar}
      style={{ insetBlockEnd: bottom + 16 }}
    >
      {(zone) =>
        Object.entries(buttons).map(([key, { label, run }]) => (
          <FocusSurfaceButton
            key={key}
            node={zone.nodeFor(key)}
            label={label}
            tone={key === 'hide' ? 'accent' : 'clear'}
            className={styles.button}
            onSelect={run}
          />
        ))
      }
    </FocusZoneRegion>
  )
}

/**
 * The user is asked before more channels than this are hidden: they don't fit on the screen, so he can't see them all.
 */
const screenful = 10

const texts = defineTexts({
  hideMany: counted({
    en: 'Hide {n} channels?',
    fr: 'Masquer {n} chaînes ?',
    es: '¿Ocultar {n} canales?',
    ar: { few: 'إخفاء {n} قنوات؟', other: 'إخفاء {n} قناة؟' },
  }),
  canBeShown: {
    en: 'They leave every list until you show them again.',
    fr: 'Elles quittent toutes les listes jusqu’à ce que tu les affiches de nouveau.',
    es: 'Salen de todas las listas hasta que los vuelvas a mostrar.',
    ar: 'تختفي من كل القوائم إلى أن تعرضها من جديد.',
  },
  selectAll: { en: 'Select all', fr: 'Tout sélectionner', es: 'Seleccionar todo', ar: 'تحديد الكل' },
})
