/** For `className`: leaves out what doesn't apply. */
export const classNames = (...names: (string | false | undefined)[]) => names.filter(Boolean).join(' ')
