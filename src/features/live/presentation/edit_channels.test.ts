import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { prepareTests } from '../../../host/prepare_tests.ts'
import { TestProgram } from '../../../host/test_program.ts'
import { openConnection } from '../../../platform/node/open_database.ts'

let program: TestProgram
let connection: Awaited<ReturnType<typeof openConnection>>
prepareTests(async () => {
  program = await TestProgram.start({ onboarding_completed_v1: true, 'startup.resumeLastChannel': false })
  connection = await openConnection(`${program.home}/documents/qorvane.sqlite`, 'write')
  connection.run('UPDATE channels SET is_hidden = 1 WHERE id = 4')
  return async () => {
    connection.close()
    await program.close()
  }
})

const press = async (page: Page, ...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key)
}
const focus = (page: Page, name: string) =>
  page
    .locator('[data-focused]')
    .and(page.getByRole('button', { name, exact: true }).or(page.getByRole('listitem').filter({ hasText: name })))
    .waitFor()

/** The numbers in the names of the first five rows. */
const order = (page: Page) =>
  page.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>('[role=listitem]')]
      .filter((row) => row.style.visibility === '' && / \d+/.test(row.textContent!))
      .sort((a, b) => Number(a.ariaPosInSet) - Number(b.ariaPosInSet))
      .slice(0, 5)
      .map((row) => Number(/ (\d+)/.exec(row.textContent!)![1])),
  )
const hiddenIds = () => connection.values('SELECT id FROM channels WHERE is_hidden ORDER BY id').flat()

test('by remote: a row is lifted and moved, put back or kept; marked rows are hidden and come back', async () => {
  const page = await program.open('/live')
  await focus(page, 'All channels')
  await press(page, 'ArrowRight')
  await focus(page, 'News 1')
  await press(page, 'ContextMenu')
  await focus(page, 'Play')
  await page.getByRole('button', { name: 'Edit channels' }).click()
  await expect.poll(() => order(page)).toEqual([1, 2, 3, 4, 5])
  // The preview has no button while the channels are edited, since opening the player would end the editing.
  expect(await page.getByRole('button', { name: 'Watch full screen' }).count()).toBe(0)

  await press(page, 'Enter')
  await page.getByText('Moving').waitFor()
  await press(page, 'ArrowDown', 'ArrowDown')
  await expect.poll(() => order(page)).toEqual([2, 3, 1, 4, 5])
  await press(page, 'Escape')
  await expect.poll(() => order(page)).toEqual([1, 2, 3, 4, 5])
  await press(page, 'Enter', 'ArrowDown', 'Enter')
  await expect.poll(() => order(page)).toEqual([2, 1, 3, 4, 5])
  await expect
    .poll(() => connection.values('SELECT id FROM channels ORDER BY sort_order LIMIT 3').flat())
    .toEqual([2, 1, 3])

  // Marks the channels 1, 3 and 4, of which 4 is hidden already.
  await press(page, 'ContextMenu', 'ArrowDown', 'ContextMenu', 'ArrowDown', 'ContextMenu')
  await page.getByRole('button', { name: 'Hide (3)' }).waitFor()
  await press(page, 'ArrowRight')
  await focus(page, 'Hide (3)')
  await press(page, 'Enter')
  await focus(page, 'Undo')
  expect(hiddenIds()).toEqual([1, 3, 4])
  await press(page, 'Enter')
  await expect.poll(hiddenIds).toEqual([4])

  // Only the edited list has hidden channels, so that they can be shown again.
  await focus(page, 'Kids 4')
  await press(page, 'ContextMenu', 'ArrowRight')
  await focus(page, 'Show')
  await press(page, 'Enter')
  await expect.poll(hiddenIds).toEqual([])

  const row = page.getByRole('listitem').filter({ hasText: 'Kids 4' }).getByRole('button')
  for (const isMarked of ['true', 'false']) {
    await row.locator('span').first().click({ delay: 600 })
    await expect.poll(() => row.getAttribute('aria-pressed')).toBe(isMarked)
  }

  await focus(page, 'Kids 4')
  await press(page, 'ArrowRight')
  await focus(page, 'Sort channels')
  await press(page, 'Escape')
  await page.getByText('Editing').waitFor({ state: 'detached' })
  await focus(page, 'Kids 4')
  expect(page.url()).toContain('/live')
})

