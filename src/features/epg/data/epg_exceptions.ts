import { sendableError } from '../../../core/errors/error_data.ts'

/** A guide couldn't be had. The playlist works without it. Any other error in a refresh is a fault of ours. */
export abstract class EpgException extends Error {}

/** The feed couldn't be fetched, or was empty. */
export class EpgFetchException extends EpgException {
  static {
    sendableError('EpgFetchException', this)
  }
  readonly status: number | null

  constructor(message: string, { status = null, cause }: { status?: number | null; cause?: unknown } = {}) {
    super(message, { cause })
    this.status = status
  }
}

/** The playlist names no guide, and the user has added none. */
export class NoGuideSource extends EpgFetchException {
  static {
    sendableError('NoGuideSource', this)
  }
}

export class GuideTooLarge extends EpgFetchException {
  static {
    sendableError('GuideTooLarge', this)
  }
}

/** The feed has programmes for none of the playlist's channels. */
export class NoFittingProgramme extends EpgException {
  static {
    sendableError('NoFittingProgramme', this)
  }
}

/** The feed arrives, but can't be read. */
export class EpgFormatException extends EpgException {
  static {
    sendableError('EpgFormatException', this)
  }
}
