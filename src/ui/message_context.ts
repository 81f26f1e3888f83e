import { userMessageForError, type MessageContext } from '../core/errors/user_messages.ts'
import { connectTimeoutSetting, receiveTimeoutSetting } from '../core/settings/app_settings.ts'
import { provider } from '../core/state/container.ts'
import { useWatch } from '../core/state/react.tsx'
import { appLanguage } from './language.ts'

/** What the message about an error depends on, such as the language. `userMessageForError` takes it. */
export const messageContext = provider('messageContext', (ref): MessageContext => ({
  language: ref.watch(appLanguage),
  connectTimeoutSeconds: ref.watch(connectTimeoutSetting),
  receiveTimeoutSeconds: ref.watch(receiveTimeoutSetting),
}))

export const useFailureMessage = (error: unknown): string => userMessageForError(error, useWatch(messageContext))
