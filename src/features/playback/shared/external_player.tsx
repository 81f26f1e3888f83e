/*
 * Hands a stream over to another program on the device, either one the user picks from a menu or
 * the one set as default. Both ways end in `handOff`, which launches the program and tells the
 * user if that fails. The answer is true only if the other program has started, so on false the
 * caller still has to deal with the source. `playsHereInstead` says that the caller will then play
 * it here, which changes the wording of the messages.
 */
import { defaultPlayerSetting } from '../../../core/settings/app_settings.ts'
import { AppLogger } from '../../../core/log/logger.ts'
import type { Container } from '../../../core/state/container.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import { externalPlayers, type ExternalPlayer } from '../../../platform/contracts.ts'
import { platform } from '../../../platform/services.ts'
import { appLanguage, useLanguage } from '../../../ui/language.ts'
import type { Navigator } from '../../../ui/navigation/navigator.ts'
import { openMenu } from '../../../ui/popups/menu.tsx'
import { showAppSnackBar } from '../../../ui/popups/snack_bar.tsx'
import { launchExternalPlayer } from '../application/external_player.ts'
import { foreignTitle } from '../application/foreign_stream.ts'
import type { LiveChannelSource, PlaybackSource } from '../application/playback_source.ts'
import styles from './external_player.module.css'

/** Lets the user choose another program, which then plays the source. False if none does. */
export async function pickExternalPlayerAndHandOff(
  c: Container,
  navigator: Navigator,
  source: PlaybackSource,
  { playsHereInstead = false } = {},
): Promise<boolean> {
  // Without a title, the menu has no intro.
  const title = foreignTitle(source)
  // The content is a function named like a hook because it calls `useLanguage`, so the menu's
  // texts follow the language.
  const isStarted = await openMenu(navigator, function useContent() {
    const text = texts(useLanguage())
    return {
      title: text.openWith,
      intro: title && (
        <p className={styles.subtitle} dir="auto">
          {title}
        </p>
      ),
      items: externalPlayers.map((player) => ({
        icon: player === 'systemChooser' ? 'more' : 'otherPlayer',
        label: externalPlayerLabel(player, text),
        run: () => handOff(c, player, source, playsHereInstead),
      })),
      note: <p className={styles.note}>{text.note}</p>,
    }
  })
  // Whatever else the menu may answer counts as not started, so callers get a plain boolean.
  return isStarted === true
}

/** Hands the channel to another program if the user's settings say so. False if the channel is to play here. */
export async function offerChannelToDefaultPlayer(
  c: Container,
  navigator: Navigator,
  source: LiveChannelSource,
): Promise<boolean> {
  // "internal" answers at once and launches nothing, "alwaysAsk" opens the menu, and any other
  // value is itself the player to launch. In the last two cases a failure leads to playback here,
  // hence `playsHereInstead`.
  const choice = c.read(defaultPlayerSetting)
  if (choice === 'internal') return false
  if (choice === 'alwaysAsk') return pickExternalPlayerAndHandOff(c, navigator, source, { playsHereInstead: true })
  return handOff(c, choice, source, true)
}

/**
 * Launches the player and returns whether it started. Any other outcome shows a message and gives
 * false rather than throwing.
 */
async function handOff(c: Container, player: ExternalPlayer, source: PlaybackSource, playsHereInstead: boolean) {
  const outcome = await launchExternalPlayer(c, player, source, { goesOn: !playsHereInstead })
  if (outcome === 'started') return true
  // Reads the language from the container, since hooks such as `useLanguage` work only while React
  // renders.
  const text = texts(c.read(appLanguage))
  // Only VLC can be reported as missing, with a button to install it. For the system chooser, even
  // "notInstalled" gives the general message that it couldn't be opened.
  const isMissing = outcome === 'notInstalled' && player === 'vlc'
  const told = isMissing ? text.notInstalled : text.notOpened
  // Runs when the button is pressed, long after `handOff` has returned. Nobody waits for the
  // browser to open, so a failure is caught and logged here.
  const install = () => {
    c.read(platform)
      .device.openInBrowser('https://www.videolan.org/vlc/')
      .catch((error: unknown) => AppLogger.warn('the page of VLC was not opened', error))
  }
  // With VLC missing and playback going on here, the English message is "VLC isn’t installed on
  // this device — playing here instead."
  showAppSnackBar(c, told(externalPlayerLabel(player, text), playsHereInstead), {
    durationMs: 4000,
    action: isMissing ? { label: text.install, run: install } : undefined,
  })
  return false
}

/**
 * Takes the chooser's label from the caller's texts, so that it fits their language. Every other
 * player is called VLC, so a further entry in `externalPlayers` would need a case of its own here.
 */
const externalPlayerLabel = (player: ExternalPlayer, { systemChooser }: { systemChooser: string }) =>
  player === 'systemChooser' ? systemChooser : 'VLC'

const texts = defineTexts({
  openWith: { en: 'Open with', fr: 'Ouvrir avec', es: 'Abrir con', ar: 'فتح باستخدام' },
  systemChooser: {
    en: 'System chooser',
    fr: 'Sélecteur du système',
    es: 'Selector del sistema',
    ar: 'أداة الاختيار في النظام',
  },
  note: {
    en: 'External players run in their own app — Continue Watching, stats, and reconnect won’t apply.',
    fr: 'Les lecteurs externes s’exécutent dans leur propre app — la reprise de lecture, les statistiques et la reconnexion ne s’appliquent pas.',
    es: 'Los reproductores externos funcionan en su propia app — Seguir viendo, las estadísticas y la reconexión no se aplican.',
    ar: 'تعمل المشغّلات الخارجية في تطبيقها الخاص — لا تنطبق عليها متابعة المشاهدة ولا الإحصاءات ولا إعادة الاتصال.',
  },
  install: { en: 'Install', fr: 'Installer', es: 'Instalar', ar: 'تثبيت' },
  notInstalled: {
    // The part about playing here comes before the full stop, so the sentence ends properly with
    // or without it.
    en: (player: string, playsHere: boolean) =>
      `${player} isn’t installed on this device${playsHere ? ' — playing here instead' : ''}.`,
    fr: (player, playsHere) =>
      `${player} n’est pas installé sur cet appareil${playsHere ? ' — lecture ici à la place' : ''}.`,
    es: (player, playsHere) =>
      `${player} no está instalado en este dispositivo${playsHere ? ' — se reproduce aquí' : ''}.`,
    ar: (player, playsHere) => `${player} غير مثبّت على هذا الجهاز${playsHere ? ' — سيتم التشغيل هنا بدلاً منه' : ''}.`,
  },
  notOpened: {
    // Serves every failure other than a missing VLC, so it names no cause.
    en: (player: string, playsHere: boolean) => `Couldn’t open ${player}${playsHere ? ' — playing here instead' : ''}.`,
    fr: (player, playsHere) => `Impossible d’ouvrir ${player}${playsHere ? ' — lecture ici à la place' : ''}.`,
    es: (player, playsHere) => `No se pudo abrir ${player}${playsHere ? ' — se reproduce aquí' : ''}.`,
    ar: (player, playsHere) => `تعذّر فتح ${player}${playsHere ? ' — سيتم التشغيل هنا بدلاً منه' : ''}.`,
  },
})
