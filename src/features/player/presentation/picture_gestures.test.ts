import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Container } from '../../../core/state/container.ts'
import { changingLevel, deviceVolume, screenBrightness } from '../../playback/application/device_output.ts'
import type { PlayerController } from '../../playback/application/player_controller.ts'
import { Fingers } from './fingers.ts'
import { HeldSeek } from './held_seek.ts'
import { pictureGestures } from './picture_gestures.ts'
import type { PlayerPage as PictureGestureTarget } from './player_page.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/** An upright phone's picture, 300 by 200, with a channel or with a film at 1:40. */
function picture({ isLive = true, layout = 'phone', dir = 'ltr' }: Partial<PictureGestureTarget> & { dir?: string }) {
  vi.stubGlobal('reportError', () => {})
  vi.stubGlobal('requestAnimationFrame', (draw: () => void) => setTimeout(draw, 16))
  vi.stubGlobal('cancelAnimationFrame', clearTimeout)
  vi.stubGlobal('document', { documentElement: { dir, dataset: { layout: 'television' } } })
  const did: string[] = []
  const note = (what: string) => () => void did.push(what)
  const player = {
    seekTo: async (ms: number) => void did.push(`to ${ms / 1000}`),
    seekBy: async (ms: number) => void did.push(`by ${ms / 1000}`),
  } as PlayerController
  const c = new Container()
  const page = {
    c,
    player,
    layout,
    isLive,
    seek: isLive ? null : new HeldSeek(() => ({ positionMs: 100_000, durationMs: 130_000, player })),
    wakeControls() {},
    toggleControls: note('controls'),
    openChannels: note('channels'),
    openOptions: note('options'),
    refuseSeek: note('no'),
    cycleAspect: note('aspect'),
    zap: (step) => void did.push(`zap ${step}`),
  } satisfies Partial<PictureGestureTarget> as unknown as PictureGestureTarget
  const { handlers } = new Fingers(() => pictureGestures(page))
  const currentTarget = {
    getBoundingClientRect: () => ({ left: 0, width: 300, height: 200 }) as DOMRect,
    setPointerCapture() {},
  }
  const touch = (kind: keyof typeof handlers, [clientX, clientY]: Place, pointerId = 1) => {
    const event = { pointerId, isPrimary: pointerId === 1, button: 0, timeStamp: performance.now(), currentTarget }
    handlers[kind]({ ...event, clientX, clientY })
  }
  /** Moves one finger, in ten steps. */
  const drag = (from: Place, to: Place, ms = 1000) => {
    touch('onPointerDown', from)
    for (let step = 1; step <= 10; step++) {
      vi.advanceTimersByTime(ms / 10)
      touch('onPointerMove', [0, 1].map((axis) => from[axis]! + ((to[axis]! - from[axis]!) * step) / 10) as Place)
    }
    touch('onPointerUp', to)
  }
  const tap = (at: Place) => {
    touch('onPointerDown', at)
    touch('onPointerUp', at)
  }
  return { c, did, touch, drag, tap }
}
type Place = [x: number, y: number]

const middle: Place = [150, 100]

test.each<[string, Parameters<typeof picture>[0], Place, ms: number, string[]]>([
  ['48 up: the next channel', {}, [0, -48], 1000, ['zap 1']],
  ['47 up, slowly', {}, [0, -47], 1000, []],
  ['30 down, fast: the one before', {}, [0, 30], 40, ['zap -1']],
  ['up on a tablet', { layout: 'tablet' }, [0, -90], 1000, []],
  ['up on a film', { isLive: false }, [0, -90], 1000, []],
  ['to the right: the channels', {}, [48, 0], 1000, ['channels']],
  ['to the left, where nothing is open', {}, [-48, 0], 1000, ['no']],
  ['in Arabic', { dir: 'rtl' }, [-48, 0], 1000, ['channels']],
  ['by a mouse on a television', { layout: 'television' }, [48, 0], 1000, ['no']],
  ['over half of a film’s picture: a minute, but not beyond the end', { isLive: false }, [150, 0], 1000, ['to 130']],
  ['back by a tenth', { isLive: false }, [-30, 0], 1000, ['to 88']],
  ['the same in Arabic', { isLive: false, dir: 'rtl' }, [-30, 0], 1000, ['to 112']],
])('a swipe from the middle %s', (_, at, [x, y], ms, expected) => {
  const { did, drag } = picture(at)
  drag(middle, [middle[0] + x, middle[1] + y], ms)
  expect(did).toEqual(expected)
})

test('the edges set brightness and volume, and change places in Arabic', () => {
  const { c, did, drag, touch } = picture({})
  drag([290, 20], [290, 120])
  expect(c.read(deviceVolume)).toBe(0.5)
  drag([10, 20], [10, 520])
  expect(c.read(screenBrightness)).toBe(0.01)
  touch('onPointerDown', [290, 100])
  touch('onPointerMove', [290, 60])
  expect([c.read(deviceVolume), c.read(changingLevel)]).toEqual([0.7, 'volume'])
  touch('onPointerCancel', [290, 60])
  expect([c.read(changingLevel), did]).toEqual([null, []])
  const arabic = picture({ dir: 'rtl' })
  arabic.drag([10, 20], [10, 120])
  expect(arabic.c.read(deviceVolume)).toBe(0.5)
})

test('one tap shows the controls, two jump by 10 s in a film, to the side that was tapped in any language', () => {
  const live = picture({})
  live.tap(middle)
  expect(live.did).toEqual(['controls'])
  const film = picture({ isLive: false, dir: 'rtl' })
  film.tap([200, 100])
  film.tap([200, 100])
  film.tap([100, 100])
  film.tap([100, 100])
  vi.advanceTimersByTime(1000)
  film.tap(middle)
  vi.advanceTimersByTime(1000)
  expect(film.did).toEqual(['by 10', 'by -10', 'controls'])
})

test('a finger that rests opens the options, and does nothing more; one that moves doesn’t', () => {
  const { did, drag, touch } = picture({})
  touch('onPointerDown', middle)
  vi.advanceTimersByTime(520)
  touch('onPointerUp', middle)
  drag(middle, [150, 52])
  // A finger that only trembles still taps, and one that moves slowly still swipes.
  drag(middle, [150, 91])
  drag(middle, [150, 52], 4000)
  expect(did).toEqual(['options', 'zap 1', 'controls', 'zap 1'])
})

test('two fingers change the format; the next single one doesn’t', () => {
  const { did, drag, touch } = picture({})
  touch('onPointerDown', [100, 100])
  touch('onPointerDown', [200, 100], 2)
  touch('onPointerMove', [60, 100])
  touch('onPointerUp', [60, 100])
  touch('onPointerUp', [200, 100], 2)
  drag(middle, [150, 20])
  expect(did).toEqual(['aspect', 'zap 1'])
})
