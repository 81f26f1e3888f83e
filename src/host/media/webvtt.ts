export interface Subtitle {
  fromSeconds: number
  toSeconds: number
  text: string
}

/** Subtitles out of a WebVTT text that arrives in pieces. */
export class WebvttReader {
  readonly #found: (subtitle: Subtitle) => void
  #rest = ''

  constructor(found: (subtitle: Subtitle) => void) {
    this.#found = found
  }

  read(piece: string) {
    const blocks = (this.#rest + piece).split('\n\n')
    this.#rest = blocks.pop()!
    for (const block of blocks) {
      const [, from, to, text] = /([\d:.]+) --> ([\d:.]+).*\n([^]+)$/.exec(block) ?? []
      if (text) this.#found({ fromSeconds: secondsOf(from!), toSeconds: secondsOf(to!), text })
    }
  }
}

const secondsOf = (time: string) => time.split(':').reduce((seconds, part) => seconds * 60 + Number(part), 0)
