import { isNarrowPortrait } from '../../../core/device/layout.ts'
import { FocusSurfaceButton } from '../../../ui/controls/focus_surface_button.tsx'
import type { IconName } from '../../../ui/icons/glyphs.ts'
import { DarkPalette } from '../../../ui/theme/dark_palette.tsx'
import { useLayout } from '../../../ui/theme/screen.ts'
import type { StatusActionId, StatusContent } from './status_content.ts'
import styles from './status_panel.module.css'

/**
 * Replaces the picture: tells why there is none, and offers what may help. The focus is on the first button, or on the
 * one that the user pressed last.
 */
export function PlayerStatusPanel({
  content: { title, message, detail, actions, footnote },
  lastAction,
  onAction,
}: {
  content: StatusContent
  lastAction: StatusActionId | null
  onAction: (id: StatusActionId) => void
}) {
  const isUpright = useLayout(isNarrowPortrait)
  const first = actions.find(({ id }) => id === lastAction) ?? actions[0]
  const panel = (
    <div className={styles.place} data-upright={isUpright || undefined}>
      <div className={styles.panel} role="alert">
        <h1 className={styles.title}>{title}</h1>
        <p className={styles.message}>{message}</p>
        {detail && (
          <p className={styles.detail} dir="ltr">
            {detail}
          </p>
        )}
        <div className={styles.actions}>
          {actions.map(({ id, label }) => (
            <FocusSurfaceButton
              key={id}
              icon={actionIcons[id]}
              isIconMirrored={id === 'back'}
              label={label}
              radius={6}
              autofocus={id === first?.id}
              className={styles.action}
              onSelect={() => onAction(id)}
            />
          ))}
        </div>
        {footnote && <p className={styles.footnote}>{footnote}</p>}
      </div>
    </div>
  )
  // On an upright phone the panel stands below the picture, in the colours of the page.
  return isUpright ? panel : <DarkPalette>{panel}</DarkPalette>
}

const actionIcons: Record<StatusActionId, IconName> = {
  retry: 'refresh',
  replay: 'reset',
  back: 'back',
  goToLive: 'live',
  otherChannels: 'channels',
  copyError: 'copy',
  diagnostics: 'diagnose',
  playbackSettings: 'settings',
  editCredentials: 'edit',
  contactProvider: 'support',
  stopCasting: 'stop',
}
