import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { counted } from '../../../core/translations/counted.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import { FocusSurfaceButton } from '../../../ui/controls/focus_surface_button.tsx'
import { focusRegistry } from '../../../ui/focus/focus_registry.ts'
import { FocusZoneRegion } from '../../../ui/focus/react.tsx'
import { Icon } from '../../../ui/icons/icon.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { dismissExpiryNotice, playlistExpiryBanner } from '../application/expiry_notice.ts'
import styles from './playlist_expiry_strip.module.css'

/** The id of the strip's focus zone, for the zone below it. */
export const expiryStripZone = 'expiryStrip'

/** A notice across the top of a page while the provider's account has ended or soon will. Otherwise takes no room. */
export function PlaylistExpiryStrip({ below }: { /** The id of the focus zone below. */ below: string }) {
  const c = useContainer()
  const text = texts(useLanguage())
  const banner = useWatch(playlistExpiryBanner)
  if (!banner) return null
  const { playlistName, state, daysLeft } = banner
  return (
    <div className={styles.strip} data-state={state} role="status">
      <Icon name="warning" size={20} className={styles.icon} />
      <p className={styles.message}>
        <bdi>{playlistName}</bdi> {state === 'expired' ? text.expired : text.expires(daysLeft)}. {text.contact}
      </p>
      <FocusZoneRegion
        zoneId={expiryStripZone}
        memoryKey={{ scope: 'expiryStrip', section: 'dismiss' }}
        itemKeys={buttons}
        neighbours={{ below }}
      >
        {(zone) => (
          <FocusSurfaceButton
            node={zone.nodeFor('dismiss')}
            label={text.dismiss}
            tone="clear"
            onSelect={() => {
              dismissExpiryNotice(c, banner).catch(reportError)
              // The button disappears with the strip, so the focus moves on.
              focusRegistry.backToZone(below).catch(reportError)
            }}
            className={styles.dismiss}
          >
            <Icon name="close" size={18} />
          </FocusSurfaceButton>
        )}
      </FocusZoneRegion>
    </div>
  )
}

const buttons = ['dismiss'] as const

const texts = defineTexts({
  dismiss: { en: 'Dismiss', fr: 'Ignorer', es: 'Descartar', ar: 'تجاهل' },
  expired: { en: 'has expired', fr: 'a expiré', es: 'ha caducado', ar: 'انتهت صلاحيته' },
  expires: counted({
    en: { zero: 'expires today', one: 'expires in 1 day', other: 'expires in {n} days' },
    fr: { zero: "expire aujourd'hui", one: 'expire dans 1 jour', other: 'expire dans {n} jours' },
    es: { zero: 'caduca hoy', one: 'caduca en 1 día', other: 'caduca en {n} días' },
    ar: {
      zero: 'تنتهي صلاحيته اليوم',
      one: 'تنتهي صلاحيته خلال يوم واحد',
      two: 'تنتهي صلاحيته خلال يومين',
      few: 'تنتهي صلاحيته خلال {n} أيام',
      other: 'تنتهي صلاحيته خلال {n} يومًا',
    },
  }),
  contact: {
    en: 'Contact your reseller to renew.',
    fr: 'Contacte ton revendeur pour renouveler.',
    es: 'Contacta a tu revendedor para renovar.',
    ar: 'تواصل مع الموزّع للتجديد.',
  },
})
