import { defineTexts } from '../core/translations/languages.ts'
import type { LossReason } from '../platform/page/connection.ts'
import { buildTypeScale } from '../ui/type/type_scale.ts'
import { noticeLanguage, onAnswer, showNotice } from './fatal_error_screen.ts'

const texts = defineTexts({
  gone: {
    en: 'One moment, Qorvane is starting again…',
    fr: 'Un instant, Qorvane redémarre…',
    es: 'Un momento, Qorvane se está reiniciando…',
    ar: 'لحظة من فضلك، يُعاد تشغيل Qorvane…',
  },
  ended: {
    en: 'Qorvane has ended. You can close this page.',
    fr: 'Qorvane est arrêté. Tu peux fermer cette page.',
    es: 'Qorvane se ha cerrado. Puedes cerrar esta página.',
    ar: 'تم إغلاق Qorvane. يمكنك إغلاق هذه الصفحة.',
  },
  takenOver: {
    en: 'Qorvane is open in another window. Press OK to use it here.',
    fr: 'Qorvane est ouvert dans une autre fenêtre. Appuie sur OK pour l’utiliser ici.',
    es: 'Qorvane está abierto en otra ventana. Pulsa OK para usarlo aquí.',
    ar: 'Qorvane مفتوح في نافذة أخرى. اضغط على OK لاستخدامه هنا.',
  },
})

const retryMs = 500
/** The timer that looks for a host until the page is loaded afresh. */
let search: ReturnType<typeof setInterval> | undefined

/** Covers the page once its connection to the host is lost, and loads it afresh when a host answers again. */
export function coverLostConnection(reason: LossReason) {
  const language = noticeLanguage()
  const { typeTitle } = buildTypeScale()
  const page = showNotice({
    language,
    lines: [{ text: texts(language)[reason], style: typeTitle, color: '#f7f7fa' }],
  })
  // Looks for a host even if the program has ended: another launcher may start it again, at the same address.
  if (reason !== 'takenOver') return void (search ??= setInterval(reloadWhenBack, retryMs))
  // OK loads this page again, which takes the program over. If no host answers by then, the program has ended.
  onAnswer(page, ['ok'], () => reloadWhenBack(() => coverLostConnection('ended')))
}

function reloadWhenBack(isGone = () => {}) {
  // A hidden page doesn't look for the host: only one page can use it, and a forgotten tab would take it from the page
  // that the user looks at.
  if (document.visibilityState === 'hidden') return
  fetch(location.href, { method: 'HEAD' }).then(
    (response) => {
      if (response.ok) location.reload()
      else isGone()
    },
    isGone, // no host answers
  )
}