test('by touch: a tap lifts a row, and the finger takes it along', async () => {
  const viewport = { width: 400, height: 800 }
  const page = await program.open('/live', { device: 'phone', viewport, hasTouch: true, isMobile: true })
  await page.getByRole('button', { name: 'Edit channels' }).tap()
  await page.getByRole('button', { name: 'ES | Cinema 3' }).tap()
  const { x, y, height } = (await page.locator('[data-lifted]').boundingBox())!
  const before = await order(page)
  const fingers = await page.context().newCDPSession(page)
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', way = 0) =>
    fingers.send('Input.dispatchTouchEvent', {
      type,
      touchPoints: type === 'touchEnd' ? [] : [{ x: x + 150, y: y + height / 2 + way }],
    })
  await touch('touchStart')
  for (const way of [-20, -height, -2 * height]) await touch('touchMove', way)
  await touch('touchEnd')
  await expect.poll(() => order(page)).toEqual([3, ...before.filter((id) => id !== 3)])
  await page.getByText('Moving').waitFor({ state: 'detached' })
  await expect.poll(() => connection.values('SELECT id FROM channels ORDER BY sort_order LIMIT 1').flat()).toEqual([3])
})

test('while the channels are edited, a button hides a category', async () => {
  const page = await program.open('/live', { device: 'phone', viewport: { width: 400, height: 800 }, hasTouch: true })
  await page.getByRole('button', { name: 'Edit channels' }).tap()
  await page.getByRole('button', { name: 'Filter by category' }).tap()
  const row = page.getByRole('button', { name: 'Cinema', exact: true })
  await row.getByRole('button', { name: 'Hide category' }).tap()
  await page.getByRole('button', { name: 'Hide', exact: true }).tap()
  await page.getByText('Hidden "Cinema"').waitFor()
  expect(connection.values('SELECT name FROM categories WHERE is_hidden').flat()).toEqual(['Cinema'])
  connection.run('UPDATE categories SET is_hidden = 0')
  await page.close()
})

test('channels are hidden one after another without a way back to the list, which stays where a finger left it', async () => {
  connection.run('UPDATE channels SET is_hidden = 0, sort_order = id')
  const television = await program.open('/live')
  await focus(television, 'All channels')
  await press(television, 'ArrowRight')
  await television.locator('[role=listitem][data-focused]').waitFor()
  await press(television, ...Array<string>(6).fill('ArrowDown'))
  const beside = television.getByRole('banner')
  for (const { name, next } of [
    { name: 'History 7', next: 'Science 8' },
    { name: 'Science 8', next: 'Travel 9' },
    { name: 'Travel 9', next: 'Food 10' },
  ]) {
    await beside.getByText(name).waitFor()
    await press(television, 'ContextMenu')
    await focus(television, 'Play')
    await press(television, 'ArrowDown', 'ArrowDown')
    await focus(television, 'Hide channel')
    await press(television, 'Enter')
    await focus(television, 'Undo')
    await beside.getByText(next).waitFor()
  }
  expect(hiddenIds()).toEqual([7, 8, 9])
  await press(television, 'ArrowUp')
  await focus(television, 'Nature 6')
  await television.close()

  const viewport = { width: 400, height: 800 }
  const phone = await program.open('/live', { device: 'phone', viewport, hasTouch: true, isMobile: true })
  await phone.getByRole('button', { name: 'Edit channels' }).tap()
  const list = phone.getByRole('list')
  const isThere = () =>
    list.evaluate(async (list) => {
      for (let frame = 0; frame < 5; frame++) await new Promise(requestAnimationFrame)
      return list.scrollTop > 10_000
    })
  await phone.getByRole('button', { name: 'ES | Cinema 3' }).waitFor()
  await list.evaluate((list) => (list.scrollTop = 20_000))
  await phone.locator('[role=listitem] span[class*=mark]').nth(8).tap()
  await phone.getByRole('button', { name: 'Hide (1)' }).tap()
  await phone.getByText('Hidden 1 channel').waitFor()
  await phone.getByRole('button', { name: 'Hide (1)' }).waitFor({ state: 'detached' })
  expect(await isThere()).toBe(true)
  await phone.getByRole('button', { name: 'Done' }).tap()
  await phone.getByText('Editing').waitFor({ state: 'detached' })
  expect(await isThere()).toBe(true)
})
