import { chromium, type Browser, type Page } from 'playwright-core'
import { findOnlyReachable } from '../../tools/reachable.ts'
import { findTestBrowser } from '../../tools/system_packages.mjs'
import { startBuiltGallery } from './server.ts'

export interface GalleryBrowser {
  /** Opens a gallery page: `open('lists', { device: 'phone', dir: 'rtl' })`. Errors of the page fail the test. */
  open(name: string, options?: Record<string, string>): Promise<Page>
  close(): Promise<void>
}

const sizes: Record<string, { width: number; height: number }> = {
  television: { width: 1920, height: 1080 },
  tablet: { width: 1024, height: 768 },
  phone: { width: 412, height: 892 },
}

/**
 * Starts a real Chromium with the gallery, for tests that press keys and for screenshots. Call it once in each test
 * file.
 */
export async function openGalleryBrowser(): Promise<GalleryBrowser> {
  const gallery = await startBuiltGallery()
  const browser: Browser = await chromium.launch({ executablePath: findTestBrowser() })
  const errors: Error[] = []
  return {
    async open(name, { device = 'television', ...options } = {}) {
      const page = await browser.newPage({ viewport: sizes[device]!, hasTouch: device !== 'television' })
      // Loading may take long, since machines that run tests are busy.
      page.setDefaultNavigationTimeout(90_000)
      page.on('pageerror', (error) => errors.push(error))
      // Errors in the console, such as those that React reports, fail the test too. Only pictures may fail to load.
      page.on('console', (message) => {
        if (message.type() === 'error' && !message.text().startsWith('Failed to load'))
          errors.push(new Error(message.text()))
      })
      const query = new URLSearchParams({ page: name, device, ...options })
      await page.goto(`${gallery.address}?${query}`)
      await page.locator('#root > *').first().waitFor()
      return findOnlyReachable(page)
    },
    async close() {
      await browser.close()
      await gallery.close()
      if (errors.length > 0) throw errors[0]
    },
  }
}

export const focusedText = (page: Page) => page.locator('[data-focused]').last().innerText()
