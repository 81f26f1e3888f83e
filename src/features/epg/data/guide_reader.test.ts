import { expect, test } from 'vitest'
import { textPieceBytes } from '../../../core/text/arriving_text.ts'
import { readGuideFeed } from './guide_reader.ts'

const read = (...chunks: Buffer[]) => readFor(['1'], ...chunks)

function readFor(channelIds: readonly string[], ...chunks: Buffer[]) {
  const feed = (async function* () {
    yield* chunks
  })()
  return Array.fromAsync(readGuideFeed(feed, { source: 'guide', channelIds: new Set(channelIds) }, (packed) => packed))
}

const titlesOf = async (...chunks: Buffer[]) =>
  (await read(...chunks)).flatMap(({ programmes }) => programmes.map(({ title }) => title))

test.each(['latin1', 'utf8'] as const)('%s letters where a long feed is read in pieces', async (encoding) => {
  const start = '<?xml version="1.0" encoding="ISO-8859-1"?><tv>'
  const programme = '<programme start="20300101200000" channel="1"><title>'
  for (let place = -3; place <= 1; place++) {
    const blanks = ' '.repeat(textPieceBytes + place - start.length - programme.length)
    const feed = Buffer.from(`${start}${blanks}${programme}Été à Málaga</title></programme></tv>`, encoding)
    expect(await titlesOf(feed)).toEqual(['Été à Málaga'])
    expect(await titlesOf(feed.subarray(0, 1000), feed.subarray(1000))).toEqual(['Été à Málaga'])
  }
})

test('of 200,000 channels that the playlist has not, most are left out', async () => {
  const others = Array.from({ length: 200_000 }, (_, i) => `<channel id="x${i}"/>`)
  const batches = await read(Buffer.from(`<tv>${others.join('')}<channel id="1"/></tv>`))
  const ids = batches.flatMap(({ channels }) => channels.map(({ id }) => id))
  expect(ids.length).toBeLessThan(100_000)
  expect(ids.at(-1)).toBe('1')
})

test.each([
  { listed: ['One.tv'], guide: ['one.TV'], found: ['One.tv from one.TV'] },
  { listed: [' one.tv '], guide: ['one.tv'], found: [' one.tv  from one.tv'] },
  { listed: ['one.tv'], guide: ['one .tv', 'one', ' '], found: [] },
  { listed: ['one.tv', 'ONE.tv'], guide: ['one.tv'], found: ['one.tv from one.tv', 'ONE.tv from one.tv'] },
  { listed: ['one.tv'], guide: ['ONE.tv', 'one.tv'], found: ['one.tv from one.tv'] },
  { listed: ['one.tv', 'ONE.tv'], guide: ['ONE.tv', 'one.tv'], found: ['ONE.tv from ONE.tv', 'one.tv from one.tv'] },
])('a playlist with $listed and a guide with $guide', async ({ listed, guide, found }) => {
  const channels = guide.map((id) => `<channel id="${id}"/>`)
  const programmes = guide.map(
    (id) => `<programme start="20300101200000" channel="${id}"><title>${id}</title></programme>`,
  )
  const batches = await readFor(listed, Buffer.from(`<tv>${channels.join('')}${programmes.join('')}</tv>`))
  expect(
    batches.flatMap((batch) => batch.programmes.map(({ channelId, title }) => `${channelId} from ${title}`)),
  ).toEqual(found)
  const named = new Set(batches.flatMap((batch) => batch.channels.map(({ id }) => id)))
  for (const one of found) expect(named).toContain(one.split(' from ')[0])
})
