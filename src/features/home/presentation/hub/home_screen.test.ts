import type { Page } from 'playwright-core'
import { expect, test, vi } from 'vitest'
import { prepareTests } from '../../../../host/prepare_tests.ts'
import { TestProgram } from '../../../../host/test_program.ts'
import type { DeviceService } from '../../../../platform/contracts.ts'

let program: TestProgram
prepareTests(async () => {
  program = await TestProgram.start({ onboarding_completed_v1: true, 'startup.resumeLastChannel': false })
  return () => program.close()
})

const focused = (page: Page) => page.locator('[data-focused]').first().getAttribute('aria-label')

test('no word of the hub is cut off', async () => {
  for (const { screen, width, height, locale } of [
    { screen: 'a tablet held upright', width: 800, height: 1280, locale: 'en-US' },
    { screen: 'a large tablet', width: 1280, height: 960, locale: 'en-US' },
    { screen: 'a small phone', width: 360, height: 740, locale: 'es-ES' },
  ]) {
    const page = await program.open('/home', { device: 'phone', viewport: { width, height }, locale })
    await page.getByRole('button', { name: 'Series' }).waitFor()
    const cut = () =>
      page.locator('[role=button] span').evaluateAll((texts) =>
        texts.flatMap((text) => {
          const room = Math.min(
            text.closest('[role=button]')!.getBoundingClientRect().right,
            text.parentElement!.getBoundingClientRect().right,
          )
          const words = document.createRange()
          words.selectNodeContents(text)
          return words.getBoundingClientRect().right > room + 1 ? text.textContent : []
        }),
      )
    await expect.poll(cut, { message: screen }).toEqual([])
    await page.close()
  }
})

test('in Arabic, a short count such as "2.0K" stands before its word', async () => {
  const page = await program.open('/home', { locale: 'ar' })
  await expect.poll(() => focused(page)).not.toBeNull()
  await page.keyboard.press('ArrowRight')
  const isCountFirst = () =>
    page
      .getByText('2.0K')
      .filter({ visible: true })
      .evaluateAll((texts) =>
        texts.map(({ firstChild: text }) => {
          const range = document.createRange()
          const [count, word] = ['K', 'ق'].map((letter) => {
            range.setStart(text!, text!.textContent!.indexOf(letter))
            range.setEnd(text!, range.startOffset + 1)
            return range.getBoundingClientRect().left
          })
          return count! > word!
        }),
      )
  // Both the tile of live TV and the caption below it begin with the count.
  await expect.poll(isCountFirst).toEqual([true, true])
})

test('by remote: every part of the hub is reached, the focus comes back, and Back twice closes the program', async () => {
  const page = await program.open('/home')
  await expect.poll(() => focused(page)).toBe('Movies')
  for (const [key, label] of [
    ['ArrowRight', 'Series'],
    ['ArrowRight', 'Settings'],
    ['ArrowUp', 'Search'],
    ['ArrowRight', 'Refresh channels'],
    ['ArrowDown', 'Settings'],
    ['ArrowDown', 'Playlists'],
  ] as const) {
    await page.keyboard.press(key)
    await expect.poll(() => focused(page)).toBe(label)
  }
  await expect.poll(() => page.getByText('1 playlist · ').isVisible()).toBe(true)
  await page.keyboard.press('Enter')
  await expect.poll(() => page.url()).toContain('/playlists')
  await page.keyboard.press('Escape')
  await expect.poll(() => focused(page)).toBe('Playlists')

  const close = vi.spyOn(program.host.services.device as DeviceService, 'closeProgram')
  await page.keyboard.press('Escape')
  await expect.poll(() => page.getByText('Press Back again to exit').isVisible()).toBe(true)
  expect(close).not.toHaveBeenCalled()
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  await expect.poll(() => close.mock.calls.length).toBeGreaterThan(0)
})
