/**
 * The platform brings up an on-screen keyboard of its own when a text field gets the browser's focus, as phones do.
 * Where it does, ours stays away and the fields ask for theirs.
 */
export const hasPlatformKeyboard: boolean = false
