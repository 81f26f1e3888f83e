import type { Page } from 'playwright-core'
import type { DevicePerfTier } from '../../src/core/device/perf_tier.ts'
import { channelsOf, launch, realPage, startProgram } from './page_rows.ts'
import { seedGuide, seedTitles } from '../seed.ts'
import { AccessObjects } from '../../src/database/access_objects.ts'
import { timed, type BenchRow } from './row.ts'

/** How the program rates a machine whose processor is 6 times slower. */
const slow = 'low'

/** Starts the program with 50,000 channels in 500 categories, and a programme on each. */
async function startLiveTv() {
  const { address, connection, playlistId, close } = await startProgram(realPage, { categoryCount: 500, tier: slow })
  connection.run("INSERT INTO epg_channels (playlist_id, provider_channel_id, display_names) VALUES (?, 'all', '[]')", [
    playlistId,
  ])
  const start = Math.floor(Date.now() / 1000) - 1800
  connection.run(
    `INSERT INTO epg_programs (playlist_id, epg_channel_id, provider_channel_id, start, stop, title)
     SELECT playlist_id, (SELECT max(id) FROM epg_channels), provider_stream_id, ?, ?, 'On now ' || id FROM channels
     WHERE playlist_id = ?`,
    [start, start + 7200, playlistId],
  )
  return { address: channelsOf(address), close }
}

/** Starts the program with 100,000 films in 500 categories, and as many series. */
async function startFilms() {
  const { address, connection, playlistId, close } = await startProgram(realPage, { tier: slow })
  seedTitles(connection, playlistId, 100_000, 500)
  return { address: address.replace('/?', '/vod?'), close }
}

async function startHome() {
  const { address, close } = await startFilms()
  return { address: address.replace('/vod?', '/home?'), close }
}

/** Starts the program with 10,000 channels that have programmes all day. */
async function startGuide(tier: DevicePerfTier = slow) {
  const { address, connection, playlistId, close } = await startProgram(realPage, { tier })
  connection.run('DELETE FROM channels WHERE sort_order >= 10000')
  // Two days ahead: in the evening, today's programmes alone would end on the guide's first page.
  seedGuide(connection, playlistId, { daysAhead: 2 })
  return { address: address.replace('/?', '/epg-grid?channel=100&'), close }
}

/** Starts the program with 1,000 recordings, half of which say that a part is missing. */
async function startRecordings() {
  const { address, connection, close } = await startProgram(realPage, { tier: slow })
  connection.run(`
    INSERT INTO recordings (playlist_id, channel_name_at_record_time, program_title_at_record_time, status, error_message,
        file_path, file_size_bytes, scheduled_start_at, scheduled_end_at, source_kind, source_key, category_metadata_known)
      SELECT playlist_id, name, 'Programme ' || id, 'completed', iif(id % 2, 'partial_gap', NULL), 'recordings/' || id || '.ts',
        1e9, 0, 3600, 'm3u', stream_url, 1
      FROM channels ORDER BY id LIMIT 1000`)
  return { address: address.replace('/?', '/recordings?'), close }
}

/** Starts the program with 5,000 playlists, as many as a portal may send. */
async function startPlaylists() {
  const { address, connection, close } = await startProgram(realPage, { tier: slow })
  connection.run(`
    INSERT INTO playlists (name, kind, host, username, password, user_agent, created_at, updated_at, last_refreshed_at,
        epg_last_refreshed_at)
      SELECT 'Playlist ' || id, 'xtream', 'http://127.0.0.1:9', 'demo', 'demo', 'VLC', unixepoch(), unixepoch(), unixepoch(),
        unixepoch()
      FROM channels ORDER BY id LIMIT 5000`)
  return { address: address.replace('/?', '/playlists?'), close }
}

type Start = () => Promise<{ address: string; close: () => Promise<void> }>

async function openPage(address: string) {
  const browser = await launch()
  const page = await browser.newPage({ viewport: { width: 1920, height: 1080 } })
  await page.goto(address)
  await page.locator('[data-focused]').first().waitFor()
  return page
}

async function openSlowPage(address: string) {
  const page = await openPage(address)
  const session = await page.context().newCDPSession(page)
  await session.send('Emulation.setCPUThrottlingRate', { rate: 6 })
  return page
}

type Steps = Partial<Record<Arrow, number>>

