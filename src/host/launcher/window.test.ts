import { existsSync } from 'node:fs'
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
    // Chromium takes the login for accepted when its page is left.
    await page.keyboard.press('Escape')
    await page.waitForURL(({ pathname }) => pathname !== '/playlists')
    await page.goForward()
    await page.getByText('TV', { exact: true }).waitFor()
    await expect.poll(() => window.coveredShare()).toBeLessThan(0.05)
    expect(
      await page.evaluate(
        async () => (await navigator.permissions.query({ name: 'clipboard-read' as PermissionName })).state,
      ),
    ).toBe('granted')
    // What it keeps of pictures can be deleted with all others.
    expect([
      existsSync(join(window.home, 'cache/window-1')),
      existsSync(join(window.home, 'window-1/Default/Cache')),
    ]).toEqual([true, false])
  },
)
