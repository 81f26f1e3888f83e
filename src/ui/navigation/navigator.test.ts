/*
 * Exercises a `Navigator` with nothing drawn: the routes build mere strings, and the tests look at
 * its location, its stack and the promises it returns. `startAt` gives each test a fresh navigator
 * that has already gone to a first place, so no state passes between tests. A table of steps
 * covers where each move leads; the tests after it cover answers to whoever pushed a page,
 * handlers for Back, and when a page keeps its identity.
 */
import { expect, test } from 'vitest'
import { Navigator, type Route } from './navigator.ts'

const branch = (path: string, branch: number): Route => ({ path, branch, transition: 'standard', build: () => path })
const page = (path: string): Route => ({ path, transition: 'standard', build: () => path })

function startAt(location: string) {
  // `/vod/7` matches `/vod/:movie`, a page that covers the shell, whereas `/vod/genre/a` has one
  // segment more and belongs to branch 1 of the shell.
  const navigator = new Navigator({
    routes: [
      page('/home'),
      page('/favorites'),
      page('/vod/:movie'),
      branch('/live', 0),
      branch('/vod', 1),
      branch('/vod/genre/:name', 1),
    ],
    buildShell: () => 'shell',
    notFound: () => 'not found',
    home: '/home',
    isHome: (current) => current === '/home',
  })
  navigator.go(location)
  return navigator
}

const back = (navigator: Navigator) => navigator.back()

// Each row has a title, a start, the steps, and the location expected after each step, so both
// lists are equally long. In the row on branches, switching to branch 0 shows `/live` though it
// was never opened, branch 1 then still has `/vod/genre/a` on top of `/vod`, and the last Back
// leads home, not to `/live`.
test.each<[string, string, ((navigator: Navigator) => unknown)[], string[]]>([
  [
    'a page that was pushed closes, and then home is reached',
    '/favorites',
    [(n) => n.open('/vod/7'), back, back],
    ['/vod/7', '/favorites', '/home'],
  ],
  ['a wrong address leads home, and home nowhere', '/nowhere', [back, back], ['/home', '/home']],
  [
    'each branch keeps its stack, and Back stays on the one that is shown',
    '/vod',
    [(n) => n.open('/vod/genre/a'), (n) => n.switchBranch(0), (n) => n.switchBranch(1), back, back],
    ['/vod/genre/a', '/live', '/vod/genre/a', '/vod', '/home'],
  ],
  [
    'a place of the covered shell brings the shell to the front: there is only one',
    '/live',
    [(n) => n.open('/favorites'), (n) => n.open('/live'), (n) => n.open('/favorites'), (n) => n.open('/vod'), back],
    ['/favorites', '/live', '/favorites', '/vod', '/home'],
  ],
  [
    'a page that takes the place of another one leads back where that did, its popups are gone',
    '/favorites',
    [(n) => n.open('/vod/7'), (n) => n.showPopup('sheet', () => null), (n) => n.replace('/vod/8'), back],
    ['/vod/7', '/vod/7', '/vod/8', '/favorites'],
  ],
  [
    'a place of the shell that takes the place of a page brings the shell to the front',
    '/live',
    [(n) => n.open('/vod/7'), (n) => n.replace('/vod'), (n) => n.switchBranch(0), back],
    ['/vod/7', '/vod', '/live', '/home'],
  ],
  [
    'a page may change its own location, covered or not',
    '/favorites',
    [
      (n) => n.open('/vod/7'),
      (n) => n.setLocation(n.top!, '/vod/8'),
      (n) => n.setLocation(n.state.stack[0]!, '/live'),
      back,
    ],
    ['/vod/7', '/vod/8', '/vod/8', '/live'],
  ],
  [
    'a popup closes first and has no address',
    '/live',
    [(n) => n.showPopup('sheet', () => null), back, back],
    ['/live', '/live', '/home'],
  ],
])('%s', (_, start, steps, locations) => {
  const navigator = startAt(start)
  expect(
    steps.map((step) => {
      step(navigator)
      return navigator.location
    }),
  ).toEqual(locations)
})

test('whoever pushed a page gets its answer, or undefined when the page is closed along with others', async () => {
  const navigator = startAt('/home')
  const chosen = navigator.push('/favorites')
  navigator.pop('a channel')
  const sheet = navigator.showPopup('sheet', () => null)
  const dialog = navigator.showPopup('dialog', () => null)
  const isCurrent = () => navigator.state.stack.length
  // The stack is now home, sheet, dialog. Closing the sheet takes the dialog above it along, but
  // only the sheet gets the answer.
  navigator.close(navigator.state.stack[1]!, 'below')
  expect([await chosen, await sheet, await dialog, isCurrent()]).toEqual(['a channel', 'below', undefined, 1])
  const covered = navigator.push('/favorites')
  navigator.go('/live')
  expect(await covered).toBe(undefined)
})

test('whoever pushed a page is answered by the one that took its place', async () => {
  const navigator = startAt('/home')
  const chosen = navigator.push('/vod/7')
  navigator.replace('/vod/8')
  navigator.pop('a movie')
  expect(await chosen).toBe('a movie')
})

test.each<[string, (navigator: Navigator) => unknown]>([
  ['the branch starts again', (n) => n.go('/vod')],
  ['the shell is left', (n) => n.go('/home')],
  ['the shell closes', (n) => n.close(n.state.stack[1]!)],
])('a page of the shell answers, too, when %s', async (_, leave) => {
  const navigator = startAt('/home')
  navigator.open('/vod')
  const chosen = navigator.push('/vod/genre/a')
  leave(navigator)
  // `chosen` stands first, so it wins if it is already settled; otherwise the race gives 'still
  // open', and the test fails at once instead of waiting for its timeout.
  expect(await Promise.race([chosen, Promise.resolve('still open')])).toBe(undefined)
})

test('the shell is asked before its page whether it has another use for Back', () => {
  const navigator = startAt('/live')
  const asked: string[] = []
  const { backHandlers, shell } = navigator.top!
  // `push` returns the new length, so this handler claims only the first Back. At the second it
  // returns false, and the page's handler, which adds the third entry, claims that one.
  backHandlers.push(() => asked.push('shell') === 1)
  shell!.state.branches[0]![0]!.backHandlers.push(() => asked.push('page') === 3)
  expect([navigator.back(), navigator.back(), navigator.location]).toEqual([true, true, '/live'])
  expect(asked).toEqual(['shell', 'shell', 'page'])
})

test('the same place again keeps its page; another place of the branch replaces it', () => {
  const navigator = startAt('/live')
  const shown = () => navigator.top!.shell!.state.branches[0]![0]!.id
  const first = shown()
  navigator.go('/live')
  expect(shown()).toBe(first)
  // A different query makes it another place. The new id at the bottom of the branch shows that
  // the page was replaced, not covered by a second one.
  navigator.go('/live?x=1')
  expect([shown() === first, navigator.location]).toEqual([false, '/live?x=1'])
})
