/** A mistake of whoever has started a program by hand, such as a wrong option. */
export class Mistake extends Error {}

/** Makes the program tell a mistake in a sentence, in place of a stack trace. */
export function tellMistakes() {
  process.on('uncaughtException', (error: NodeJS.ErrnoException) => {
    const isMistake = error instanceof Mistake || error.code?.startsWith('ERR_PARSE_ARGS')
    console.error(isMistake ? error.message : error)
    process.exit(1)
  })
}

/** Reads the number that was given for `name`, which is an option or a variable. */
export function numberOf(name: string, text: string, largest = Infinity): number {
  const number = Number(text)
  if (/^\d+$/.test(text) && number <= largest) return number
  const range = largest === Infinity ? 'a whole number' : `a number from 0 to ${largest}`
  throw new Mistake(`${name} takes ${range}, not "${text}".`)
}

export const portOf = (name: string, text: string) => numberOf(name, text, 65_535)
