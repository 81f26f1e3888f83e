import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { focusedText } from '../../../gallery/browser.ts'
import { prepareTests } from '../../../host/prepare_tests.ts'
import { TestProgram } from '../../../host/test_program.ts'

let program: TestProgram
prepareTests(async () => {
  program = await TestProgram.start({ onboarding_completed_v1: true, 'startup.resumeLastChannel': false })
  return () => program.close()
})

async function press(page: Page, ...keys: string[]) {
  for (const key of keys) await page.keyboard.press(key)
}

const focus = (page: Page, text: string) => expect.poll(() => focusedText(page)).toContain(text)
const lockOut = (page: Page) => page.getByText(/^Too many tries. Wait 0:\d\d$/).waitFor()

test('by remote: the lock asks for a PIN, keeps it, and no reload gives more tries', async () => {
  const page = await program.open('/settings?section=parental')
  await focus(page, 'Parental')
  await press(page, 'ArrowRight', 'Enter')
  await page.getByRole('dialog', { name: 'Choose a PIN' }).waitFor()
  await press(page, '1', '2', '3', '4')
  await page.getByRole('dialog', { name: 'Confirm your PIN' }).waitFor()
  await focus(page, '5')
  await press(page, 'ArrowUp', 'ArrowLeft', 'Enter', 'ArrowRight', 'Enter', 'ArrowRight', 'Enter')
  await press(page, 'ArrowDown', 'ArrowLeft', 'ArrowLeft', 'Enter')
  await page.getByText('Channels in adult-named categories are hidden.').waitFor()

  await focus(page, 'Auto-lock')
  await press(page, 'Enter', 'Enter')
  await page.getByRole('dialog', { name: 'Enter your PIN' }).waitFor()
  await press(page, 'Escape')
  await focus(page, 'Auto-lock')
  expect(await page.getByRole('switch').getAttribute('aria-checked')).toBe('true')

  await press(page, 'ArrowDown', 'ArrowDown', 'ArrowDown', 'ArrowDown', 'Enter')
  const dots = page.getByRole('img', { name: '0/4' })
  for (let i = 0; i < 5; i++) {
    await dots.waitFor()
    await press(page, '0', '0', '0', '0')
    await dots.waitFor({ state: 'detached' })
  }
  await lockOut(page)
  await page.reload()
  await focus(page, 'Parental')
  await press(page, 'ArrowRight', 'Enter')
  await lockOut(page)
  await press(page, '1')
  expect(await dots.count()).toBe(1)
})