/** Measures from a key press to the next frame. Of several keys, the one with the highest median counts. */
const keyRow = (what: string, steps: Steps, start: Start, first?: Arrow): BenchRow => ({
  name: `key: press to the next frame, ${what}, processor 6 x slower`,
  goal: 33,
  unit: 'ms',
  async prepare() {
    const { address, close } = await start()
    const page = await openSlowPage(address)
    if (first) await page.keyboard.press(`Arrow${first}`)
    await timeKeys(page)
    return runsOf(page, close, steps, medianOf)
  },
})

/**
 * Measures how long the page's main thread works for a key press, before the frame and after it. Of several keys, the
 * one with the highest mean counts. Only the thread's own processor time is taken, and multiplied by six, so other
 * programs on this machine hardly change the result.
 */
const workRow = (what: string, steps: Steps, start: Start, first?: Arrow): BenchRow => ({
  name: `work: main thread for a key press, ${what}, processor 6 x slower`,
  goal: 40,
  unit: 'ms',
  async prepare() {
    const { address, close } = await start()
    const page = await openPage(address)
    if (first) await page.keyboard.press(`Arrow${first}`)
    // Waits until the page has finished opening.
    await page.waitForTimeout(3000)
    return runsOf(page, close, steps, workOf)
  },
})

const runsOf = (
  page: Page,
  close: () => Promise<void>,
  steps: Steps,
  measure: (page: Page, key: string, count: number) => Promise<number>,
) => ({
  async run() {
    const found: number[] = []
    for (const [key, count] of Object.entries(steps)) found.push(await measure(page, `Arrow${key}`, count))
    return Math.max(...found)
  },
  async close() {
    await page.context().browser()!.close()
    await close()
  },
})

interface TraceEvent {
  name: string
  pid: number
  tid: number
  /** The thread's own time in microseconds. */
  tdur?: number
  args: { data?: { type?: string } }
}

async function workOf(page: Page, key: string, count: number): Promise<number> {
  const browser = page.context().browser()!
  await browser.startTracing(page, { categories: ['devtools.timeline', 'toplevel'] })
  for (let i = 0; i < count; i++) {
    await page.keyboard.press(key)
    await page.waitForTimeout(60)
  }
  const { traceEvents } = JSON.parse(String(await browser.stopTracing())) as { traceEvents: TraceEvent[] }
  const main = traceEvents.find(({ args }) => args.data?.type === 'keydown')!
  const tasks = traceEvents.filter(
    ({ name, pid, tid }) => name === 'ThreadControllerImpl::RunTask' && pid === main.pid && tid === main.tid,
  )
  return (6 * tasks.reduce((sum, { tdur = 0 }) => sum + tdur, 0)) / 1000 / count
}

type Arrow = 'Down' | 'Right' | 'Up' | 'Left'
declare const times: number[]

const timeKeys = (page: Page) =>
  page.evaluate(() => {
    const times: number[] = []
    Object.assign(globalThis, { times })
    window.addEventListener(
      'keydown',
      () => {
        const pressedAt = performance.now()
        requestAnimationFrame(() => {
          const { port1, port2 } = new MessageChannel()
          port1.onmessage = () => times.push(performance.now() - pressedAt)
          port2.postMessage(0)
        })
      },
      { capture: true },
    )
  })

async function medianOf(page: Page, key: string, count: number, pauseMs = 30): Promise<number> {
  await page.evaluate(() => void (times.length = 0))
  for (let i = 0; i < count; i++) {
    await page.keyboard.press(key)
    await page.waitForTimeout(pauseMs)
  }
  const all = await page.evaluate(() => times)
  return all.sort((a, b) => a - b)[Math.floor(all.length / 2)]!
}

/** Measures from a key press in the column of categories to the first rows of the next category. */
const categoryRow: BenchRow = {
  name: 'category: another one of 500 with 50,000 channels, press to first rows, processor 6 x slower',
  goal: 66,
  unit: 'ms',
  async prepare() {
    const { address, close } = await startLiveTv()
    const page = await openSlowPage(address)
    const rows = page.getByRole('list').nth(1)
    await rows.getByText('On now').first().waitFor()
    await rows.evaluate((list) => {
      const times: number[] = []
      Object.assign(globalThis, { times })
      let pressedAt = 0
      window.addEventListener('keydown', () => (pressedAt = performance.now()), { capture: true })
      const changed = new MutationObserver(() => {
        if (pressedAt === 0) return
        const since = pressedAt
        pressedAt = 0
        requestAnimationFrame(() => setTimeout(() => times.push(performance.now() - since)))
      })
      changed.observe(list, { subtree: true, characterData: true, childList: true })
    })
    return {
      run: () => medianOf(page, 'ArrowDown', 30, 300),
      async close() {
        await page.context().browser()!.close()
        await close()
      },
    }
  },
}

