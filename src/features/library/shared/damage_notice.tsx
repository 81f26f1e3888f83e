import { useEffect } from 'react'
import { databaseMendedSetting } from '../../../core/settings/app_settings.ts'
import { writeSettingWithReadBack } from '../../../core/settings/setting.ts'
import { useContainer } from '../../../core/state/react.tsx'
import { defineTexts } from '../../../core/translations/languages.ts'
import { useLanguage } from '../../../ui/language.ts'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { DialogButton, DialogContent } from '../../../ui/popups/dialog_content.tsx'
import { showAppDialog, useClosePopup } from '../../../ui/popups/popups.tsx'

/** Tells the user once that the database was damaged, on the first page with lists. */
export function useDamageNotice() {
  const c = useContainer()
  const navigator = useNavigator()
  useEffect(() => {
    if (!c.read(databaseMendedSetting)) return
    showAppDialog(navigator, () => <DamageNotice />)
      .then(() => writeSettingWithReadBack(c, databaseMendedSetting, false))
      .catch(reportError)
  }, [c, navigator])
}

function DamageNotice() {
  const close = useClosePopup()
  const text = texts(useLanguage())
  return (
    <DialogContent
      title={text.title}
      actions={<DialogButton label={text.close} isMain autofocus onSelect={() => close()} />}
    >
      {text.message}
    </DialogContent>
  )
}

const texts = defineTexts({
  title: {
    en: 'Your library was damaged',
    fr: 'Ta bibliothèque était endommagée',
    es: 'Tu biblioteca estaba dañada',
    ar: 'كانت مكتبتك تالفة',
  },
  message: {
    en: 'Everything that could still be read has been saved. If something is missing, refresh your playlists.',
    fr: "Tout ce qui était encore lisible a été récupéré. S'il manque quelque chose, actualise tes playlists.",
    es: 'Se ha recuperado todo lo que aún se podía leer. Si falta algo, actualiza tus listas.',
    ar: 'استُعيد كل ما أمكنت قراءته. إذا كان هناك شيء ناقص، فحدّث قوائم التشغيل.',
  },
})
