/*
 * Renders the panel that takes a user from this device to the playlists on the web, with a QR
 * code, values to copy and a button that opens the same link. The panel watches the device's id
 * and the portal key, and builds one link from them that feeds both the code and the button. It
 * stands directly in a page, or in a bottom sheet behind a button. Each copy row gets its copy
 * function from the panel, so the id and the key can take different ways to the clipboard.
 */
import { encode } from 'uqr'
import { copySensitiveText } from '../../../core/device/clipboard.ts'
import { isNarrowPortrait } from '../../../core/device/layout.ts'
import { userMessageForError } from '../../../core/errors/user_messages.ts'
import { portalWebAddress } from '../../../core/network/portal_address.ts'
import { portalKeySetting } from '../../../core/settings/app_settings.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { defineTexts } from '../../../core/translations/languages.ts'
import { useConfirmation } from '../../../ui/controls/confirmation.ts'
import { FocusSurfaceButton } from '../../../ui/controls/focus_surface_button.tsx'
import { Icon } from '../../../ui/icons/icon.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { messageContext } from '../../../ui/message_context.ts'
import { tellCopied } from '../../../ui/popups/failure_notice.ts'
import { showAppBottomSheet } from '../../../ui/popups/popups.tsx'
import { useLayout } from '../../../ui/theme/screen.ts'
import { openInBrowser } from '../../open_in_browser.ts'
import { deviceIdState, portalLinkUrl } from '../application/portal_link.ts'
import styles from './pairing_panel.module.css'
import { UpdateCheckButton } from './update_check.tsx'

/** Shows how to reach the playlists on the web. Without a web address only the device's id is shown. */
export function PairingPanel() {
  const text = texts(useLanguage())
  const context = useWatch(messageContext)
  const deviceId = useWatch(deviceIdState)
  const key = useWatch(portalKeySetting)
  const site = portalWebAddress()
  // The hooks stand above these early returns because React needs the same hooks in the same order
  // at each render.
  if (deviceId.status === 'loading') return <div className={styles.panel} />
  if (deviceId.status === 'error') return <p className={styles.panel}>{userMessageForError(deviceId.error, context)}</p>
  // Without a web address `link` is falsy as well, which hides the QR code, the key row and the
  // open button together. The key may still be null here: the link is built all the same, and only
  // the key row is left out.
  const link = site && portalLinkUrl(site, deviceId.value, key)
  return (
    <div className={styles.panel}>
      {link && (
        <>
          <div className={styles.overline}>
            <Icon name="link" size={16} />
            {text.pair}
          </div>
          <h2 className={styles.title}>{text.manage}</h2>
          <p className={styles.hint}>{text.hint}</p>
          <QrCode content={link} label={text.qrCode} />
          <p className={styles.caption}>{text.scan}</p>
        </>
      )}
      <div className={styles.values}>
        <CopyRow
          label={text.deviceId}
          value={deviceId.value}
          copied={text.deviceIdCopied}
          copy={(value) => navigator.clipboard.writeText(value)}
        />
        {link && key && <CopyRow label={text.key} value={key} copied={text.copied} copy={copySensitiveText} />}
      </div>
      {link && <OpenOnWebButton link={link} />}
      {site && (
        <bdi className={styles.site} dir="ltr">
          {site}
        </bdi>
      )}
      <UpdateCheckButton />
    </div>
  )
}

/** A button that opens the `PairingPanel` in a sheet, for pages where the panel has no room. */
export function ManageOnWebButton() {
  // This is the app's own navigator, which hides the browser's global `navigator` inside this
  // function. `PairingPanel` uses the global one for the clipboard.
  const navigator = useNavigator()
  const isUpright = useLayout(isNarrowPortrait)
  const text = texts(useLanguage())
  const open = () => {
    showAppBottomSheet(navigator, () => (
      <div className={styles.sheet}>
        <PairingPanel />
      </div>
    )).catch(reportError)
  }
  // The label is passed in both layouts. With the icon alone on show it still names the button,
  // and the phone test finds it by that name.
  return (
    <FocusSurfaceButton icon="link" label={text.manage} onSelect={open}>
      {/* On an upright phone the page's title needs the room, so the button has no label. */}
      {isUpright ? <Icon name="link" size={20} /> : undefined}
    </FocusSurfaceButton>
  )
}

