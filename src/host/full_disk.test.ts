import { expect, test } from 'vitest'
import { startProvider } from '../../tools/provider/provider.ts'
import { configureLogger } from '../core/log/logger.ts'
import { mountSmallDisk } from '../platform/node/fixture_disk.ts'
import { TestProgram } from './test_program.ts'

test('on a full disk the program starts, shows what it has, adds nothing and deletes', async ({ skip }) => {
  const disk = mountSmallDisk(128)
  if (!disk) return skip('nobody may mount a small disk here')
  configureLogger({ print: () => {} })
  const provider = await startProvider()
  const program = await TestProgram.start({}, disk.folder)
  try {
    await program.host.close()
    disk.fill()
    await program.startHostAgain()
    let page = await program.open('/live')
    await page.getByText('FR | Sport 2 HD').waitFor()

    page = await program.open('/settings?section=diagnostics')
    await page.context().grantPermissions(['clipboard-write'])
    const exporting = page.getByRole('button', { name: 'Export diagnostic bundle' })
    await exporting.click()
    await page.getByText('Also copied to the clipboard.').waitFor()
    disk.fill()
    await exporting.click()
    await page.getByText("Copied to the clipboard, but the file couldn't be saved.").waitFor()
    page = await program.open('/playlists')
    await page.getByRole('button', { name: 'Add playlist' }).click()
    await page.getByRole('button', { name: 'M3U URL' }).click()
    await page.locator('input[name=m3u_url_name]').fill('TV')
    await page.locator('input[name=m3u_url_url]').fill(provider.playlistAddress)
    await page.getByRole('dialog').getByRole('button', { name: 'Add playlist' }).click()
    await page.getByRole('heading', { name: 'Import failed' }).waitFor()
    await page.getByText('This device is running out of space. Free some up and try again.', { exact: true }).waitFor()
    await page.getByRole('button', { name: 'Close' }).click()
    for (const key of ['Escape', 'Escape']) await page.keyboard.press(key)

    await page.getByRole('button', { name: 'Sample' }).click()
    await page.getByRole('button', { name: 'Delete' }).click()
    await page.getByRole('dialog', { name: 'Delete playlist?' }).getByRole('button', { name: 'Delete' }).click()
    await page.getByText('No playlists yet').waitFor()
    expect(disk.freeBytes()).toBeLessThan(8 * 1024 * 1024)
  } finally {
    await program.close()
    await provider.close()
    disk.unmount()
  }
})
