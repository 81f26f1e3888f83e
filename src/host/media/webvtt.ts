export interface Subtitle {
  fromSeconds: number
  toSeconds: number
  text: string
}

/** Reads subtitles out of ffmpeg's WebVTT. A piece that ends with a line break ends with a whole subtitle. */
export class WebvttReader {
  #rest = ''

  read(piece: string): Subtitle[] {
    const text = this.#rest + piece
    this.#rest = text.endsWith('\n') ? '' : text
    if (this.#rest !== '') return []
    return text.split(/\n{2,}/).flatMap((block) => {
      const [, from, to, shown] = /^([\d:.]+) --> ([\d:.]+)(?: .*)?\n([^]+)/m.exec(block) ?? []
      return shown ? [{ fromSeconds: secondsOf(from!), toSeconds: secondsOf(to!), text: escaped(shown.trimEnd()) }] : []
    })
  }
}

/**
 * Escapes each "<" that begins no tag. ffmpeg writes it as it is, and the browser would leave out the text behind it. Tags
 * for fonts, which some films hold, stay tags: the browser ignores them.
 */
const escaped = (text: string) => text.replaceAll(/<(?!\/?(?:[biu]|font(?: [^<>]*)?)>)/gi, '&lt;')

const secondsOf = (time: string) => time.split(':').reduce((seconds, part) => seconds * 60 + Number(part), 0)
