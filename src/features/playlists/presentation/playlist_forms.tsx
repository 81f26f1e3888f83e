import { useEffect, useState } from 'react'
import { serverOf } from '../../../core/network/server_address.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import { CollapsibleSection } from '../../../ui/controls/collapsible_section.tsx'
import { PlaylistFormField } from '../../../ui/fields/playlist_form_field.tsx'
import { FocusNode } from '../../../ui/focus/focus_tree.ts'
import type { KeyHandler } from '../../../ui/focus/keys.ts'
import { useLanguage } from '../../../ui/language.ts'
import {
  isXtreamFormComplete,
  type M3uFormValue,
  type XtreamFormValue,
} from '../../catalogue/application/playlist_drafts.ts'
import { nameOrHost } from '../../catalogue/xtream_address.ts'
import { ConnectionTestCard } from './connection_test_card.tsx'
import type { LoginTest } from './login_test.ts'
import styles from './playlist_forms.module.css'
import { UserAgentPicker } from './user_agent_picker.tsx'

interface FormProps<Value> {
  value: Value
  onChanged: (changes: Partial<Value>) => void
  /** The button that adds the playlist. It stands outside the form, and Down leads there. */
  addButton: FocusNode
}

export function XtreamPlaylistForm({ test, ...form }: FormProps<XtreamFormValue> & { test: LoginTest }) {
  const { value, onChanged } = form
  const text = texts(useLanguage())
  const [next] = useState(() => ({
    host: new FocusNode('xtream_host'),
    username: new FocusNode('xtream_user'),
    password: new FocusNode('xtream_pass'),
  }))
  const [isRetried, setRetried] = useState(false)
  const isConnected = test.outcome?.status === 'data'
  const { addButton } = form
  useEffect(() => {
    if (!isRetried || !isConnected) return
    setRetried(false)
    addButton.requestFocus()
  }, [isRetried, isConnected, addButton])
  return (
    <div className={styles.form}>
      <PlaylistFormField
        name="xtream_name"
        label={text.name}
        hint={nameOrHost('', value.host) || text.xtreamNameHint}
        value={value.name}
        onChanged={(name) => onChanged({ name })}
        onSubmit={() => next.host.requestFocus()}
        autofocus
      />
      <PlaylistFormField
        name="xtream_host"
        label={text.host}
        hint="https://provider.example:8080"
        kind="address"
        autofill="url"
        value={value.host}
        onChanged={(text) => onChanged({ host: text })}
        error={addressError(value.host, text.badAddress)}
        node={next.host}
        onSubmit={() => next.username.requestFocus()}
      />
      <PlaylistFormField
        name="xtream_user"
        label={text.username}
        hint={text.usernameHint}
        autofill="username"
        value={value.username}
        onChanged={(text) => onChanged({ username: text })}
        node={next.username}
        onSubmit={() => next.password.requestFocus()}
      />
      <PlaylistFormField
        name="xtream_pass"
        label={text.password}
        hint={text.passwordHint}
        autofill="current-password"
        obscure
        value={value.password}
        onChanged={(text) => onChanged({ password: text })}
        node={next.password}
      />
      <ConnectionTestCard
        isFormComplete={isXtreamFormComplete(value)}
        outcome={test.outcome}
        // The focus stays on "Retry" until the answer is there.
        keepsRetry={isRetried}
        retry={() => {
          setRetried(true)
          test.run()
        }}
      />
      <AdvancedFields {...form} name="xtream_epg" />
    </div>
  )
}

