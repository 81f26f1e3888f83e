import { AppLogger } from '../../../core/log/logger.ts'
import type { Container } from '../../../core/state/container.ts'
import { untilData } from '../../../core/state/until_data.ts'
import { recordingFromRow } from '../../../database/records.ts'
import type { RecordingRow } from '../../../database/schema.ts'
import { appDatabase } from '../../../platform/services.ts'
import { appLanguage } from '../../../ui/language.ts'
import { showAppSnackBar } from '../../../ui/popups/snack_bar.tsx'
import { recordingMask } from '../../library/application/recording_list.ts'
import { recordingStateText, recordingTitle } from './recording_texts.ts'

/** What a host finds failed when it starts, it finds before the page is there. */
const startMs = 60_000

/** From now on, tells of recordings that fail, or should have begun and couldn't. */
export function announceFailedRecordings(c: Container) {
  const told = new Set<number>()
  async function tell(rows: RecordingRow[]) {
    // In a year long past, everything is still to come.
    const failed = rows.filter(({ id, finishedAt }) => !told.has(id) && finishedAt! <= new Date()).at(-1)
    for (const { id } of rows) told.add(id)
    const mask = failed && (await untilData(c, recordingMask, new AbortController().signal))
    if (!mask) return
    const recording = recordingFromRow(failed)
    const language = c.read(appLanguage)
    const title = recordingTitle(recording, mask(recording) !== null, language)
    showAppSnackBar(c, `${title}: ${recordingStateText(recording, language)}`, { durationMs: 6000 })
  }
  const since = new Date(Date.now() - startMs)
  const fail = (error: unknown) => AppLogger.warn('recordings that fail from now on are not announced', error)
  c.read(appDatabase).recordings.listFailed.watch([since], (rows) => void tell(rows).catch(fail), fail)
}
