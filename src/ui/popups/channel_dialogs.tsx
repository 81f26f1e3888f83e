import { defineTexts } from '../../core/translations/languages.ts'
import { useLanguage } from '../language.ts'
import { useClosePopup } from './popups.tsx'
import { SingleFieldDialog } from './single_field_dialog.tsx'

const texts = defineTexts({
  renameTitle: {
    en: 'Rename channel',
    fr: 'Renommer la chaîne',
    es: 'Cambiar nombre del canal',
    ar: 'إعادة تسمية القناة',
  },
  customName: { en: 'Custom name', fr: 'Nom personnalisé', es: 'Nombre personalizado', ar: 'الاسم المخصص' },
  numberTitle: {
    en: 'Set custom number',
    fr: 'Définir un numéro personnalisé',
    es: 'Definir número personalizado',
    ar: 'تعيين رقم مخصص',
  },
  channelNumber: {
    en: 'Channel number (leave blank to clear)',
    fr: 'Numéro de chaîne (laisser vide pour effacer)',
    es: 'Número de canal (déjalo vacío para borrarlo)',
    ar: 'رقم القناة (اتركه فارغاً للمسح)',
  },
})

/**
 * The answer of a dialog when the user saves. Null as the value means that the channel goes back to what its provider
 * says.
 */
export interface SavedValue<Value> {
  value: Value | null
}

/** Asks for the user's own name of a channel. Open this with `showAppDialog<SavedValue<string>>`. */
export function RenameChannelDialog({ customName }: { customName: string | null }) {
  const language = useLanguage()
  const close = useClosePopup<SavedValue<string>>()
  return (
    <SingleFieldDialog
      name="rename_dialog"
      title={texts(language).renameTitle}
      label={texts(language).customName}
      initial={customName ?? ''}
      kind="text"
      onSave={(text) => close({ value: text || null })}
    />
  )
}

/** Asks for the user's own number of a channel. Open this with `showAppDialog<SavedValue<number>>`. */
export function CustomNumberDialog({ customNumber }: { customNumber: number | null }) {
  const language = useLanguage()
  const close = useClosePopup<SavedValue<number>>()
  return (
    <SingleFieldDialog
      name="custom_number_dialog"
      title={texts(language).numberTitle}
      label={texts(language).channelNumber}
      initial={customNumber === null ? '' : String(customNumber)}
      kind="number"
      onSave={(text) => close(savedNumber(text))}
    />
  )
}

/**
 * Reads the typed number. Anything but a whole number changes nothing; only an empty field clears the channel's number.
 */
function savedNumber(text: string): SavedValue<number> | undefined {
  if (text === '') return { value: null }
  const value = Number(text)
  return /^[+-]?\d+$/.test(text) && Number.isSafeInteger(value) ? { value } : undefined
}
