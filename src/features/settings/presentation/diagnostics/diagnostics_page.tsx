/*
 * Lays out the diagnostics settings: a zone of rows, then the log of playback errors. The page
 * holds the probe's results itself, since one row produces them and another shows them.
 */
import { useState } from 'react'
import { errorLog } from '../../../../core/errors/error_log.ts'
import { useWatch } from '../../../../core/state/react.tsx'
import type { ProbeResult } from '../../../diagnostics/application/network_probe.ts'
import { sectionZone, SettingsRows } from '../settings_rows.tsx'
import { CastingRow } from './casting_row.tsx'
import { ClearImagesRow } from './clear_images_row.tsx'
import styles from './diagnostics.module.css'
import { ErrorLogSection, logActionsZone } from './error_log_section.tsx'
import { ExportRow } from './export_row.tsx'
import { GuideTimingsRow } from './guide_timings_row.tsx'
import { NetworkProbeRow, ProbeResultsRow } from './network_probe_rows.tsx'

/** The page that helps with faults: actions to try, facts about network and guide, and the player's latest errors. */
export function DiagnosticsPage() {
  // Null until the probe row first hands over its results, and until then the results row has no
  // content. An empty list is truthy, so it would still render that row.
  const [results, setResults] = useState<readonly ProbeResult[] | null>(null)
  // The rows name the log's buttons as their neighbour below only while the log has entries,
  // because those buttons aren't rendered for an empty list.
  const hasErrors = useWatch(errorLog, (entries) => entries.length > 0)
  return (
    <div className={styles.page}>
      <div className={styles.part}>
        <SettingsRows
          zoneId={sectionZone('diagnostics')}
          neighbours={hasErrors ? { below: logActionsZone } : undefined}
          rows={{
            'diagnostics.export': <ExportRow />,
            'diagnostics.clearImageCache': <ClearImagesRow />,
            'diagnostics.networkProbe': <NetworkProbeRow onResults={setResults} />,
            'diagnostics.probeResults': results && <ProbeResultsRow results={results} />,
            'diagnostics.casting': <CastingRow />,
            'diagnostics.lastGuideUpdate': <GuideTimingsRow />,
          }}
        />
      </div>
      <ErrorLogSection />
    </div>
  )
}
