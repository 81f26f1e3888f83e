/*
 * Guards the parental settings with a PIN and carries out what the user asks for there. An action
 * usually passes through `#once`, which admits one at a time, then `#askForPin`, and only then
 * changes a setting or the unlocked state. Its promise gives true when the action went through,
 * and false when it was cancelled, failed or was turned away. The PIN record and the language are
 * read from the container when needed, so a change made in one step is seen by the next.
 */
import { focusHapticTick } from '../../../core/device/haptics.ts'
import { parentalPinSetting } from '../../../core/settings/app_settings.ts'
import { AppLogger } from '../../../core/log/logger.ts'
import { writeSettingWithReadBack } from '../../../core/settings/setting.ts'
import type { Container } from '../../../core/state/container.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import { builtInAdultPattern, compileAdultCategoryPattern } from '../../../database/category_filters.ts'
import type { Playlist } from '../../../database/records.ts'
import { platform } from '../../../platform/services.ts'
import { appLanguage } from '../../../ui/language.ts'
import type { Navigator } from '../../../ui/navigation/navigator.ts'
import { showAppDialog, useClosePopup } from '../../../ui/popups/popups.tsx'
import { SingleFieldDialog } from '../../../ui/popups/single_field_dialog.tsx'
import { hideAppSnackBar, showAppSnackBar } from '../../../ui/popups/snack_bar.tsx'
import { playlistWork } from '../../catalogue/application/playlist_work.ts'
import { adultContentUnlocked, closeAdultLock } from '../../library/application/adult_content.ts'
import { hashPin, verifyPin } from '../../parental/application/pin_record.ts'
import { showPinSheet, type PinSheetOptions } from '../../parental/shared/pin_sheet.tsx'
import { savePlaylistSetting } from '../../playlists/shared/playlist_setting.ts'

/**
 * What the rows of the parental page do, including the question for the PIN. `title` is the row's title, which the
 * question repeats. While one action runs, further presses do nothing.
 */
export class ParentalFlows {
  readonly #c: Container
  readonly #navigator: Navigator
  /**
   * Shared by all actions that run through `#once`, so an open PIN question blocks the other ones
   * too.
   */
  #isBusy = false

  constructor(c: Container, navigator: Navigator) {
    this.#c = c
    this.#navigator = navigator
  }

  /** Whether the lock may be switched on or off. Asks for the PIN, or lets the user choose one if there is none yet. */
  readonly maySwitchLock = (isOn: boolean, title: string): Promise<boolean> =>
    this.#once(async () => {
      // `isOn` is the state asked for. Switching off needs the PIN; switching on needs only that a
      // PIN exists.
      if (!isOn) return this.#askForPin(title)
      if (this.#record === null) {
        // Cancelling either entry or failing to save the new PIN ends here with false, so the lock
        // is never allowed on without a PIN to open it.
        const { choose, pinFirst } = this.#text
        if (!(await this.#choosePin(choose, pinFirst))) return false
      }
      // Ends an earlier unlocking, or the lock would hide nothing.
      this.#c.set(adultContentUnlocked, false)
      return true
    })

