import { expect, test } from 'vitest'
import { fetchGuideFeed } from './guide_feed.ts'
import { readGuideFeed } from './guide_reader.ts'

const megabyte = Buffer.alloc(2 ** 20, `<!--${'x'.repeat(2 ** 16 - 7)}-->`)

for (const { what, packing, count, outcome } of [
  { what: 'as it is sent', packing: '', count: 128, outcome: 'read' },
  { what: 'as it is sent', packing: '', count: 129, outcome: 'GuideTooLarge' },
  { what: 'packed by the server', packing: 'gzip', count: 1024, outcome: 'read' },
  { what: 'packed by the server', packing: 'gzip', count: 1025, outcome: 'GuideTooLarge' },
]) {
  test(`a feed of ${count} MB ${what} gives: ${outcome}`, async () => {
    let sent = 0
    const body = new ReadableStream<Uint8Array>({
      pull(controller) {
        if (sent++ < count) controller.enqueue(megabyte)
        else controller.close()
      },
    })
    const headers = { 'content-encoding': packing }
    const feed = fetchGuideFeed(async ({ url }) => ({ status: 200, headers, url, body }), 'http://host/guide')
    const reading = (async () => {
      for await (const _ of feed);
      return 'read'
    })()
    expect(await reading.catch((error: Error) => error.name)).toBe(outcome)
  })
}

test('a packed file may unpack to more than could be sent', async () => {
  const unpack = async function* () {
    yield Buffer.from('<tv>')
    for (let i = 0; i <= 128; i++) yield megabyte
    yield Buffer.from('</tv>')
  }
  const head = (async function* () {
    yield Buffer.from([0x1f, 0x8b])
  })()
  const guide = readGuideFeed(head, { source: 'guide', channelIds: new Set() }, unpack)
  expect((await Array.fromAsync(guide)).at(-1)).toMatchObject({ isCutOff: false })
})
