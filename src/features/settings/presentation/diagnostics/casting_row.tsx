import { valueOr } from '../../../../core/state/async.ts'
import { useWatch } from '../../../../core/state/react.tsx'
import { defineTexts } from '../../../../core/translations/languages.ts'
import { useLanguage } from '../../../../ui/language.ts'
import { canCast } from '../../../playback/application/casting.ts'
import { ReadingRow } from './reading_row.tsx'

export function CastingRow() {
  const text = texts(useLanguage())
  const answer = useWatch(canCast)
  const isReady = valueOr(answer, false)
  return (
    <ReadingRow
      icon={isReady ? 'casting' : 'cast'}
      title={text.title}
      subtitle={text.hint}
      note={answer.status === 'loading' ? '…' : isReady ? text.ready : text.unavailable}
    />
  )
}

const texts = defineTexts({
  title: { en: 'Casting', fr: 'Diffusion', es: 'Transmisión', ar: 'البث إلى جهاز آخر' },
  hint: {
    en: 'Whether this device can talk to Chromecast at all. A Chromecast still has to be on the same network before the cast button appears.',
    fr: "Indique si cet appareil peut communiquer avec un Chromecast. Un Chromecast doit aussi être sur le même réseau pour que le bouton de diffusion s'affiche.",
    es: 'Indica si este dispositivo puede comunicarse con un Chromecast. Además, debe haber un Chromecast en la misma red para que aparezca el botón de transmisión.',
    ar: 'ما إذا كان بإمكان هذا الجهاز التواصل مع Chromecast أصلًا. ويجب أن يكون جهاز Chromecast على الشبكة نفسها ليظهر زر البث.',
  },
  ready: {
    en: 'Casting is ready on this device',
    fr: 'La diffusion est prête sur cet appareil',
    es: 'La transmisión está lista en este dispositivo',
    ar: 'البث جاهز على هذا الجهاز',
  },
  unavailable: {
    en: 'Casting unavailable on this device',
    fr: 'Diffusion indisponible sur cet appareil',
    es: 'Transmisión no disponible en este dispositivo',
    ar: 'البث غير متاح على هذا الجهاز',
  },
})
