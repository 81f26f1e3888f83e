/*
 * Draws the state of a `ChannelNumberEntry` and keeps none of its own. The entry decides when a
 * number appears, turns into a missing one or goes away, and the card renders again at each of
 * these changes.
 */
import { useSyncExternalStore } from 'react'
import { defineTexts } from '../../../core/translations/languages.ts'
import { useLanguage } from '../../../ui/language.ts'
import styles from './channel_number_card.module.css'
import type { ChannelNumberEntry } from './channel_number_entry.ts'

/** Shows the channel number that is being typed, in the middle of the parent element. */
export function ChannelNumberCard({ entry }: { entry: ChannelNumberEntry }) {
  // React compares states by identity. This works because the entry replaces its state object at
  // each change and never alters it. `listen` is an arrow function in a field, so it keeps its
  // `this` when passed on.
  const shown = useSyncExternalStore(entry.listen, () => entry.state)
  const text = texts(useLanguage())
  // Comes after both hooks, which React needs to run in the same order at each render.
  if (!shown) return null
  // For "7" the card shows 007, and for "04299" the message says 4299, since `Number` drops the
  // zero.
  const { digits, isMissing } = shown
  return (
    <div className={styles.place}>
      <div className={styles.card} data-missing={isMissing || undefined} role="status">
        {!isMissing && <div className={styles.label}>{text.channel}</div>}
        <div className={styles.number}>{digits.padStart(3, '0')}</div>
        {isMissing && <div className={styles.message}>{text.noChannel(Number(digits))}</div>}
      </div>
    </div>
  )
}

const texts = defineTexts({
  channel: { en: 'CHANNEL', fr: 'CHAÎNE', es: 'CANAL', ar: 'القناة' },
  noChannel: {
    en: (number: number) => `No channel ${number}`,
    fr: (number) => `Aucune chaîne ${number}`,
    es: (number) => `No existe el canal ${number}`,
    ar: (number) => `لا توجد قناة ${number}`,
  },
})
