import { isDiskFull } from '../../../core/errors/disk_full.ts'
import { userMessageForError, type MessageContext } from '../../../core/errors/user_messages.ts'
import {
  M3uNotAPlaylistException,
  XtreamAuthException,
  XtreamFormatException,
  XtreamNetworkException,
  XtreamServerException,
} from '../../catalogue/import_errors.ts'

/** Why a playlist can't be added, or a login not be used, and what the user can do about it. */
export function importFailureMessage(failure: unknown, context: MessageContext): string {
  if (context.language !== 'en') return userMessageForError(failure, context)
  if (failure instanceof XtreamAuthException)
    return 'Provider rejected your credentials. Double-check the username and password.'
  if (failure instanceof M3uNotAPlaylistException)
    return "That link didn't contain a playlist. Check you copied the playlist URL, not the provider's web page."
  if (failure instanceof XtreamServerException) {
    const { status, hint } = failure
    return `Provider responded with ${status === null ? 'an error' : `HTTP ${status}`}. ${serverAdvice[hint]}`
  }
  if (failure instanceof XtreamFormatException)
    return "We couldn't read the provider's response. Make sure the host URL points to a real Xtream Codes server."
  if (failure instanceof XtreamNetworkException) return networkMessage(failure.kind, context)
  if (isDiskFull(failure)) return userMessageForError(failure, context)
  return 'Something went wrong validating these credentials.'
}

const serverAdvice: Record<XtreamServerException['hint'], string> = {
  none: 'Try again later.',
  checkCredentials: 'Check your username and password, then try again.',
  checkHost: "Check the host URL — that address doesn't look like an Xtream Codes server.",
}

function networkMessage(
  kind: XtreamNetworkException['kind'],
  { connectTimeoutSeconds, receiveTimeoutSeconds }: MessageContext,
): string {
  switch (kind) {
    case 'dnsFailure':
      return "Couldn't resolve the provider's address. Your network may be blocking it (ISP DNS block, captive portal, or ad-blocker DNS). We tried a secure DNS fallback and that also failed — try a different network or VPN."
    case 'connectFailure':
      return "Couldn't connect to the provider. Check the host URL, or try a different network — the provider's server may be unreachable from here."
    case 'connectTimeout':
      return `Couldn't connect within ${connectTimeoutSeconds} seconds. Check the host URL — or, if the server is just slow, raise the connect timeout in Settings → Playback.`
    case 'tlsFailure':
      return "Couldn't establish a secure connection to the provider. The certificate may be invalid or your network may be tampering with the connection."
    case 'readTimeout':
      return `The provider's server stopped sending data after ${receiveTimeoutSeconds} seconds. Try again, or raise the read timeout in Settings → Playback.`
    case 'generic':
      return "Couldn't reach the server. Check the host URL and your internet connection."
  }
}
