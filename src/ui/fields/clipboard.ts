import { provider } from '../../core/state/container.ts'

/** Plain text, empty when there is none. Fails where the browser doesn't allow it. */
export const readClipboard = provider('readClipboard', () => () => navigator.clipboard.readText())
