/*
 * Runs a network check from a settings row and lists what it found, one line per target. The two
 * components share no state of their own: the probe row hands its results to the parent through
 * `onResults`, and the parent passes them to the results row. Each outcome there is first graded,
 * which picks the icon and style, and then put into words by `outcomeText`, which relies on the
 * same grading.
 */
import { useLayoutEffect, useRef } from 'react'
import { useContainer, useWatch } from '../../../../core/state/react.tsx'
import { localizations } from '../../../../core/translations/app_localizations.ts'
import { defineTexts, type Language } from '../../../../core/translations/languages.ts'
import { useLanguage } from '../../../../ui/language.ts'
import { Icon } from '../../../../ui/icons/icon.tsx'
import { runNetworkProbe, type ProbeFailure, type ProbeResult } from '../../../diagnostics/application/network_probe.ts'
import { ReadingRow } from './reading_row.tsx'
import { explainedRow } from '../settings_rows.tsx'
import { ActionRow } from '../action_row.tsx'
import styles from './diagnostics.module.css'

/**
 * Compared with the value of `explainedRow` to tell whether the user is still on the probe's row.
 * If the two keys differ, the results never scroll into view.
 */
const probeRow = 'diagnostics.networkProbe'

export function NetworkProbeRow({ onResults }: { onResults: (results: readonly ProbeResult[] | null) => void }) {
  const c = useContainer()
  const text = texts(useLanguage())
  return (
    <ActionRow
      icon="diagnose"
      title={text.title}
      subtitle={text.hint}
      action={{ icon: 'play', label: text.run, busyLabel: text.running }}
      run={async () => {
        // Reports null before the probe starts, so results of an earlier run don't pass for new
        // ones. If the probe throws, null is also what the parent is left with.
        onResults(null)
        onResults(await runNetworkProbe(c))
      }}
    />
  )
}

export function ProbeResultsRow({ results }: { results: readonly ProbeResult[] }) {
  const language = useLanguage()
  const text = texts(language)
  const list = useRef<HTMLUListElement>(null)
  const isAwaited = useWatch(explainedRow, (key) => key === probeRow)
  // Keeps the value from the first render, as `useRef` ignores its argument on later ones. The
  // scroll thus depends on where the user was when the results appeared.
  const wasAwaited = useRef(isAwaited)
  // The empty dependency list makes this run once per mount, before the browser paints. New
  // results given to a row that stays mounted don't scroll again.
  useLayoutEffect(() => {
    // Scrolls to the results, unless the user has moved on from the probe's row.
    if (wasAwaited.current) list.current!.scrollIntoView({ block: 'nearest' })
  }, [])
  return (
    <ReadingRow icon="diagnose" title={text.title} help={text.hint}>
      <ul ref={list} className={styles.results}>
        {results.map(({ provider, outcome }) => {
          // Only `good` gets the check mark. `doubtful` and `bad` share the failure icon and
          // differ just in `data-quality`, which the style sheet can select on.
          const quality = qualityOf(outcome)
          return (
            <li key={provider?.host ?? ''} className={styles.result} data-quality={quality}>
              <Icon name={quality === 'good' ? 'checked' : 'failed'} size={20} />
              <span className={styles.target}>
                <span>{provider ? text.provider(provider.host) : text.internet}</span>
                {provider && (
                  <span className={styles.faint} dir="auto">
                    {provider.playlist}
                  </span>
                )}
              </span>
              <span className={styles.outcome}>{outcomeText(outcome, language)}</span>
            </li>
          )
        })}
      </ul>
    </ReadingRow>
  )
}

/**
 * A string outcome is a failure without any HTTP answer, so it is `bad`. An answer with a status
 * from 200 to 399 is `good`, which includes redirects: 302 passes. With 404 or 503 the server was
 * reached but refused or failed, hence `doubtful`.
 */
function qualityOf(outcome: ProbeResult['outcome']) {
  if (typeof outcome === 'string') return 'bad'
  return outcome.status >= 200 && outcome.status < 400 ? 'good' : 'doubtful'
}

function outcomeText(outcome: ProbeResult['outcome'], language: Language): string {
  const text = texts(language)
  if (typeof outcome === 'string') return text.failures[outcome]
  // The fraction of a millisecond is cut, not rounded: 84.7 becomes 84. A 200 is shown as this
  // text alone, while a 404 is wrapped by `said`, as in "server said 404 · …".
  const answer = `${outcome.status} · ${localizations(language).milliseconds(Math.trunc(outcome.elapsedMs))}`
  return qualityOf(outcome) === 'good' ? answer : text.said(answer)
}

const texts = defineTexts({
  title: { en: 'Network probe', fr: 'Test du réseau', es: 'Prueba de red', ar: 'فحص الشبكة' },
  hint: {
    en: 'Does this device reach your provider and the internet, and how fast?',
    fr: 'Cet appareil joint-il ton fournisseur et Internet, et en combien de temps ?',
    es: '¿Llega este dispositivo a tu proveedor y a internet, y en cuánto tiempo?',
    ar: 'هل يصل هذا الجهاز إلى مزوّدك وإلى الإنترنت، وبأي سرعة؟',
  },
  run: { en: 'Run probe', fr: 'Lancer le test', es: 'Iniciar prueba', ar: 'بدء الفحص' },
  running: { en: 'Running…', fr: 'Test en cours…', es: 'Probando…', ar: 'جارٍ الفحص…' },
  provider: {
    en: (host: string) => `Provider host (${host})`,
    fr: (host) => `Serveur du fournisseur (${host})`,
    es: (host) => `Servidor del proveedor (${host})`,
    ar: (host) => `خادم المزوّد (${host})`,
  },
  internet: {
    en: 'Public internet (Cloudflare)',
    fr: 'Internet public (Cloudflare)',
    es: 'Internet público (Cloudflare)',
    ar: 'الإنترنت العام (Cloudflare)',
  },
  said: {
    en: (answer: string) => `server said ${answer}`,
    fr: (answer) => `réponse du serveur : ${answer}`,
    es: (answer) => `el servidor respondió ${answer}`,
    ar: (answer) => `ردّ الخادم: ${answer}`,
  },
  failures: {
    en: {
      timedOut: 'timed out',
      noResponse: 'server stopped responding',
      badCertificate: 'bad or expired certificate',
      unreachable: 'unreachable',
    },
    fr: {
      timedOut: 'délai dépassé',
      noResponse: 'le serveur ne répond plus',
      badCertificate: 'certificat invalide ou expiré',
      unreachable: 'injoignable',
    },
    es: {
      timedOut: 'tiempo agotado',
      noResponse: 'el servidor dejó de responder',
      badCertificate: 'certificado no válido o caducado',
      unreachable: 'inaccesible',
    },
    ar: {
      timedOut: 'انتهت المهلة',
      noResponse: 'توقف الخادم عن الرد',
      badCertificate: 'شهادة غير صالحة أو منتهية',
      unreachable: 'لا يمكن الوصول إليه',
    },
  } satisfies Record<string, Record<ProbeFailure, string>>,
})
