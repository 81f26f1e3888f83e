/*
 * Opens a film in a real browser window on a managed screen, floats its picture, and measures on
 * the screen itself that the small window stays visible over the maximized browser. Then it closes
 * the small window with the mouse and checks that the film still advances in the page.
 */
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startProvider } from '../../../../tools/provider/provider.ts'
import { seedChannels } from '../../../../tools/seed.ts'
import { findChromium, hasManagedScreen } from '../../../../tools/system_packages.mjs'
import { TestWindow } from '../../../host/test_window.ts'
import { insertMovies } from '../../../database/fixture_rows.ts'
import { openConnection } from '../../../platform/node/open_database.ts'

// Needs a screen with a window manager and an installed Chromium, and is skipped where either is
// absent.
test.skipIf(!hasManagedScreen() || !findChromium())(
  'picture in picture stays above other windows; when it is closed, the picture plays on in the page',
  async () => {
    const provider = await startProvider()
    onTestFinished(() => provider.close())
    // The button exists in the narrow layout only, hence a phone.
    const window = await TestWindow.open('en_US', { device: 'phone', isManaged: true })
    onTestFinished(() => window.close())
    const { page } = window
    const connection = await openConnection(join(window.home, 'documents', 'qorvane.sqlite'), 'write')
    const film = { title: 'Film', providerStreamId: '1', streamUrl: `${provider.address}/movie/demo/demo/1.mkv` }
    insertMovies(connection, [{ ...film, playlistId: seedChannels(connection, 1) }])
    connection.close()
    await page.goto(new URL('/player/vod/1/1', page.url()).href)
    const isPlaying = () =>
      page.evaluate(async () => {
        // Compares two positions 300 ms apart, because a stalled video can say it isn't paused. A
        // position of 0 counts as not playing.
        const video = document.querySelector('video')
        const before = video?.currentTime ?? 0
        await new Promise((resolve) => setTimeout(resolve, 300))
        return before > 0 && video!.currentTime > before
      })
    await expect.poll(isPlaying).toBe(true)
    await page.getByRole('button', { name: 'Picture in picture' }).click()
    await page.waitForFunction(() => document.pictureInPictureElement)

    const browser = await page.context().newCDPSession(page)
    const { windowId } = await browser.send('Browser.getWindowForTarget')
    await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'maximized' } })
    // The small window has a fifth of the screen's width and height.
    await expect.poll(() => window.coveredShare()).toBeGreaterThan(0.03)
    const isAfloat = () => page.evaluate(() => document.pictureInPictureElement !== null)
    const close = async () => {
      // Clicks only while the small window is open, then reads the state anew, so the poll can
      // repeat the click until one has worked.
      if (await isAfloat()) window.click('Picture in picture', 300, 20)
      return isAfloat()
    }
    // The small window shows its close button only while the mouse is over it.
    await expect.poll(close, { interval: 1000 }).toBe(false)
    await expect.poll(isPlaying).toBe(true)
  },
)
