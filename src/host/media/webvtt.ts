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
    // The text of a subtitle may hold empty lines, too.
    return text.split(/\n\n(?=[\d:.]+ --> )/).flatMap((block) => {
      const [, from, to, shown] = /^([\d:.]+) --> ([\d:.]+)(?: .*)?\n([^]+)/m.exec(block) ?? []
      return shown ? [{ fromSeconds: secondsOf(from!), toSeconds: secondsOf(to!), text: markupOf(shown) }] : []
    })
  }
}

/**
 * Turns a text of ffmpeg's into one for the browser. ffmpeg writes each "<" as it is, and the browser would take what
 * follows for a tag. Only the tags that subtitles may have stay: the browser ignores those for fonts. "\h" is a space at
 * which no line breaks.
 */
const markupOf = (text: string) =>
  text
    .trimEnd()
    .replaceAll(/<(?!\/?(?:[biu]|font(?: [^<>]*)?)>)/gi, '&lt;')
    .replaceAll(String.raw`\h`, '&nbsp;')

const secondsOf = (time: string) => time.split(':').reduce((seconds, part) => seconds * 60 + Number(part), 0)
