import { mkdir, mkdtemp } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium, type Browser, type BrowserContextOptions } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { seedChannels } from '../../tools/seed.ts'
import { ensurePage } from '../../tools/setup.mjs'
import { findChromium } from '../../tools/system_packages.mjs'
import { openConnection } from '../platform/node/open_database.ts'
import { startHost, type Host } from './host.ts'

const pageFolder = fileURLToPath(new URL('../../dist', import.meta.url))
const key = 'test-key'
let browser: Browser
let home: string
let host: Host

beforeAll(async () => {
  await ensurePage()
  home = await mkdtemp(join(tmpdir(), 'qorvane-program-'))
  await mkdir(join(home, 'documents'))
  const connection = await openConnection(join(home, 'documents', 'qorvane.sqlite'), 'write')
  seedChannels(connection, 2000)
  connection.close()
  host = await startHost({ home, port: 0, key, pageFolder })
  browser = await chromium.launch({ executablePath: findChromium() })
})
afterAll(async () => {
  await browser.close()
  await host.close()
})

async function openPage(options?: BrowserContextOptions) {
  const page = await browser.newPage({ viewport: { width: 1280, height: 720 }, ...options })
  await page.goto(`http://127.0.0.1:${host.port}/live?key=${key}`)
  return page
}

test('a channel renamed by a worker shows in the open list by itself', async () => {
  const page = await openPage()
  await page.getByText('FR | Sport 2 HD').waitFor()
  const worker = host.startWorker(new URL('./rename_channel.fixture.ts', import.meta.url), {
    name: 'Renamed by a worker',
  })
  await page.getByText('Renamed by a worker').waitFor()
  await worker.terminate()
})

test('the page comes back after its host has died', async () => {
  const page = await openPage()
  await page.locator('[data-focused]').waitFor()
  await page.evaluate(() => Object.assign(globalThis, { before: true }))
  const { port } = host
  await host.close()
  await page.getByText('One moment').waitFor()
  host = await startHost({ home, port, key, pageFolder })
  await page.locator('[data-focused]').waitFor()
  expect(await page.evaluate(() => 'before' in globalThis)).toBe(false)
})

test('a second page takes over, and the first one can take back', async () => {
  const first = await openPage()
  await first.locator('[data-focused]').waitFor()
  const second = await openPage()
  await second.locator('[data-focused]').waitFor()
  await first.getByText('open in another window').waitFor()
  await first.keyboard.press('Enter')
  await first.locator('[data-focused]').waitFor()
  await second.getByText('open in another window').waitFor()
})

for (const { locale, title } of [
  { locale: 'en-GB', title: 'Something went wrong' },
  { locale: 'fr-CA', title: 'Un problème est survenu' },
  { locale: 'es-MX', title: 'Algo ha salido mal' },
  { locale: 'ar-EG', title: 'حدث خطأ ما' },
])
  test(`an error that nobody caught replaces the page, in ${locale}`, async () => {
    const page = await openPage({ locale })
    await page.locator('[data-focused]').waitFor()
    await page.evaluate(() => void setTimeout(() => Promise.reject(new Error('nobody catches this'))))
    await page.getByText(title).waitFor()
    expect(await page.locator('[data-focused]').count()).toBe(0)
  })
