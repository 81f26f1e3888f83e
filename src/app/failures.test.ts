import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, expect, test, vi } from 'vitest'
import type { PreferencesService } from '../core/settings/preferences.ts'
import { prepareTests } from '../host/prepare_tests.ts'
import { TestProgram } from '../host/test_program.ts'
import { openConnection } from '../platform/node/open_database.ts'

let program: TestProgram
prepareTests(async () => {
  program = await TestProgram.start({ onboarding_completed_v1: true })
  return () => program.close()
})
afterEach(async () => {
  vi.restoreAllMocks()
  await program.closePages()
})

const hasFocus = (page: Page) => page.locator('[data-focused]').waitFor()
const location = (page: Page) => new URL(page.url()).pathname

test('a channel that can’t be drawn only loses its own row, and the focus passes over it', async () => {
  const connection = await openConnection(join(program.home, 'documents', 'qorvane.sqlite'), 'write')
  const [[name]] = connection.values('SELECT name FROM channels WHERE id = 3') as [[string]]
  const rename = (name: string | Buffer) => connection.run('UPDATE channels SET name = ? WHERE id = 3', [name])
  rename(Buffer.from('no text'))
  const page = await program.open('/live')
  await page.getByRole('status').getByText('Something went wrong.').waitFor()
  const focused = (name: string) => page.locator('[data-focused]').filter({ hasText: name }).waitFor()
  await focused('All channels')
  await page.keyboard.press('ArrowRight')
  await focused('News 1')
  for (let i = 0; i < 3; i++) await page.keyboard.press('ArrowDown')
  await focused('Kids 4')
  rename(name)
  connection.close()
})

test('a busy database is told once, however often it is asked, and the page stays as it is', async () => {
  const page = await program.open('/player/1/2')
  await page.getByRole('heading', { name: 'Sport 2' }).waitFor()
  const connection = await openConnection(join(program.home, 'documents', 'qorvane.sqlite'), 'write')
  await page.keyboard.press('ContextMenu')
  connection.exec('BEGIN IMMEDIATE')
  await page.getByRole('button', { name: 'Add to favorites' }).click()
  const notice = page.getByText('The database was busy — please try again.')
  const stays = await notice.evaluate(async (first) => {
    for (let i = 0; i < 10; i++) reportError(Object.assign(new Error('database is locked'), { errcode: 5 }))
    reportError(new DOMException('the user has left', 'AbortError'))
    await new Promise(requestAnimationFrame)
    return first.isConnected
  })
  expect([await notice.count(), stays]).toEqual([1, true])
  connection.exec('ROLLBACK')

  await page.keyboard.press('ContextMenu')
  await page.getByRole('button', { name: 'Add to favorites' }).click()
  // A menu shows the state at its opening, so the change must be stored before it opens again.
  await expect.poll(() => connection.values('SELECT is_favorite FROM channels WHERE id = 2')).toEqual([[1]])
  connection.close()
  await page.keyboard.press('ContextMenu')
  await page.getByRole('button', { name: 'Remove from favorites' }).waitFor()
})

/** Makes the next key press or touch fail. */
const breakProgram = (page: Page) =>
  page.evaluate(() => {
    const fail = () => {
      throw new TypeError('a fault of ours')
    }
    for (const event of ['keydown', 'pointerdown']) document.body.addEventListener(event, fail, { once: true })
  })

test('every key leads out of a broken program: back to its page, and home if that breaks again', async () => {
  const page = await program.open('/live')
  for (const { leave, next } of [
    { leave: () => page.keyboard.press('Enter'), next: '/live' },
    { leave: () => page.keyboard.press('Escape'), next: '/home' },
    { leave: () => page.keyboard.press('ContextMenu'), next: '/home' },
    { leave: () => page.goBack(), next: '/home' },
  ]) {
    await hasFocus(page)
    await breakProgram(page)
    await page.keyboard.down('Enter')
    await page.getByText('Press OK or tap').waitFor()
    // The key whose press has failed is still held. Its repeats don't count as the user's answer.
    await page.keyboard.down('Enter')
    await page.keyboard.up('Enter')
    await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 100)))
    await leave()
    await hasFocus(page)
    expect(location(page)).toBe(next)
  }
})

test('a tap leads out of a broken program, but not the touch that has broken it', async () => {
  const page = await program.open('/live', { device: 'phone', hasTouch: true, isMobile: true, locale: 'ar-EG' })
  await page.getByText('Sport 2 HD').first().waitFor()
  await breakProgram(page)
  const session = await page.context().newCDPSession(page)
  const touch = (type: 'touchStart' | 'touchEnd', touchPoints: { x: number; y: number }[]) =>
    session.send('Input.dispatchTouchEvent', { type, touchPoints })
  await touch('touchStart', [{ x: 200, y: 300 }])
  const advice = page.getByText('اضغط على OK أو المس الشاشة')
  await advice.waitFor()
  await touch('touchEnd', [])
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 100)))
  await advice.tap()
  await page.getByText('Sport 2 HD').first().waitFor()
})

test('settings that can’t be read at the start show a broken program, and OK tries again', async () => {
  const failure = Object.assign(new Error('read error'), { code: 'EIO' })
  const preferences = program.host.services.preferences as PreferencesService
  const reading = vi.spyOn(preferences, 'readAll').mockRejectedValue(failure)
  const page = await program.open('/live', { locale: 'es-MX' })
  await page.getByText('Algo ha salido mal').waitFor()
  reading.mockRestore()
  await page.keyboard.press('Enter')
  await hasFocus(page)
})
