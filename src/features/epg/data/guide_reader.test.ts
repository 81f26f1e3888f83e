import { expect, test } from 'vitest'
import { textPieceBytes } from '../../../core/text/arriving_text.ts'
import { readGuideFeed } from './guide_reader.ts'

function read(...chunks: Buffer[]) {
  const feed = (async function* () {
    yield* chunks
  })()
  return Array.fromAsync(readGuideFeed(feed, { source: 'guide', channelIds: new Set(['1']) }, (packed) => packed))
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
