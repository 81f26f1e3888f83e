import type { Page } from 'playwright-core'

/**
 * Makes the page's locators find only what a user can reach. What is closing, or covered by another page, is inert, but
 * still there: while one form closes and the next one opens, both would be found.
 */
export function findOnlyReachable(page: Page): Page {
  const frame = page.mainFrame()
  const find = frame.locator.bind(frame)
  const reachable = find(':not([inert], [inert] *)')
  // `getByRole` and its like go through `frame.locator`, too.
  frame.locator = (...query) => find(...query).and(reachable)
  return page
}

/** Waits until nothing that is closing or covered is to be seen any more. */
export const untilOthersHaveGone = (page: Page) =>
  page.waitForFunction(() =>
    [...document.querySelectorAll('[inert][data-place] > *')].every((content) => !content.checkVisibility()),
  )
