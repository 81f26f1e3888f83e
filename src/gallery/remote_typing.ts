import type { Page } from 'playwright-core'

/**
 * Types on the open on-screen keyboard with arrows and OK alone. Letters with an accent are chosen by holding OK on the
 * plain letter.
 */
export async function typeByRemote(page: Page, text: string) {
  for (const part of text.match(/https?:\/\/|\.com|./gu)!) {
    const letter = part.normalize('NFD')[0]!
    const key = part.length > 1 || !/\p{L}/u.test(part) ? part : letter.toLowerCase()
    if (letter !== letter.toLowerCase()) await pressKey(page, 'shift')
    if (key === part.toLowerCase()) await pressKey(page, key)
    else await chooseVariant(page, key, part)
  }
}

/** Presses a key, which is named by its text or by what it does, such as "done". */
export async function pressKey(page: Page, key: string) {
  await moveTo(page, key)
  await page.keyboard.press('Enter')
}

async function chooseVariant(page: Page, key: string, variant: string) {
  await moveTo(page, key)
  await page.keyboard.down('Enter')
  await page.locator('[data-variant]').first().waitFor()
  await page.keyboard.up('Enter')
  const variants = await page.locator('[data-variant]').allInnerTexts()
  for (let i = variants.indexOf(variant); i > 0; i--) await page.keyboard.press('ArrowRight')
  await page.keyboard.press('Enter')
}

export async function moveTo(page: Page, key: string) {
  // Moves up or down first, since that may change the column too.
  const [rows] = await wayTo(page, key)
  for (let i = 0; i < Math.abs(rows); i++) await page.keyboard.press(rows > 0 ? 'ArrowDown' : 'ArrowUp')
  const [, columns] = await wayTo(page, key)
  for (let i = 0; i < Math.abs(columns); i++) await page.keyboard.press(columns > 0 ? 'ArrowRight' : 'ArrowLeft')
}

const wayTo = (page: Page, key: string) =>
  page.evaluate((wanted) => {
    const keys = [...document.querySelectorAll<HTMLElement>('[data-at]')]
    const placeOf = (fits: (dataset: DOMStringMap) => boolean) => {
      const found = keys.find(({ dataset }) => fits(dataset))
      if (!found) throw new Error(`there is no key "${wanted}"`)
      return found.dataset.at!.split(' ').map(Number) as [number, number]
    }
    const [row, column] = placeOf(({ text, action }) => (text ?? action) === wanted)
    const [fromRow, fromColumn] = placeOf(({ focused }) => focused !== undefined)
    return [row - fromRow, column - fromColumn] as const
  }, key)
