import { open, rename, rm } from 'node:fs/promises'

/** Writes the new text to the disk before it takes the old one's place, so that the file is never torn. */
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
