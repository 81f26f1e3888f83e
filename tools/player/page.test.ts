import { expect, onTestFinished, test } from 'vitest'
import { isLibmpvMissing } from '../../src/host/mpv/fixture_players.ts'
import { openPlayerPage } from './page.ts'

test('a failure is shown until the next address opens, and each engine names the codecs that it knows', async () => {
  const { page, close } = await openPlayerPage()
  onTestFinished(close)
  const engine = page.getByLabel('Engine')
  const open = (sample: string) => page.getByRole('button', { name: sample, exact: true }).click()
  const failure = page.getByText('NotSupportedError')
  await engine.selectOption('platformPlayer')
  await open('H.264, AAC')
  await failure.waitFor()
  await open('Film, mp4')
  await page.getByText('playing true').waitFor()
  expect(await failure.count()).toBe(0)

  if (!isLibmpvMissing()) {
    await engine.selectOption('libmpv')
    await open('Film, mp4')
    await page.getByText('videoCodec').waitFor()
  }
})
