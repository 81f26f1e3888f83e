import { expect, test } from 'vitest'
import { redactErrorText, redactLogLine } from '../core/log/redaction.ts'
import { parseChannelNameTags } from '../core/text/channel_name_tags.ts'
import { decodeEntities } from '../core/text/entities.ts'
import { foldForSearch } from '../core/text/fold.ts'
import { rankName } from '../core/text/searched_name.ts'
import { cleanTitle } from '../core/text/title.ts'
import { classifyM3uEntry } from '../features/catalogue/data/m3u_content.ts'
import { readVodInfo } from '../features/catalogue/data/xtream_details.ts'
import { spokenFailure } from './media/refusal.ts'
import { WebvttReader } from './media/webvtt.ts'

/**
 * How long each text is. A regular expression that starts anew at each letter, and reads to the end each time, takes
 * many seconds for so many letters.
 */
const length = 100_000
const units = ['a', '1', '1:', '1: ', 'x ', '(', '[a', '&', '/', ' - ']

test.each<[string, (text: string) => unknown]>([
  ['a title', cleanTitle],
  ["a channel's name", parseChannelNameTags],
  ['a name for the search', foldForSearch],
  ['a name that is searched', (name) => ['a', '1', 'x x', '1 a'].map((text) => rankName(text, name))],
  ['a text with references', decodeEntities],
  [
    'an entry of a list',
    (name) => classifyM3uEntry({ name, streamUrl: `http://tv.test/${name}`, groupTitle: name } as never),
  ],
  ["a film's length", (duration) => readVodInfo({ info: { duration } })],
  ['subtitles', (text) => new WebvttReader().read(`${text}\n`)],
  ['the time of a subtitle', (text) => new WebvttReader().read(`0:01 --> ${text}\n`)],
  ['the reason why a stream fails', spokenFailure],
  ['a line of the log', redactLogLine],
  ['the text of an error', redactErrorText],
])(
  'however long it is, %s is read in no time',
  (_, read) => {
    for (const unit of units) expect(() => read(unit.repeat(length / unit.length))).not.toThrow()
  },
  5_000,
)
