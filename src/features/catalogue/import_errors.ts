import { sendableError } from '../../core/errors/error_data.ts'
import type { AccountEnd } from './account_end.ts'
import type { NetworkErrorKind, ServerErrorHint } from '../../core/errors/user_messages.ts'

/** The base of all errors that come from a playlist's source. */
export class PlaylistImportException extends Error {
  static {
    sendableError('PlaylistImportException', this)
  }
}

/** The provider refuses the login. */
export class XtreamAuthException extends PlaylistImportException {
  static {
    sendableError('XtreamAuthException', this)
  }
}

/** The login is right, but its account gives no lists any more. */
export class XtreamAccountEnded extends PlaylistImportException {
  static {
    sendableError('XtreamAccountEnded', this)
  }
  readonly end: AccountEnd

  constructor(end: AccountEnd, cause?: unknown) {
    super(`the account is ${end}`, { cause })
    this.end = end
  }
}

export class XtreamServerException extends PlaylistImportException {
  static {
    sendableError('XtreamServerException', this)
  }
  readonly status: number | null
  readonly hint: ServerErrorHint

  constructor(status: number | null, message: string, hint: ServerErrorHint = 'none') {
    super(message)
    this.status = status
    this.hint = hint
  }
}

/** The answer is not what the provider's interface promises. */
export class XtreamFormatException extends PlaylistImportException {
  static {
    sendableError('XtreamFormatException', this)
  }
}

export class XtreamNetworkException extends PlaylistImportException {
  static {
    sendableError('XtreamNetworkException', this)
  }
  readonly kind: NetworkErrorKind

  constructor(kind: NetworkErrorKind, message: string, cause?: unknown) {
    super(message, { cause })
    this.kind = kind
  }
}

export class M3uNotAPlaylistException extends PlaylistImportException {
  static {
    sendableError('M3uNotAPlaylistException', this)
  }
  readonly reason: 'notPlaylistFormat' | 'noEntries'

  constructor(reason: M3uNotAPlaylistException['reason'], message: string) {
    super(message)
    this.reason = reason
  }
}

export class M3uTooLargeException extends XtreamFormatException {
  static {
    sendableError('M3uTooLargeException', this)
  }
}

/** An Xtream Codes server refuses to serve its account as an M3U list; its player interface may well answer. */
export class M3uXtreamFallbackHint extends XtreamServerException {
  static {
    sendableError('M3uXtreamFallbackHint', this)
  }
}
