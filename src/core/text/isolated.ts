/** Keeps a text in its own reading direction, whatever stands around it. */
export const isolated = (text: string) => `\u2068${text}\u2069`
