import { useEffect, useState, useSyncExternalStore } from 'react'
import { playRefusalHaptic } from '../../../core/device/haptics.ts'
import { formatClockDuration } from '../../../core/text/clock.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import { FocusSurfaceButton } from '../../../ui/controls/focus_surface_button.tsx'
import { keyHandler, type KeyRow } from '../../../ui/focus/keys.ts'
import { KeyRegion } from '../../../ui/focus/react.tsx'
import { Icon } from '../../../ui/icons/icon.tsx'
import { useLanguage } from '../../../ui/language.ts'
import type { Navigator } from '../../../ui/navigation/navigator.ts'
import { ChoiceSheetZone } from '../../../ui/popups/choice_sheet_zone.tsx'
import { showAppBottomSheet, useClosePopup } from '../../../ui/popups/popups.tsx'
import { PinEntry, pinLength, type PinEntryState, type PinQuestion } from '../application/pin_entry.ts'
import styles from './pin_sheet.module.css'

export interface PinSheetOptions extends PinQuestion {
  title: string
  subtitle?: string
  /** What the sheet says after a wrong PIN: by default "Incorrect PIN". */
  wrongText?: string
}

/** Asks for a PIN. Resolves with the one that was accepted, or with undefined when the user goes back. */
export const showPinSheet = (navigator: Navigator, options: PinSheetOptions): Promise<string | undefined> =>
  showAppBottomSheet<string>(navigator, () => <PinSheet {...options} />)

function PinSheet({ title, subtitle, wrongText, ...question }: PinSheetOptions) {
  const language = useLanguage()
  const text = texts(language)
  const close = useClosePopup<string>()
  const [entry] = useState(() => new PinEntry(question, close))
  useEffect(() => entry.start(), [entry])
  const state = useSyncExternalStore(entry.listen, () => entry.state)
  const { digits, isChecking, isWrong } = state
  useEffect(() => {
    if (isWrong) playRefusalHaptic()
  }, [isWrong])
  const [onKey] = useState(() => keyHandler(pinKeys, entry))
  const keys = language === 'ar' ? padKeys.map((row) => row.toReversed()) : padKeys
  const press = { cancel: () => close(), erase: () => entry.erase() }
  return (
    <div className={styles.sheet}>
      <div className={styles.texts}>
        <h2 className={styles.title}>{title}</h2>
        {subtitle && <p className={styles.subtitle}>{subtitle}</p>}
        <div className={styles.dots} role="img" aria-label={`${digits.length}/${pinLength}`}>
          {Array.from({ length: pinLength }, (_, i) => (
            <span key={i} data-filled={i < digits.length || undefined} />
          ))}
        </div>
        <p className={styles.status} role="status" data-wrong={(!isChecking && isWrong) || undefined}>
          {statusText(state, text, wrongText)}
        </p>
      </div>
      <KeyRegion onKey={onKey}>
        <div className={styles.pad} data-resting={isChecking || undefined}>
          <ChoiceSheetZone
            zoneId="sheet.pinPad"
            itemKeys={keys.flat().map((key) => `key.${key}`)}
            preferredKey="key.5"
            columns={3}
            className={styles.keys}
          >
            {(zone) =>
              keys.flat().map((key) => (
                <FocusSurfaceButton
                  key={key}
                  node={zone.nodeFor(`key.${key}`)}
                  label={key === 'cancel' || key === 'erase' ? text[key] : key}
                  radius={12}
                  className={styles.key}
                  onSelect={key === 'cancel' || key === 'erase' ? press[key] : () => entry.type(key)}
                >
                  {key === 'cancel' ? (
                    <Icon name="close" size={24} />
                  ) : key === 'erase' ? (
                    <Icon name="erase" size={24} />
                  ) : (
                    key
                  )}
                </FocusSurfaceButton>
              ))
            }
          </ChoiceSheetZone>
        </div>
      </KeyRegion>
    </div>
  )
}

/** The keys as on every phone, with 1 at the left in Arabic too. */
const padKeys = [
  ['1', '2', '3'],
  ['4', '5', '6'],
  ['7', '8', '9'],
  ['cancel', '0', 'erase'],
]

/** What the digits of a remote or a keyboard do. */
const pinKeys: KeyRow<PinEntry>[] = [
  { key: 'digit', run: (entry, { raw }) => entry.type(raw) },
  { key: 'other', run: (entry, { raw }) => (raw === 'Backspace' ? entry.erase() : false) },
]

function statusText({ isChecking, isWrong, lockedForMs }: PinEntryState, text: PinTexts, wrongText = text.wrong) {
  if (isChecking) return text.checking
  if (lockedForMs === 0) return isWrong && wrongText
  return text.wait + formatClockDuration(Math.ceil(lockedForMs / 1000) * 1000)
}

const texts = defineTexts({
  erase: {
    en: 'Delete last digit',
    fr: 'Supprimer le dernier chiffre',
    es: 'Borrar la última cifra',
    ar: 'حذف آخر رقم',
  },
  checking: { en: 'Checking PIN', fr: 'Vérification du code', es: 'Comprobando el PIN', ar: 'جارٍ التحقق من الرمز' },
  wrong: { en: 'Incorrect PIN', fr: 'Code incorrect', es: 'PIN incorrecto', ar: 'رمز غير صحيح' },
  wait: {
    en: 'Too many tries. Wait ',
    fr: 'Trop de tentatives. Attends ',
    es: 'Demasiados intentos. Espera ',
    ar: 'محاولات كثيرة. انتظر ',
  },
})
type PinTexts = ReturnType<typeof texts>