export function M3uPlaylistForm(form: FormProps<M3uFormValue>) {
  const { value, onChanged, addButton } = form
  const text = texts(useLanguage())
  const [url] = useState(() => new FocusNode('url'))
  return (
    <div className={styles.form}>
      <PlaylistFormField
        name="m3u_url_name"
        label={text.name}
        hint={nameOrHost('', value.url) || text.m3uNameHint}
        value={value.name}
        onChanged={(name) => onChanged({ name })}
        onSubmit={() => url.requestFocus()}
        autofocus
      />
      <PlaylistFormField
        name="m3u_url_url"
        label={text.url}
        hint="https://provider.example/playlist.m3u"
        kind="address"
        autofill="url"
        value={value.url}
        onChanged={(url) => onChanged({ url })}
        error={addressError(value.url, text.badAddress)}
        node={url}
        onSubmit={() => addButton.requestFocus()}
      />
      <AdvancedFields {...form} name="m3u_url_epg" />
    </div>
  )
}

type AdvancedValue = Pick<XtreamFormValue & M3uFormValue, 'userAgentPreset' | 'customUserAgent' | 'epgUrl'>

function AdvancedFields({ value, onChanged, addButton, name }: FormProps<AdvancedValue> & { name: string }) {
  const text = texts(useLanguage())
  // Makes Down lead to the button that adds the playlist, not to "Back to types", which is just as near.
  const toAddButton: KeyHandler = ({ key, phase }) => key === 'down' && phase !== 'up' && addButton.requestFocus()
  return (
    <CollapsibleSection title={text.advanced} onKey={toAddButton}>
      <UserAgentPicker
        preset={value.userAgentPreset}
        custom={value.customUserAgent}
        onPreset={(userAgentPreset) => onChanged({ userAgentPreset })}
        onCustom={(customUserAgent) => onChanged({ customUserAgent })}
      />
      <PlaylistFormField
        name={name}
        label={text.epgUrl}
        hint="https://provider.example/epg.xml"
        kind="address"
        value={value.epgUrl}
        onChanged={(epgUrl) => onChanged({ epgUrl })}
        onKey={toAddButton}
        onSubmit={() => addButton.requestFocus()}
      />
    </CollapsibleSection>
  )
}

export const addressError = (address: string, message: string) =>
  address === '' || serverOf(address) ? undefined : message

/** Texts of the fields that say where a playlist comes from. */
export const connectionTexts = {
  host: { en: 'Server URL', fr: 'URL du serveur', es: 'URL del servidor', ar: 'رابط الخادم' },
  username: { en: 'Username', fr: "Nom d'utilisateur", es: 'Usuario', ar: 'اسم المستخدم' },
  usernameHint: { en: 'your-username', fr: 'ton-identifiant', es: 'tu-usuario', ar: 'your-username' },
  password: { en: 'Password', fr: 'Mot de passe', es: 'Contraseña', ar: 'كلمة المرور' },
  passwordHint: { en: 'Your password', fr: 'Ton mot de passe', es: 'Tu contraseña', ar: 'كلمة مرورك' },
  url: { en: 'Playlist URL', fr: 'URL de la playlist', es: 'URL de la lista', ar: 'رابط قائمة التشغيل' },
  badAddress: {
    en: 'Must start with http:// or https://',
    fr: 'Doit commencer par http:// ou https://',
    es: 'Debe empezar por http:// o https://',
    // The schemes are kept left to right inside the sentence.
    ar: 'يجب أن يبدأ بـ \u2066http://\u2069 أو \u2066https://\u2069',
  },
}

const texts = defineTexts({
  name: { en: 'Playlist name', fr: 'Nom de la playlist', es: 'Nombre de la lista', ar: 'اسم قائمة التشغيل' },
  xtreamNameHint: { en: 'My provider', fr: 'Mon fournisseur', es: 'Mi proveedor', ar: 'مزوّدي' },
  m3uNameHint: { en: 'My playlist', fr: 'Ma playlist', es: 'Mi lista', ar: 'قائمتي' },
  ...connectionTexts,
  advanced: { en: 'Advanced', fr: 'Avancé', es: 'Avanzado', ar: 'متقدم' },
  epgUrl: {
    en: 'EPG URL (optional)',
    fr: 'URL EPG (facultatif)',
    es: 'URL de EPG (opcional)',
    ar: 'رابط EPG (اختياري)',
  },
})
