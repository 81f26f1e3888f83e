/*
 * Offers two ways to move the current source elsewhere. The cast button depends on the watched
 * list of devices and opens a sheet in which one is picked; the button for external players is
 * there for every source and hands it to a picker together with the container and navigator.
 */
import { latestOf, valueOr } from '../../../core/state/async.ts'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { defineTexts } from '../../../core/translations/languages.ts'
import { useLanguage } from '../../../ui/language.ts'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { showAppBottomSheet } from '../../../ui/popups/popups.tsx'
import { castDevices } from '../../playback/application/casting.ts'
import type { PlaybackSource } from '../../playback/application/playback_source.ts'
import { pickExternalPlayerAndHandOff } from '../../playback/shared/external_player.tsx'
import { CastPicker } from './cast_picker.tsx'
import { PlayerIconButton } from './player_icon_button.tsx'

/** Buttons that send what plays to a receiver, if the network has one, or to another program. */
export function ElsewhereActions({ source }: { source: PlaybackSource }) {
  const c = useContainer()
  const navigator = useNavigator()
  const text = texts(useLanguage())
  // Falls back to an empty list when there is no value yet, so the button stays away until at
  // least one device is known. It appears by itself when the watched list changes.
  const canCast = useWatch(castDevices, (devices) => valueOr(latestOf(devices), []).length > 0)
  return (
    <>
      {canCast && source.kind !== 'recording' && (
        <PlayerIconButton
          icon="cast"
          label={text.cast}
          onSelect={() => {
            // Makes the known list stale before the sheet opens, so devices are looked for again
            // when the user wants to pick one.
            c.invalidate(castDevices)
            return showAppBottomSheet(navigator, () => <CastPicker source={source} />)
          }}
        />
      )}
      <PlayerIconButton
        icon="otherPlayer"
        label={text.external}
        onSelect={() => pickExternalPlayerAndHandOff(c, navigator, source)}
      />
    </>
  )
}

const texts = defineTexts({
  cast: { en: 'Cast', fr: 'Caster', es: 'Transmitir', ar: 'بث' },
  external: {
    en: 'Open in external player',
    fr: 'Ouvrir dans un lecteur externe',
    es: 'Abrir en un reproductor externo',
    ar: 'الفتح في مشغّل خارجي',
  },
})
