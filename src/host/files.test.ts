import { mkdir, mkdtemp, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { PathOutsideProgram, ProgramFiles } from './files.ts'

test("reads inside the program's folder and nowhere else", async () => {
  const outside = await mkdtemp(join(tmpdir(), 'qorvane-files-'))
  const home = join(outside, 'home')
  await mkdir(join(home, 'documents'), { recursive: true })
  await writeFile(join(outside, 'secret'), 'secret')
  await writeFile(join(home, '.env'), 'A=1')
  await symlink(join(outside, 'secret'), join(home, 'link'))
  await symlink(outside, join(home, 'documents', 'up'))
  const files = new ProgramFiles(home)
  expect(await files.readText('.env')).toBe('A=1')
  expect(await files.readText('documents/../.env')).toBe('A=1')
  expect(await files.readText('missing')).toBe(null)
  for (const path of ['../secret', join(outside, 'secret'), 'link', 'documents/up/secret', '/etc/passwd', '.env\0'])
    await expect(files.readText(path), path).rejects.toBeInstanceOf(PathOutsideProgram)
})
