import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startProvider } from '../../../tools/provider/provider.ts'
import { findChromium, hasVirtualScreen } from '../../../tools/system_packages.mjs'
import { TestWindow } from '../test_window.ts'

test.skipIf(!hasVirtualScreen() || !findChromium())(
  "the window speaks the system's language and shows the page alone, also when an account was added",
  async () => {
    const provider = await startProvider({ channels: 10, movies: 0, series: 0 })
    onTestFinished(() => provider.close())
    const window = await TestWindow.open('fr_FR')
    onTestFinished(() => window.close())
    const { page } = window
    const press = (name: string) => page.getByRole('button', { name }).click()
    await page.goto(new URL('/playlists', page.url()).href)
    await press('Ajouter ta première playlist')
    await press('Xtream Codes')
    for (const [field, text] of Object.entries({
      xtream_name: 'TV',
      xtream_host: provider.address,
      xtream_user: provider.username,
      xtream_pass: provider.password,
    })) {
      await page.locator(`input[name=${field}]`).fill(text)
    }
    await press('Ajouter une playlist')
    await press('Terminé')
    // Chromium takes the login for accepted when its page is left, and might offer to keep it.
    await page.keyboard.press('Escape')
    await page.waitForURL(({ pathname }) => pathname !== '/playlists')
    await page.locator('[data-focused]').filter({ hasText: 'Films' }).waitFor()
    await expect.poll(() => window.coveredShare()).toBeLessThan(0.05)
    expect(
      await page.evaluate(
        async () => (await navigator.permissions.query({ name: 'clipboard-read' as PermissionName })).state,
      ),
    ).toBe('granted')
    // Chromium's cache is in the folder that is emptied when the disk is full.
    expect([
      existsSync(join(window.home, 'cache/window-1')),
      existsSync(join(window.home, 'window-1/Default/Cache')),
    ]).toEqual([true, false])
  },
)

test.skipIf(!hasVirtualScreen() || !findChromium())(
  "the window opens as it was left; Menu never shows the browser's own, and a page that was killed comes back",
  async () => {
    let window = await TestWindow.open('en_GB', { isManaged: true })
    onTestFinished(() => window.close())
    const openSettings = async () => {
      await window.page.goto(new URL('/settings', window.page.url()).href)
      await window.page.locator('[data-focused]').waitFor()
    }
    const size = () => window.page.evaluate(() => [innerWidth, innerHeight])
    await openSettings()
    const before = await window.coveredShare()
    window.press('Menu')
    await window.page.waitForTimeout(500)
    expect(await window.coveredShare()).toBeLessThan(before + 0.01)

    window.press('F11')
    await expect.poll(size).toEqual([1600, 900])
    await expect.poll(() => readFileSync(join(window.home, 'window-1/bounds.json'), 'utf8')).toContain('fullscreen')
    await window.close({ keepsHome: true })
    window = await TestWindow.open('en_GB', { isManaged: true, home: window.home })
    await expect.poll(size).toEqual([1600, 900])

    await openSettings()
    const crashed = window.page.waitForEvent('crash')
    const session = await window.page.context().newCDPSession(window.page)
    session.send('Page.crash').catch(() => {}) // nobody is left to answer
    await crashed
    const page = await window.attachAgain()
    await page.locator('[data-focused]').waitFor()
    expect(new URL(page.url()).pathname).toBe('/settings')
  },
)
