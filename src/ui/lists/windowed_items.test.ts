/*
 * Drives the gallery's `rails` page with arrow keys and checks which film has the focus, where it
 * stands and which elements exist. A rail holds 60 films, numbered on through the page, so rail n
 * begins with film 60(n − 1) + 1, and the expected names follow from the presses counted from the
 * Play button. The first tests press through `page.keyboard`; the later ones dispatch key events
 * inside the page, where they can slow down or watch the frames.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openGalleryBrowser, type GalleryBrowser } from '../../gallery/browser.ts'

let gallery: GalleryBrowser
beforeAll(async () => {
  gallery = await openGalleryBrowser()
})
afterAll(() => gallery.close())

// In a right-to-left page the tiles run the other way, so ArrowLeft leads ahead there. The
// expected names stay the same.
for (const { dir, ahead } of [
  { dir: 'ltr', ahead: 'ArrowRight' },
  { dir: 'rtl', ahead: 'ArrowLeft' },
]) {
  test(`a rail comes back as it was left, and only what is in sight exists (${dir})`, async () => {
    const page = await gallery.open('rails', { dir, calm: '' })
    const focused = page.locator('[data-focused]')
    const name = () => focused.getAttribute('aria-label')
    const press = async (key: string, times: number) => {
      for (let i = 0; i < times; i++) await page.keyboard.press(key)
    }
    await expect.poll(name).toBe('Play')
    // Three down from Play is rail 3, which begins with film 121; 20 tiles ahead stands film 141.
    await press('ArrowDown', 3)
    await press(ahead, 20)
    expect(await name()).toBe('Film 141')
    const place = (await focused.boundingBox())!
    expect(place.x).toBeGreaterThanOrEqual(0)
    expect(place.x + place.width).toBeLessThanOrEqual(1920)

    // 25 rails further is rail 28, entered at its first film: 27 × 60 + 1 = 1621. Rail 3 is then
    // far out of view, so the way back has to restore both its focused film and its scroll
    // position.
    await press('ArrowDown', 25)
    expect(await name()).toBe('Film 1621')
    await expect.poll(() => page.getByRole('button').count()).toBeLessThan(100)
    await press('ArrowUp', 25)
    expect(await name()).toBe('Film 141')
    expect((await focused.boundingBox())!.x).toBeCloseTo(place.x, 0)
  })
}

test('the focus stays in view when something comes in above it, even where nothing was scrolled', async () => {
  const page = await gallery.open('rails', { calm: '' })
  const focused = page.locator('[data-focused]')
  await expect.poll(() => focused.getAttribute('aria-label')).toBe('Play')
  await page.keyboard.press('ArrowDown')
  await expect.poll(() => focused.getAttribute('aria-label')).toBe('Film 1')
  const end = async () => (await focused.boundingBox())!.y + (await focused.boundingBox())!.height
  expect(await end()).toBeLessThan(1080)
  await page.getByRole('button', { name: 'Play' }).evaluate((above) => (above.style.marginBottom = '700px'))
  // The focused film is back in view, with room for its heading above.
  await expect.poll(end).toBeLessThan(1080)
  expect((await focused.boundingBox())!.y).toBeGreaterThan(300)
})

test('keys that come faster than frames leave the focus where they lead', async () => {
  const page = await gallery.open('rails', { calm: '' })
  await expect.poll(() => page.locator('[data-focused]').getAttribute('aria-label')).toBe('Play')
  const names = await page.evaluate(async () => {
    // Makes frames slow. Scroll events have to wait for them too, since a browser sends them with the next frame.
    const frame = window.requestAnimationFrame.bind(window)
    // Waits for the next multiple of 150 ms before asking for a real frame: at 400 ms the
    // remainder is 100, so the wait is 50. Requests made within the same 150 ms thus come due
    // together.
    const nextFrame = (draw: FrameRequestCallback) =>
      window.setTimeout(() => frame(draw), 150 - (performance.now() % 150))
    window.requestAnimationFrame = nextFrame
    const onScroll = (event: Event) => {
      // The event sent on below isn't trusted, so it passes here; without this check it would be
      // held back again and again.
      if (!event.isTrusted) return
      event.stopImmediatePropagation()
      nextFrame(() => event.target!.dispatchEvent(new Event('scroll')))
    }
    window.addEventListener('scroll', onScroll, { capture: true })
    const press = async (key: string, times: number) => {
      for (let i = 0; i < times; i++) {
        for (const type of ['keydown', 'keyup'])
          document.getElementById('root')!.dispatchEvent(new KeyboardEvent(type, { key, bubbles: true }))
        await new Promise((resolve) => setTimeout(resolve, 4))
      }
      return document.querySelector('[data-focused]')?.ariaLabel
    }
    return [await press('ArrowDown', 26), await press('ArrowRight', 20), await press('ArrowUp', 25)]
  })
  // 26 down is rail 26, beginning with 25 × 60 + 1 = 1501, and 20 ahead is 1521. 25 up from there
  // is rail 1, entered at its first film.
  expect(names).toEqual(['Film 1501', 'Film 1521', 'Film 1'])
})

for (const { dir, ahead } of [
  { dir: 'ltr', ahead: 'ArrowRight' },
  { dir: 'rtl', ahead: 'ArrowLeft' },
]) {
  test(`a rail takes the elements of one that has gone, and shows nothing of it (${dir})`, async () => {
    const page = await gallery.open('rails', { dir, calm: '' })
    const focused = page.locator('[data-focused]')
    const name = () => focused.getAttribute('aria-label')
    await expect.poll(name).toBe('Play')
    // Presses the key `times` times, and notes whatever isn't where it belongs in a frame: films, pictures or the
    // focus.
    const walk = (key: string, times: number) =>
      page.evaluate(
        async ([key, times]) => {
          const wrong = new Set<string>()
          let made = 0
          const look = () => {
            if (document.querySelectorAll('[data-focused]').length !== 1) wrong.add('focus')
            for (const heading of document.querySelectorAll('h2')) {
              const category = heading.textContent.split(' ')[1]
              for (const tile of heading.closest('[style*=order]')!.querySelectorAll('[role=button]')) {
                const film = Number(tile.ariaLabel!.split(' ')[1])
                // A tile that has no picture yet gets an address that passes the check, so only a
                // picture of another film counts as wrong.
                const address = new URL(tile.querySelector('img')?.src ?? `?url=/${film}`, location.href)
                const picture = address.searchParams.get('url')!
                // Film 201 belongs to category 4, since 201 / 60 rounds up to 4. The slash keeps
                // film 1 from matching a picture that ends in `/201`.
                if (`${Math.ceil(film / 60)}` !== category || !picture.endsWith(`/${film}`))
                  wrong.add(`category ${category}: film ${film}, ${picture}`)
              }
            }
          }
          const observer = new MutationObserver((changes) => {
            for (const { addedNodes } of changes)
              for (const node of addedNodes) if (node instanceof HTMLDivElement) made++
          })
          observer.observe(document.getElementById('root')!, { childList: true, subtree: true })
          for (let i = 0; i < times; i++) {
            for (const type of ['keydown', 'keyup'])
              document.getElementById('root')!.dispatchEvent(new KeyboardEvent(type, { key, bubbles: true }))
            // Looks in each of four frames after a key, since a leftover of the former film might
            // show for a single frame only.
            for (let frame = 0; frame < 4; frame++) await new Promise(requestAnimationFrame).then(look)
          }
          observer.disconnect()
          return { wrong: [...wrong], made }
        },
        [key, times] as const,
      )
    // Lets the focused tile's picture load before the next walk, so that elements with a finished
    // picture are among those to be reused.
    const pictureCame = () => expect.poll(() => focused.locator('[data-loaded]').count()).toBe(1)
    expect((await walk('ArrowDown', 4)).wrong).toEqual([])
    expect((await walk(ahead, 20)).wrong).toEqual([])
    await pictureCame()
    const down = await walk('ArrowDown', 12)
    expect(down.wrong).toEqual([])
    // A dozen rails of a dozen films have come, nearly all of them in elements that were there already.
    expect(down.made).toBeLessThan(60)
    await expect.poll(name).toBe('Film 901')
    await pictureCame()
    expect((await walk('ArrowUp', 12)).wrong).toEqual([])
    await expect.poll(name).toBe('Film 201')
  })
}
