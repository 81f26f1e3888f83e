import { expect, test } from 'vitest'
import { classesIn } from './styles.ts'

test('a class is there if a rule names it, and not for a comment, a picture or a class of all pages', () => {
  const css = `
    /* Unlike .old, wider by .5em. */
    .row, :root[data-layout='tv.set'] .row > .label:hover { background: url(art/ground.webp) }
    .row > :global(.typeTitle) { margin: 0.5em .25em }
    @media (width < 10em) { .small { composes: row } }`
  expect([...classesIn(css)]).toEqual(['row', 'label', 'small'])
})