/** A QR code with the white border that cameras need. */
function QrCode({ content, label }: { content: string; label: string }) {
  // The four light modules on each side are already part of `data` and `size`, so the view box
  // needs no margin of its own: a code of 29 modules gives a size of 37. Level M lets a reader
  // restore about 15% of damaged data.
  const { data, size } = encode(content, { ecc: 'M', border: 4 })
  // Each dark module becomes a closed square of one unit: column 5 in row 4 gives "M5 4h1v1h-1z".
  // Light modules give empty strings, which vanish when joined, so the whole code is a single
  // path.
  const modules = data.flatMap((row, y) => row.map((isDark, x) => (isDark ? `M${x} ${y}h1v1h-1z` : '')))
  return (
    <svg
      className={styles.qrCode}
      viewBox={`0 0 ${size} ${size}`}
      shapeRendering="crispEdges"
      role="img"
      aria-label={label}
    >
      <path d={modules.join('')} />
    </svg>
  )
}

/**
 * A button with a label and a value, which copies the value when selected. The value is kept left
 * to right, so an id or a key isn't reordered in Arabic.
 */
function CopyRow({
  label,
  value,
  copied,
  copy,
}: {
  label: string
  value: string
  /**
   * The translated message for the user after copying, not a flag.
   */
  copied: string
  copy: (value: string) => Promise<void>
}) {
  const c = useContainer()
  const [isCopied, confirm] = useConfirmation()
  const copyValue = async () => {
    // The check mark is confirmed only if `tellCopied` reports success, so a failed copy leaves
    // the copy icon in place.
    if (await tellCopied(c, copy(value), copied, { durationMs: 2000 })) confirm()
  }
  return (
    <FocusSurfaceButton
      label={label}
      radius={12}
      className={styles.copyRow}
      onSelect={() => {
        // Nothing awaits this handler's work, so an error that gets past `tellCopied` has to be
        // caught here, or it would be an unhandled rejection.
        copyValue().catch(reportError)
      }}
    >
      <span className={styles.value}>
        <span className={styles.label}>{label}</span>
        <span dir="ltr">{value}</span>
      </span>
      <Icon name={isCopied ? 'check' : 'copy'} size={20} />
    </FocusSurfaceButton>
  )
}

/**
 * Opens the very link that the QR code holds, including the key when there is one.
 */
function OpenOnWebButton({ link }: { link: string }) {
  const c = useContainer()
  const text = texts(useLanguage())
  return (
    <FocusSurfaceButton icon="link" label={text.open} className={styles.open} onSelect={() => openInBrowser(c, link)} />
  )
}

/**
 * The screen tests find controls by some of these words, in English and in Arabic, so a new
 * wording here needs the same change there.
 */
const texts = defineTexts({
  pair: {
    en: 'Pair this device',
    fr: 'Associer cet appareil',
    es: 'Vincular este dispositivo',
    ar: 'اقتران هذا الجهاز',
  },
  manage: { en: 'Manage on the web', fr: 'Gérer sur le web', es: 'Gestionar desde la web', ar: 'الإدارة عبر الويب' },
  hint: {
    en: 'Scan the code, or open the link to add and edit your playlists from another device.',
    fr: 'Scanne le code ou ouvre le lien pour ajouter et modifier tes playlists depuis un autre appareil.',
    es: 'Escanea el código o abre el enlace para añadir y editar tus listas desde otro dispositivo.',
    ar: 'امسح الرمز أو افتح الرابط لإضافة قوائم التشغيل وتعديلها من جهاز آخر.',
  },
  qrCode: {
    en: 'QR code to sign in on the web',
    fr: 'Code QR pour se connecter sur le web',
    es: 'Código QR para iniciar sesión en la web',
    ar: 'رمز QR لتسجيل الدخول عبر الويب',
  },
  scan: {
    en: 'Scan to sign in on your phone',
    fr: 'Scanne pour te connecter sur ton téléphone',
    es: 'Escanea para iniciar sesión en tu móvil',
    ar: 'امسح لتسجيل الدخول من هاتفك',
  },
  deviceId: { en: 'Device ID', fr: "ID de l'appareil", es: 'ID del dispositivo', ar: 'معرّف الجهاز' },
  deviceIdCopied: {
    en: 'Device ID copied to clipboard',
    fr: "ID de l'appareil copié dans le presse-papiers",
    es: 'ID del dispositivo copiado al portapapeles',
    ar: 'تم نسخ معرّف الجهاز إلى الحافظة',
  },
  key: { en: 'Key', fr: 'Clé', es: 'Clave', ar: 'المفتاح' },
  open: { en: 'Open on the web', fr: 'Ouvrir sur le web', es: 'Abrir en la web', ar: 'الفتح عبر الويب' },
})
