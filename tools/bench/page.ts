/** Runs in Chromium, on the same port as the real page, and measures what arrives there. */
import type { ListedChannel } from '../../src/database/channel_dao.ts'
import { connectToHost } from '../../src/platform/page/connection.ts'
import { timed } from './row.ts'

const { database } = await connectToHost()

/** The longest time in which the page could do nothing else, while the work ran. */
async function longestBlock(work: () => Promise<unknown>): Promise<number> {
  const { port1, port2 } = new MessageChannel()
  let last = performance.now()
  let longest = 0
  port1.onmessage = () => {
    const now = performance.now()
    longest = Math.max(longest, now - last)
    last = now
    port2.postMessage(0)
  }
  port2.postMessage(0)
  await work()
  await new Promise((resolve) => setTimeout(resolve, 20))
  port1.close()
  return longest
}

/** Watches the list of channels. `next` resolves with the list after its next change. */
function watchChannels(playlistId: number) {
  let arrived = Promise.withResolvers<ListedChannel[]>()
  const stop = database.channels.listVisibleChannels.watch(
    [playlistId],
    (rows) => arrived.resolve(rows),
    (error) => arrived.reject(error),
  )
  return {
    stop,
    current: () => arrived.promise,
    next() {
      arrived = Promise.withResolvers()
      return arrived.promise
    },
  }
}

const bench = {
  allRows: (playlistId: number) => timed(() => database.channels.listVisibleChannels(playlistId)),
  blockByRows: (playlistId: number) => longestBlock(() => database.channels.listVisibleChannels(playlistId)),

  /**
   * Measures how long it takes until the watched list shows a toggled favourite, and how long it would take to read
   * every row again.
   */
  async favourite(playlistId: number) {
    const list = watchChannels(playlistId)
    const rows = await list.current()
    const channel = rows[Math.floor(rows.length / 2)]!
    await new Promise((resolve) => setTimeout(resolve, 1500)) // the watcher's pause after its first run
    const changed = await timed(async () => {
      const next = list.next()
      await Promise.all([database.channels.setFavorite(channel.id, !channel.isFavorite), next])
    })
    list.stop()
    const whole = await timed(async () => {
      await database.channels.setFavorite(channel.id, channel.isFavorite)
      await database.channels.listVisibleChannels(playlistId)
    })
    return { changed, whole }
  },
}
export type Bench = typeof bench
Object.assign(globalThis, { bench })
