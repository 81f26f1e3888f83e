import { isNarrowPortrait } from '../../../core/device/layout.ts'
import { FocusSurfaceButton } from '../../../ui/controls/focus_surface_button.tsx'
import type { IconName } from '../../../ui/icons/glyphs.ts'
import { DarkPalette } from '../../../ui/theme/dark_palette.tsx'
import { useLayout } from '../../../ui/theme/screen.ts'
import type { StatusActionId, StatusContent } from './status_content.ts'
import styles from './status_panel.module.css'

/**
 * Stands in for the picture: why there is none, and what helps. OK does the first of that at once; whoever comes back from
 * an action is there again.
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
  // Upright it stands below the picture, on the page.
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
