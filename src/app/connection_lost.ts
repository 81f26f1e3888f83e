import { defineTexts } from '../core/translations/languages.ts'
import { buildTypeScale } from '../ui/type/type_scale.ts'
import { noticeLanguage, onAnswer, showNotice } from './fatal_error_screen.ts'

const texts = defineTexts({
  gone: {
    en: 'One moment, Qorvane is starting again…',
    fr: 'Un instant, Qorvane redémarre…',
    es: 'Un momento, Qorvane se está reiniciando…',
    ar: 'لحظة من فضلك، يُعاد تشغيل Qorvane…',
  },
  takenOver: {
    en: 'Qorvane is open in another window. Press OK to use it here.',
    fr: 'Qorvane est ouvert dans une autre fenêtre. Appuie sur OK pour l’utiliser ici.',
    es: 'Qorvane está abierto en otra ventana. Pulsa OK para usarlo aquí.',
    ar: 'Qorvane مفتوح في نافذة أخرى. اضغط على موافق لاستخدامه هنا.',
  },
})

const retryMs = 500

/** Covers the page once the host is gone, and starts it afresh when the host answers again. */
export function coverLostConnection(reason: 'gone' | 'takenOver') {
  const language = noticeLanguage()
  const { typeTitle } = buildTypeScale()
  const page = showNotice({
    language,
    lines: [{ text: texts(language)[reason], style: typeTitle, color: '#f7f7fa' }],
  })
  if (reason === 'gone') return void setInterval(reloadWhenBack, retryMs)
  onAnswer(page, ['ok'], () => location.reload())
}

function reloadWhenBack() {
  // A forgotten tab would take the interface from the one that is looked at.
  if (document.visibilityState === 'hidden') return
  fetch(location.href, { method: 'HEAD' }).then(
    (response) => {
      if (response.ok) location.reload()
    },
    () => {}, // not back yet
  )
}
