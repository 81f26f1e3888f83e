import { sendableError } from '../../../core/errors/error_data.ts'

export const apiErrorCodes = [
  'device_id_invalid',
  'rate_limited',
  'app_update_required',
  'server_error',
  'device_revoked',
  'portal_key_missing',
  'portal_key_invalid',
  'playlist_not_found',
  'playlist_reseller_managed',
  'playlist_cap_reached',
  'playlist_validation_failed',
  'playlist_locked',
  'gone',
  'payload_too_large',
  'unknown',
] as const
type ApiErrorCode = (typeof apiErrorCodes)[number]

/** The portal answered with an error, or with something that can't be read. */
export class PortalApiException extends Error {
  static {
    sendableError('PortalApiException', this)
  }
  readonly code: ApiErrorCode
  readonly status: number

  constructor(code: ApiErrorCode, status: number) {
    super(code)
    this.code = code
    this.status = status
  }
}

/** The portal has refused a playlist because of its details, such as the address. */
export class PortalContentRefusedException extends Error {
  static {
    sendableError('PortalContentRefusedException', this)
  }
}

/** The portal sent no complete answer in time. */
export class PortalTooSlow extends Error {
  static {
    sendableError('PortalTooSlow', this)
  }
}

/** The portal has given this device no key, so nothing can be asked. */
export class NoPortalKeyException extends Error {
  static {
    sendableError('NoPortalKeyException', this)
  }
}

/** The portal has given a new key, and this device can't keep it. */
export class PortalKeyNotStored extends Error {
  static {
    sendableError('PortalKeyNotStored', this)
  }
}

/** A playlist has changed on the web, and its content couldn't be loaded: the cause tells why. */
export class PortalPlaylistNotLoaded extends Error {
  static {
    sendableError('PortalPlaylistNotLoaded', this)
  }
  readonly playlistName: string

  constructor(playlistName: string, cause: unknown) {
    super('its content could not be loaded', { cause })
    this.playlistName = playlistName
  }
}