  readonly changePin = (title: string) =>
    this.#once(async () => {
      // Picks the wording before the questions start. Without a PIN, `#askForPin` passes at once
      // and the user goes straight to choosing a first one.
      const question = this.#record === null ? this.#text.choose : this.#text.chooseNew
      return (await this.#askForPin(title)) && this.#choosePin(question)
    })

  /**
   * Saving null removes the record, after which `#askForPin` lets everything through without a
   * question.
   */
  readonly removePin = (title: string) =>
    this.#once(async () => (await this.#askForPin(title)) && this.#savePin(null, this.#text.removed))

  readonly unlock = (title: string) =>
    this.#once(async () => {
      // The unlocked state, the haptic tick and the notice all wait for this check. A cancelled
      // question leaves everything as it was.
      if (!(await this.#askForPin(title))) return false
      this.#c.set(adultContentUnlocked, true)
      focusHapticTick()
      this.#tell(this.#text.unlocked)
      return true
    })

  /**
   * Needs no PIN and bypasses `#once`, so locking works even while another action is still waiting
   * for an answer.
   */
  readonly lockNow = () => {
    closeAdultLock(this.#c)
    this.#tell(this.#text.locked)
  }

  readonly editPattern = (title: string, playlist: Playlist) =>
    this.#once(async () => {
      // Content that is already unlocked spares the user a second question for the PIN.
      const mayEdit = this.#c.read(adultContentUnlocked) || (await this.#askForPin(title))
      if (!mayEdit) return false
      const pattern = await showAppDialog<string>(this.#navigator, () => (
        <PatternDialog title={title} hint={this.#text.patternHint} pattern={playlist.adultRegex ?? ''} />
      ))
      // Undefined means that the dialog was closed without saving. An empty text is a valid answer
      // that brings back the built-in pattern, so a truthiness test would be wrong here.
      return pattern !== undefined && this.#savePattern(playlist, pattern)
    })

  async #savePattern({ id, kind }: Playlist, pattern: string): Promise<boolean> {
    // An empty pattern is stored as null. If the save fails, no titles are fetched.
    if (!(await savePlaylistSetting(this.#c, id, { adultRegex: pattern || null }))) return false
    // Fetches the titles again, since those that an older version has stored stand in only one of their categories.
    for (const titles of kind === 'xtream' ? (['movies', 'series'] as const) : []) {
      // Not awaited: the pattern is saved by now, so a failed fetch is only logged and the action
      // still counts as done. Movies and series are fetched independently, and one failing doesn't
      // stop the other.
      this.#c
        .read(playlistWork)
        .refreshTitles(id, titles)
        .catch((error: unknown) => AppLogger.warn(`the new pattern waits for the next list of ${titles}`, error))
    }
    // Getting the built-in pattern back for a text that isn't empty is taken as the sign that the
    // text is invalid. The check follows the save, so the setting keeps the text as typed while
    // the notice says which pattern applies.
    if (pattern && compileAdultCategoryPattern(pattern) === builtInAdultPattern) this.#tell(this.#text.invalid)
    return true
  }

  /** Asks for the PIN. True when it was right, or when there is none. */
  async #askForPin(title: string): Promise<boolean> {
    // Read once, so that the null check and every attempt in the sheet refer to the same record.
    const record = this.#record
    if (record === null) return true
    const pin = await this.#ask({
      title: this.#text.enter,
      subtitle: title,
      verify: (typed) => verifyPin(typed, record),
      attempts: this.#c.read(platform).pinAttempts,
    })
    return pin !== undefined
  }

  /**
   * Asks for a new PIN twice and saves it only if both entries agree. `reason` goes before the
   * hint, as in "Set a PIN first to enable auto-lock. Pick four digits you can remember."
   */
  async #choosePin(title: string, reason = ''): Promise<boolean> {
    const text = this.#text
    const pin = await this.#ask({ title, subtitle: `${reason} ${text.chooseHint}` })
    if (pin === undefined) return false
    const again = await this.#ask({
      title: text.confirm,
      subtitle: text.confirmHint,
      wrongText: text.different,
      // The first entry is held only in this call and compared directly, as there is no record of
      // it yet.
      verify: (typed) => typed === pin,
    })
    // Hashes the PIN after the second entry matched, so the setting receives a hash and not the
    // digits. Until then, an earlier PIN stays in force.
    return again !== undefined && this.#savePin(await hashPin(pin), text.saved)
  }

  #ask(question: PinSheetOptions) {
    // Hides the notice that may be shown: it would lie over the number pad.
    hideAppSnackBar(this.#c)
    return showPinSheet(this.#navigator, question)
  }

  /**
   * Takes null to remove the PIN. The notice of success appears only if the write is confirmed;
   * otherwise the user is told that it failed, and the caller gets false.
   */
  async #savePin(record: string | null, notice: string): Promise<boolean> {
    const isSaved = await writeSettingWithReadBack(this.#c, parentalPinSetting, record)
    this.#tell(isSaved ? notice : this.#text.notSaved)
    return isSaved
  }

  /**
   * Turns a second action away with false instead of queueing it. An action must not call another
   * public one that uses `#once`, since the inner call would be refused; that is why the shared
   * steps are private methods outside it.
   */
  async #once(flow: () => Promise<boolean>): Promise<boolean> {
    if (this.#isBusy) return false
    // Set before anything is awaited, so two quick presses can't both get past the check.
    this.#isBusy = true
    try {
      // The `await` matters: returning the bare promise would run `finally` at once and lift the
      // block while the question is still open.
      return await flow()
    } finally {
      // Also runs when the action throws. Otherwise one error would leave every later press
      // without effect.
      this.#isBusy = false
    }
  }

  get #record() {
    return this.#c.read(parentalPinSetting)
  }

  /**
   * Looked up at each use, so a notice follows the language in force when it is shown.
   */
  get #text() {
    return texts(this.#c.read(appLanguage))
  }

  #tell(message: string) {
    showAppSnackBar(this.#c, message, { durationMs: 2000 })
  }
}

