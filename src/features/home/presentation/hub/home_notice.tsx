import type { Ref } from 'react'
import { isNarrowLandscape } from '../../../../core/device/layout.ts'
import { portalHost } from '../../../../core/network/portal_address.ts'
import { useContainer } from '../../../../core/state/react.tsx'
import { defineTexts } from '../../../../core/translations/languages.ts'
import { NoticeActionPill } from '../../../../ui/controls/focus_surface_button.tsx'
import { focusRegistry } from '../../../../ui/focus/focus_registry.ts'
import type { FocusNeighbours } from '../../../../ui/focus/focus_zone.ts'
import { FocusZoneRegion } from '../../../../ui/focus/react.tsx'
import { Icon } from '../../../../ui/icons/icon.tsx'
import { useLanguage } from '../../../../ui/language.ts'
import { useLayout } from '../../../../ui/theme/screen.ts'
import { markPlaylistsForWeb } from '../../../portal/application/playlists_on_web.ts'
import { focusedHomeItem } from './home_items.ts'
import styles from './home_notice.module.css'

const noticeZone = 'home.notice'

/** Makes the arrow keys lead from the zones above and below to the notice, while there is one. */
export const overNotice =
  (side: 'above' | 'below'): FocusNeighbours['resolve'] =>
  (direction) =>
    direction === side && focusRegistry.lookup(noticeZone) ? noticeZone : undefined

/** A notice, shown once, that the playlists go to the web portal too. They go there after the user presses "OK". */
export function HomeNotice({ ref }: { ref: Ref<HTMLDivElement> }) {
  const c = useContainer()
  const text = texts(useLanguage())
  const isLow = useLayout(isNarrowLandscape)
  const host = portalHost()!
  const accept = () => {
    markPlaylistsForWeb(c).catch(reportError)
    // The button disappears with the notice, so the focus moves on.
    focusRegistry.focusZone('home.tiles', 'movies').catch(reportError)
  }
  return (
    <div ref={ref} className={styles.place}>
      <section className={styles.card} role="status">
        <Icon name="link" size={24} className={styles.icon} />
        <div className={styles.texts}>
          <h2 className={styles.title}>{text.title(host)}</h2>
          {!isLow && <p className={styles.body}>{text.body(host)}</p>}
        </div>
        <FocusZoneRegion
          zoneId={noticeZone}
          memoryKey={{ scope: 'home', section: 'notice' }}
          itemKeys={buttons}
          neighbours={{ above: 'home.topbar', below: 'home.tiles' }}
          onFocus={() => c.set(focusedHomeItem, null)}
        >
          {(zone) => <NoticeActionPill node={zone.nodeFor('primary')} label={text.ok} primary onSelect={accept} />}
        </FocusZoneRegion>
      </section>
    </div>
  )
}

const buttons = ['primary'] as const

// In Arabic sentences, \u2066 and \u2069 keep the host left to right.
const texts = defineTexts({
  ok: { en: 'OK', fr: 'OK', es: 'OK', ar: 'حسنًا' },
  title: {
    en: (host: string) => `Your playlists are now on ${host} too`,
    fr: (host) => `Tes playlists sont maintenant aussi sur ${host}`,
    es: (host) => `Tus listas ahora también están en ${host}`,
    ar: (host) => `قوائم تشغيلك موجودة الآن على \u2066${host}\u2069 أيضًا`,
  },
  body: {
    en: (host: string) =>
      `Playlists on this device, with their addresses and logins, are saved on ${host}, so you can add and edit them from your phone or computer.`,
    fr: (host) =>
      `Les playlists de cet appareil, avec leurs adresses et identifiants, sont enregistrées sur ${host} pour que tu puisses en ajouter et les modifier depuis ton téléphone ou ton ordinateur.`,
    es: (host) =>
      `Las listas de este dispositivo, con sus direcciones y credenciales, se guardan en ${host} para que puedas añadirlas y editarlas desde tu móvil u ordenador.`,
    ar: (host) =>
      `تُحفظ قوائم التشغيل الموجودة على هذا الجهاز، مع عناوينها وبيانات دخولها، على \u2066${host}\u2069 لتتمكن من إضافتها وتعديلها من هاتفك أو حاسوبك.`,
  },
})
