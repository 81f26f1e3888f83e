import { AppLogger } from '../../../core/log/logger.ts'
import type { Container } from '../../../core/state/container.ts'
import { untilData } from '../../../core/state/until_data.ts'
import { directionMark } from '../../../core/text/isolated.ts'
import { defineTexts, inEveryLanguage } from '../../../core/translations/languages.ts'
import { recordingFromRow } from '../../../database/records.ts'
import type { RecordingRow } from '../../../database/schema.ts'
import { appDatabase } from '../../../platform/services.ts'
import { dayAndTime } from '../../../ui/clock_time.ts'
import { appLanguage } from '../../../ui/language.ts'
import { showAppSnackBar } from '../../../ui/popups/snack_bar.tsx'
import { recordingMask } from '../../library/application/recording_list.ts'
import { beginsAt, recordingStateText, recordingTitle } from './recording_texts.ts'

/** How old a failure may be to be announced. The host finds failures as it starts, before the page is there. */
const startMs = 60_000

/** Shows a notice whenever a recording fails from now on, also if it should have begun and couldn't. */
export function announceFailedRecordings(c: Container) {
  const told = new Set<number>()
  async function tell(rows: RecordingRow[]) {
    // A machine's clock may start in a year long past. Old failures then lie in the future, and are no news.
    const failed = rows.filter(({ id, finishedAt }) => !told.has(id) && finishedAt! <= new Date()).at(-1)
    for (const { id } of rows) told.add(id)
    const mask = failed && (await untilData(c, recordingMask, new AbortController().signal))
    if (!mask) return
    const recording = recordingFromRow(failed)
    const language = c.read(appLanguage)
    const title = recordingTitle(recording, mask(recording) !== null, language)
    const time = c.read(dayAndTime)(beginsAt(recording))
    showAppSnackBar(c, texts(language).told(title, recordingStateText(recording, language), time), { durationMs: 6000 })
  }
  const since = new Date(Date.now() - startMs)
  const fail = (error: unknown) => AppLogger.warn('recordings that fail from now on are not announced', error)
  c.read(appDatabase).recordings.listFailed.watch([since], (rows) => void tell(rows).catch(fail), fail)
}

const texts = defineTexts({
  told: inEveryLanguage(
    (language) => (title: string, state: string, time: string) =>
      `${directionMark(language)}${title}: ${state} · ${time}`,
  ),
})
