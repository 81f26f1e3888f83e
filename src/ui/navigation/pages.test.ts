import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { untilOthersHaveGone } from '../../../tools/reachable.ts'
import { focusedText, openGalleryBrowser, type GalleryBrowser } from '../../gallery/browser.ts'

let gallery: GalleryBrowser
beforeAll(async () => {
  gallery = await openGalleryBrowser()
})
afterAll(() => gallery.close())

async function press(page: Page, ...keys: string[]) {
  for (const key of keys) await page.keyboard.press(key)
}

/** Presses the focused item, and waits until the page that it opens covers the old one wholly. */
async function openAndWait(page: Page) {
  await press(page, 'Enter')
  await expect.poll(() => focusedText(page)).toBe('Channel 1')
  await untilOthersHaveGone(page)
}

/** Goes back, and reads which item has the focus in the very next frame, and how far its list is scrolled. */
const goBack = (page: Page) =>
  page.evaluate(async () => {
    window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
    await new Promise(requestAnimationFrame)
    const focused = document.querySelector('[data-focused]') as HTMLElement | null
    return [focused?.innerText, focused?.closest('[role=list]')?.scrollTop]
  })

test('a page and a sheet begin at their main button, and come back as they were left', async () => {
  const page = await gallery.open('pages')
  expect(await focusedText(page)).toBe('PLAY')
  await press(page, 'ArrowRight')
  await openAndWait(page)
  expect(await goBack(page)).toEqual(['Cast', undefined])

  await press(page, 'ArrowRight', 'Enter')
  await page.getByRole('dialog').waitFor()
  expect(await focusedText(page)).toBe('PLAY')
  await press(page, 'ArrowLeft')
  await openAndWait(page)
  expect(await goBack(page)).toEqual(['Trailer', undefined])
  await press(page, 'Escape')
  expect(await focusedText(page)).toBe('Sheet')

  await press(page, ...Array<string>(40).fill('ArrowDown'))
  expect(await focusedText(page)).toBe('Episode 40')
  const scrolledTo = await page.locator('[data-focused]').evaluate((row) => row.closest('[role=list]')!.scrollTop)
  await openAndWait(page)
  expect(await goBack(page)).toEqual(['Episode 40', scrolledTo])
})

test('OK on a page that is still empty reaches neither the page behind it nor its way back', async () => {
  const page = await gallery.open('pages')
  await press(page, ...Array<string>(4).fill('ArrowRight'))
  expect(await focusedText(page)).toBe('Slow page')
  const pagesThen = await page.evaluate(async () => {
    const isEmpty = () => document.querySelectorAll('[aria-label=Play]').length === 1
    for (let i = 0; i < 6 && isEmpty(); i++) {
      for (const type of ['keydown', 'keyup']) window.dispatchEvent(new KeyboardEvent(type, { key: 'Enter' }))
      await new Promise(requestAnimationFrame)
    }
    return document.querySelectorAll('[data-place]').length
  })
  expect(pagesThen).toBe(2)
  await expect.poll(() => focusedText(page)).toBe('PLAY')
})
