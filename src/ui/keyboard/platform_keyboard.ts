/**
 * Whether the platform opens an on-screen keyboard of its own when a text field gets the browser's focus, as phones do.
 * Our keyboard then stays closed, and the fields ask for the platform's.
 */
export const hasPlatformKeyboard: boolean = false
