import { expect, test } from 'vitest'
import { focusedText } from '../../../gallery/browser.ts'
import { prepareTests } from '../../../host/prepare_tests.ts'
import { leavePlayer, TestProgram } from '../../../host/test_program.ts'

let program: TestProgram
prepareTests(async () => {
  program = await TestProgram.start({ onboarding_completed_v1: true, 'startup.resumeLastChannel': false })
  return () => program.close()
})

test('by remote: from the field to a channel, and back to the same result', async () => {
  const page = await program.open('/search')
  await expect.poll(() => page.locator('input[data-focused]').count()).toBe(1)
  await page.keyboard.type('news 1')
  await expect.poll(() => page.getByText('Channels (', { exact: false }).isVisible()).toBe(true)
  await page.keyboard.press('ArrowDown')
  await expect.poll(() => focusedText(page)).toMatch(/^All/)
  for (let i = 0; i < 3; i++) await page.keyboard.press('ArrowDown')
  const left = await focusedText(page)
  expect(left).toContain('News 1')
  await page.keyboard.press('Enter')
  await expect.poll(() => page.url()).toContain('/player/')
  await leavePlayer(page)
  await expect.poll(() => focusedText(page)).toBe(left)

  // No film matches, so the other kinds are offered.
  for (let i = 0; i < 3; i++) await page.keyboard.press('ArrowUp')
  await expect.poll(() => focusedText(page)).toMatch(/^All/)
  await page.keyboard.press('ArrowRight')
  await page.keyboard.press('ArrowRight')
  await expect.poll(() => page.getByText('No movies match').isVisible()).toBe(true)
  await page.keyboard.press('ArrowDown')
  await expect.poll(() => focusedText(page)).toMatch(/in Channels$/)
})

test('a search that failed is tried again, and what it finds is one step away', async () => {
  const page = await program.open('/search')
  let fails = true
  await page.routeWebSocket('**', (socket) => {
    const host = socket.connectToServer()
    socket.onMessage((message) => host.send(fails ? String(message).replace('"searchMovies"', '"none"') : message))
  })
  await page.reload()
  await page.locator('input[data-focused]').waitFor()
  await page.keyboard.type('news 1')
  await page.getByText('Search failed').waitFor()
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('ArrowDown')
  expect(await focusedText(page)).toBe('Retry')
  fails = false
  await page.keyboard.press('Enter')
  await expect.poll(() => focusedText(page)).toMatch(/^All/)
  await page.getByText('News 1').first().waitFor()
  await page.keyboard.press('ArrowDown')
  expect(await focusedText(page)).toContain('News 1')
})