/** Measures from the end of the wait after a typed word to its results, and compares that with the bare queries. */
const searchRow: BenchRow = {
  name: 'search: a word in 50,000 channels and 200,000 titles / bare queries',
  goal: 1.2,
  async prepare() {
    const { address, connection, playlistId, close } = await startProgram(realPage)
    seedTitles(connection, playlistId, 100_000, 500)
    const { search } = new AccessObjects(connection)
    const browser = await launch()
    const page = await browser.newPage()
    await page.goto(address.replace('/?', '/search?'))
    const field = page.locator('input')
    return {
      async run() {
        const bareMs = await timed(async () => {
          search.searchChannels(playlistId, 'news', [])
          search.searchMovies(playlistId, 'news', [])
          search.searchSeries(playlistId, 'news', [])
        })
        await field.fill('')
        await page.getByRole('heading', { level: 2, name: /\(/ }).waitFor({ state: 'detached' })
        const shown = page.evaluate(
          () =>
            new Promise<number>((resolve) => {
              const typed = () => {
                const typedAt = performance.now()
                const changed = new MutationObserver(() => {
                  if (![...document.querySelectorAll('h2')].some((title) => title.textContent.includes('('))) return
                  changed.disconnect()
                  resolve(performance.now() - typedAt - 300)
                })
                changed.observe(document.body, { subtree: true, childList: true })
              }
              document.querySelector('input')!.addEventListener('input', typed, { once: true })
            }),
        )
        await field.fill('news')
        return (await shown) / bareMs
      },
      async close() {
        await browser.close()
        await close()
      },
    }
  },
}

/** Measures the longest block of the page while the guide goes on by three hours, and back. */
const guidePageRow: BenchRow = {
  name: 'block: longest page block while the guide turns its page',
  goal: 12,
  unit: 'ms',
  async prepare() {
    const { address, close } = await startGuide('medium')
    const browser = await launch()
    const page = await browser.newPage({ viewport: { width: 1920, height: 1080 } })
    await page.goto(address)
    await page.locator('[data-air][data-focused]').waitFor()
    await page.evaluate(() => {
      const { port1, port2 } = new MessageChannel()
      let before = performance.now()
      Object.assign(globalThis, { times: [0] })
      port1.onmessage = () => {
        const now = performance.now()
        times[0] = Math.max(times[0]!, now - before)
        before = now
        port2.postMessage(0)
      }
      port2.postMessage(0)
    })
    return {
      async run() {
        await page.evaluate(() => void (times[0] = 0))
        for (const key of ['ArrowRight', 'ArrowLeft']) {
          const axis = await page.getByText('Channels').locator('..').textContent()
          while (axis === (await page.getByText('Channels').locator('..').textContent())) {
            await page.keyboard.press(key)
            await page.waitForTimeout(100)
          }
        }
        return page.evaluate(() => times[0]!)
      },
      async close() {
        await browser.close()
        await close()
      },
    }
  },
}

export const keyRows: BenchRow[] = [
  keyRow('50,000 channels', { Down: 60 }, startLiveTv, 'Right'),
  keyRow('500 categories of channels', { Down: 60 }, startLiveTv),
  categoryRow,
  // Each run ends where it began.
  keyRow('guide of 10,000 channels', { Down: 30, Right: 6, Up: 30, Left: 6 }, startGuide),
  guidePageRow,
  keyRow('1,000 recordings', { Down: 60, Up: 60 }, startRecordings),
  keyRow('5,000 playlists', { Down: 60, Up: 60 }, startPlaylists),
  keyRow('home', { Right: 3, Left: 3, Down: 1, Up: 1 }, startHome),
  searchRow,
  keyRow('500 rails of films', { Down: 20, Right: 20, Left: 20, Up: 20 }, startFilms, 'Right'),
  workRow('50,000 channels', { Down: 30, Up: 30 }, startLiveTv, 'Right'),
  workRow('500 rails of films', { Down: 20, Right: 20, Left: 20, Up: 20 }, startFilms, 'Right'),
  workRow('home', { Right: 3, Left: 3, Down: 1, Up: 1 }, startHome),
  workRow('guide of 10,000 channels', { Down: 30, Right: 6, Up: 30, Left: 6 }, startGuide),
]
