import type { Container } from '../../../core/state/container.ts'
import { localizations } from '../../../core/translations/app_localizations.ts'
import { buttonTexts } from '../../../core/translations/button_texts.ts'
import { appDatabase } from '../../../platform/services.ts'
import { appLanguage } from '../../../ui/language.ts'
import { showAppSnackBar } from '../../../ui/popups/snack_bar.tsx'

/** Hides channels from every list. A notice offers to undo that, except for channels that were hidden before. */
export async function hideChannels(c: Container, ids: readonly number[]) {
  const { channels } = c.read(appDatabase)
  const hidden = await channels.setHidden(ids, true)
  const language = c.read(appLanguage)
  const undo = () => {
    channels.setHidden(hidden, false).catch(reportError)
  }
  const { length } = hidden
  showAppSnackBar(c, localizations(language).hiddenChannelsCount(length), {
    durationMs: 4000,
    action: { label: buttonTexts.undo[language], run: undo },
  })
}