/**
 * Saving closes the popup with the typed text, which becomes the result of `showAppDialog` in
 * `editPattern`.
 */
function PatternDialog({ title, hint, pattern }: { title: string; hint: string; pattern: string }) {
  const close = useClosePopup<string>()
  return (
    <SingleFieldDialog
      name="adult_pattern"
      title={title}
      label={title}
      hint={hint}
      initial={pattern}
      kind="text"
      onSave={close}
    />
  )
}

const texts = defineTexts({
  enter: { en: 'Enter your PIN', fr: 'Saisis ton code PIN', es: 'Introduce tu PIN', ar: 'أدخل رمزك السري' },
  pinFirst: {
    en: 'Set a PIN first to enable auto-lock.',
    fr: "Définis d'abord un code PIN pour activer le verrouillage.",
    es: 'Define primero un PIN para activar el bloqueo.',
    ar: 'عيّن رمزًا سريًا أولًا لتفعيل القفل.',
  },
  choose: { en: 'Choose a PIN', fr: 'Choisis un code PIN', es: 'Elige un PIN', ar: 'اختر رمزًا سريًا' },
  chooseNew: {
    en: 'Choose a new PIN',
    fr: 'Choisis un nouveau code PIN',
    es: 'Elige un PIN nuevo',
    ar: 'اختر رمزًا سريًا جديدًا',
  },
  chooseHint: {
    en: 'Pick four digits you can remember.',
    fr: 'Choisis quatre chiffres faciles à retenir.',
    es: 'Elige cuatro cifras que puedas recordar.',
    ar: 'اختر أربعة أرقام يمكنك تذكّرها.',
  },
  confirm: { en: 'Confirm your PIN', fr: 'Confirme ton code PIN', es: 'Confirma tu PIN', ar: 'أكّد رمزك السري' },
  confirmHint: {
    en: 'Type it again to make sure.',
    fr: 'Saisis-le à nouveau pour être sûr.',
    es: 'Escríbelo otra vez para asegurarte.',
    ar: 'اكتبه مرة أخرى للتأكد.',
  },
  different: {
    en: "PINs didn't match — please try again",
    fr: 'Les codes ne correspondent pas : réessaie',
    es: 'Los PIN no coinciden: inténtalo de nuevo',
    ar: 'الرمزان غير متطابقين، حاول مرة أخرى',
  },
  saved: { en: 'PIN saved', fr: 'Code PIN enregistré', es: 'PIN guardado', ar: 'تم حفظ الرمز' },
  removed: { en: 'PIN removed', fr: 'Code PIN supprimé', es: 'PIN eliminado', ar: 'تمت إزالة الرمز' },
  notSaved: {
    en: "Couldn't save the PIN. Try again.",
    fr: "Impossible d'enregistrer le code PIN. Réessaie.",
    es: 'No se pudo guardar el PIN. Inténtalo de nuevo.',
    ar: 'تعذّر حفظ الرمز. حاول مرة أخرى.',
  },
  unlocked: {
    en: 'Unlocked for this session',
    fr: 'Déverrouillé pour cette session',
    es: 'Desbloqueado para esta sesión',
    ar: 'تم الفتح لهذه الجلسة',
  },
  locked: { en: 'Locked', fr: 'Verrouillé', es: 'Bloqueado', ar: 'تم القفل' },
  patternHint: {
    en: 'Categories whose name matches are locked. Leave it empty to use the built-in pattern.',
    fr: 'Les catégories dont le nom correspond sont verrouillées. Laisse vide pour le motif intégré.',
    es: 'Se bloquean las categorías cuyo nombre coincida. Déjalo vacío para usar el patrón integrado.',
    ar: 'تُقفل الفئات التي يطابق اسمها النمط. اتركه فارغًا لاستخدام النمط المدمج.',
  },
  invalid: {
    en: 'That pattern is not valid, so the built-in one stays in use.',
    fr: "Ce motif n'est pas valide : le motif intégré reste utilisé.",
    es: 'Ese patrón no es válido, así que se sigue usando el integrado.',
    ar: 'هذا النمط غير صالح، لذا يبقى النمط المدمج مستخدمًا.',
  },
})
