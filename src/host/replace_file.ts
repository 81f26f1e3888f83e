import { open, rename, rm } from 'node:fs/promises'

/** The new text is on the disk before it takes the old one's place. */
export async function replaceFile(path: string, text: string) {
  const temporary = `${path}.new`
  try {
    const file = await open(temporary, 'w', 0o600)
    try {
      await file.writeFile(text)
      await file.sync()
    } finally {
      await file.close()
    }
    await rename(temporary, path)
  } catch (error) {
    await rm(temporary, { force: true })
    throw error
  }
}
