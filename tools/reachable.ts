import type { Page } from 'playwright-core'

/**
 * From here on the page's locators find only what a user can reach. What is closing, or covered by another page, is inert,
 * but still there: a form that opens while the last one leaves would be found twice, or the leaving one be read.
 */
export function findOnlyReachable(page: Page): Page {
  const frame = page.mainFrame()
  const find = frame.locator.bind(frame)
  const reachable = find(':not([inert], [inert] *)')
  // `getByRole` and its like go through it, too.
  frame.locator = (...query) => find(...query).and(reachable)
  return page
}

/** Until nothing that is closing or covered is to be seen any more. */
export const untilOthersHaveGone = (page: Page) =>
  page.waitForFunction(() =>
    [...document.querySelectorAll('[inert][data-place] > *')].every((content) => !content.checkVisibility()),
  )
