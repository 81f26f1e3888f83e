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
      return shown ? [{ fromSeconds: secondsOf(from!), toSeconds: secondsOf(to!), text: shown.trimEnd() }] : []
    })
  }
}

const secondsOf = (time: string) => time.split(':').reduce((seconds, part) => seconds * 60 + Number(part), 0)
