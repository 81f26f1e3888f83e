import { flushSync } from 'react-dom'
import type { Async } from '../../../core/state/async.ts'
import { state, type Container, type Provider } from '../../../core/state/container.ts'
import { NewestRun } from '../../../core/state/newest_run.ts'
import { untilData } from '../../../core/state/until_data.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import type { GridProgramme } from '../../../database/epg_dao.ts'
import { appDatabase } from '../../../platform/services.ts'
import { focusMemory } from '../../../ui/focus/focus_memory.ts'
import { focusRegistry } from '../../../ui/focus/focus_registry.ts'
import { RowPool } from '../../../ui/lists/row_pool.ts'
import { RowsAcross } from '../../../ui/lists/rows_across.ts'
import { afterNextFrame } from '../../../ui/motion/frames.ts'
import { lastWatchedChannelId } from '../../library/application/last_watched.ts'
import { GuideBlocks, guideWindowState } from '../application/guide_programmes.ts'
import {
  atTimeOf,
  guideWindowAround,
  guideWindowBefore,
  guideWindowForDay,
  isSameCalendarDay,
  pageGuideWindow,
  type GuideBounds,
  type TimeWindow,
} from '../application/guide_window.ts'
import { GuideScale } from './guide_metrics.ts'

export const guideRows = 'guide.row'
export const emptyZone = 'guide.empty'
export const toolbarZone = 'guide.toolbar'
export const toolbarMemory = { scope: 'guide', section: 'toolbar' }

/**
 * The hours that the guide is about to show. The rows draw them beforehand, out of sight and a few rows per frame,
 * since all at once would hold up the page. Rows with an index below `rows` draw them already.
 */
export const nextGuideView = state<{ view: { scale: GuideScale; blocks: GuideBlocks }; rows: number } | null>(
  'nextGuideView',
  () => null,
)

/**
 * The earliest time in view when the guide last stopped scrolling, in milliseconds, or 0 on televisions. Only programmes
 * that run at this time keep their titles in view. If all did, the browser would make a layer of each title, and
 * scrolling would take twice the work.
 */
export const guideViewStart = state('guideViewStart', 0)

/** What the grid shows now. Keys and fingers act on it. */
interface Shown {
  readonly channels: readonly ListedChannel[]
  readonly scale: GuideScale
}

/** Knows where the user is in the guide, and moves the focus and the shown hours. */
export class GuidePage {
  readonly pool = new RowPool<ListedChannel>()
  readonly across = new RowsAcross()
  /** Whether the shown hours follow the clock, as at first and after a press on "Now". */
  followsNow = true
  /** The channel whose row had the focus last. `isInColumn` tells whether the focus was on the channel itself. */
  channelId: number | null = null
  isInColumn = false
  readonly #c: Container
  readonly #tellFailure: () => void
  readonly #moves = new NewestRun()
  readonly #turns = new NewestRun()
  #shown: Shown | null = null
  #isTurning = false

  constructor(c: Container, tellFailure: () => void) {
    this.#c = c
    this.#tellFailure = tellFailure
    c.set(guideWindowState, guideWindowAround(new Date()))
  }

  /** Remembers what the grid shows, or null while there are no rows. */
  show(shown: Shown | null) {
    this.#shown = shown
    if (!this.#scrolling) this.#keepTitlesInView()
  }

  /** Remembers the row that has the focus or is about to get it. */
  enterRow(channelId: number | null, isInColumn: boolean) {
    this.channelId = channelId
    this.isInColumn = isInColumn
  }

  #hasEntered = false

  /** Focuses the only button of the problem that is shown in place of the rows. */
  async focusProblem() {
    const isNewest = this.#moves.start()
    // Once the problem is solved, the focus enters the rows as at the start.
    this.#hasEntered = false
    const zone = await focusRegistry.waitForTarget(emptyZone, { guard: isNewest })
    if (isNewest()) await zone?.requestFocus()
  }

  /** Focuses the programme on air, in the row that was asked for or else watched last. Only the first call does so. */
  async enter(askedFor: number | null) {
    if (this.#hasEntered) return
    this.#hasEntered = true
    const isNewest = this.#moves.start()
    this.#showTime(new Date())
    const last = untilData(this.#c, lastWatchedChannelId, AbortSignal.timeout(1000))
    const watched = await last.catch(() => null) // without a watched channel, the first row will do
    const known = new Set(this.#shown?.channels.map(({ id }) => id))
    const wanted = [askedFor, watched].find((id) => typeof id === 'number' && known.has(id))
    if (!isNewest()) return
    await this.focusTime(new Date(), wanted ?? null)
    // Up from the rows leads to "Now". Otherwise it would lead to "Close", which had the focus while the rows loaded.
    focusMemory.remember(toolbarMemory, 'now')
  }

  /** Gives up a focus that the program was about to set, since the user has done something else. */
  readonly userActs = () => this.#moves.cancel()

  /** The focus zone in which the user was last. Without rows, the zone of the problem shown in their place. */
  get lastZone(): string {
    const channel = this.#shown?.channels[this.#lastIndex]
    return channel ? `${guideRows}${this.isInColumn ? '.column' : ''}.${channel.id}` : emptyZone
  }

  /** Moves the focus back into the grid, where the user was. */
  focusLastRow() {
    focusRegistry.focusZone(this.lastZone).catch(reportError)
  }

  revealLastRow() {
    this.pool.revealAmid(this.#lastIndex)
  }

  /** Moves the focus to the toolbar, which may stand above thousands of rows. */
  openTools() {
    this.userActs()
    focusRegistry.focusZone(toolbarZone, 'now').catch(reportError)
  }

  /** The channel in whose row the user is. After scrolling with a finger that is a row in view, not the focused one. */
  get #channelHere(): number | null {
    if (this.#shown && !this.pool.isInView(this.#lastIndex)) {
      return this.#shown.channels[this.pool.firstInView + 1]?.id ?? this.channelId
    }
    return this.channelId
  }

  get #lastIndex(): number {
    return Math.max(0, this.#shown?.channels.findIndex(({ id }) => id === this.channelId) ?? 0)
  }

  /** Focuses the programme at `time` in the channel's row. By default that is the row in which the user is. */
  async focusTime(time: Date, channelId = this.#channelHere) {
    const isNewest = this.#moves.start()
    if (!this.#shown) return
    const { scale, channels } = this.#shown
    this.enterRow(channelId, false)
    this.across.cursor = scale.placeOf(time)
    this.#showTime(time)
    this.revealLastRow()
    const zoneId = `${guideRows}.${channels[this.#lastIndex]?.id}`
    const zone = await focusRegistry.waitForTarget(zoneId, { guard: isNewest, maxFrames: 600 })
    if (isNewest()) await zone?.requestFocus()
  }

  /** Scrolls to the time if it is out of view, and shows a part of what comes before it. */
  #showTime(time: Date) {
    const { across } = this
    const place = this.#shown?.scale.placeOf(time) ?? 0
    const { start, end } = across.inView
    if (place < start || place > end - 80) across.scrollTo(place - (end - start) / 6)
  }

  get bounds(): GuideBounds {
    return this.#shown?.scale.bounds ?? this.#c.read(guideWindowState)
  }

  /** Shows another day at the time of day that the user is looking at, or today at the present time. */
  async goToDay(day: Date) {
    const now = new Date()
    const isToday = isSameCalendarDay(day, now)
    const time = this.#shown?.scale.timeAt(this.across.cursor) ?? now
    await this.turnTo(guideWindowForDay(day, time, this.bounds, now), isToday ? now : atTimeOf(day, time))
    this.followsNow = isToday
  }

  async goToNow() {
    const now = new Date()
    const { start, end } = this.#c.read(guideWindowState)
    if (now < start || now >= end) await this.turnTo(guideWindowAround(now), now)
    else await this.focusTime(now)
    this.followsNow = true
  }

  /** Shows later hours when the user leaves a row at its end, which is at `lastStop`. False at the guide's end. */
  turnForward(channel: ListedChannel, lastStop: Date): boolean {
    const page = pageGuideWindow(this.#c.read(guideWindowState), this.bounds, true)
    if (!page) return false
    if (!this.#isTurning) this.#turnToNext(channel, lastStop, page).catch(reportError)
    return true
  }

  /** Turns the guide to the channel's next programme, which may begin much later than `lastStop`. */
  async #turnToNext({ playlistId, providerStreamId }: ListedChannel, lastStop: Date, page: TimeWindow) {
    const isNewest = this.#moves.start()
    const { epgProgrammes } = this.#c.read(appDatabase)
    const next = await epgProgrammes.findProgrammeFrom(playlistId, providerStreamId, lastStop).catch(() => null)
    if (!isNewest()) return
    const { bounds } = this
    if (!next || next.start >= bounds.end) await this.turnTo(page, lastStop)
    else await this.turnTo(next.start < page.end ? page : guideWindowBefore(next.start, bounds), next.start)
  }

  /** Turns the guide back to the programme before `first`, or focuses the row's channel if there is none. */
  async turnBack(channel: ListedChannel, first: Pick<GridProgramme, 'start'>) {
    if (this.#isTurning) return
    const isNewest = this.#moves.start()
    const { bounds } = this.#shown!.scale
    const window = this.#c.read(guideWindowState)
    const { epgProgrammes } = this.#c.read(appDatabase)
    const before = await epgProgrammes
      .findProgrammeBefore(channel.playlistId, channel.providerStreamId, first.start)
      .catch(() => null)
    if (!isNewest()) return
    if (!before || before.stop <= bounds.start || window.start <= bounds.start) {
      await focusRegistry.focusZone(`${guideRows}.column.${channel.id}`)
      return
    }
    const page = pageGuideWindow(window, bounds, false)
    const isNear = first.start <= window.start && page !== null && before.stop > page.start
    const end = Math.min(first.start.getTime(), before.stop.getTime())
    await this.turnTo(isNear ? page : guideWindowBefore(before.start, bounds), new Date(end - 60_000))
  }

  /** Turns the guide to other hours when a finger has scrolled to the edge of the window. */
  readonly scrolledAcross = (forward: boolean) => {
    this.userActs()
    if (!this.#shown) return
    const { scale } = this.#shown
    if (scale.metrics.arrangement === 'television' || this.#isTurning) return
    const { start, end } = this.across.inView
    let window = this.#c.read(guideWindowState)
    const isBeyond = () => (forward ? end > scale.placeOf(window.end) - 24 : start < scale.placeOf(window.start) + 24)
    const first = window
    while (isBeyond()) {
      const next = pageGuideWindow(window, scale.bounds, forward)
      if (!next) break
      window = next
    }
    if (window !== first) this.#turnUnderFinger(window).catch(reportError)
  }

  /** Set while the guide scrolls, and for a moment after. */
  #scrolling: ReturnType<typeof setTimeout> | undefined

  /** Called while the guide scrolls. Titles move into view only when it rests, or they would hold up the finger. */
  readonly scrolled = () => {
    clearTimeout(this.#scrolling)
    this.#scrolling = setTimeout(() => {
      this.#scrolling = undefined
      this.#keepTitlesInView()
    }, 250)
  }

  #keepTitlesInView() {
    if (!this.#shown) return
    const { scale } = this.#shown
    const isTelevision = scale.metrics.arrangement === 'television'
    this.#c.set(guideViewStart, isTelevision ? 0 : scale.timeAt(this.across.inView.start).getTime())
  }

  async #turnUnderFinger(window: TimeWindow) {
    if (await this.#turn(window, true)) this.followsNow = false
  }

  followClock(now: Date) {
    const { start, end } = this.#c.read(guideWindowState)
    if (!this.followsNow || !this.#shown) return
    const hour = 60 * 60_000
    const next =
      now > end
        ? guideWindowAround(now)
        : end.getTime() - now.getTime() < hour / 2
          ? { start: new Date(start.getTime() + hour), end: new Date(end.getTime() + hour) }
          : null
    if (next) this.#turn(next).catch(reportError)
  }

  /**
   * Shows another window once its programmes are there, and then focuses the programme at the given time. Until then, and
   * if they can't be read, all stays as it is.
   */
  async turnTo(window: TimeWindow, focusAt: Date) {
    const isNewest = this.#moves.start()
    if (!(await this.#turn(window))) return
    this.followsNow = false
    if (isNewest()) await this.focusTime(focusAt)
  }

  async #turn(window: TimeWindow, underFinger = false): Promise<boolean> {
    const isNewest = this.#turns.start()
    if (!this.#shown) {
      // Without rows to draw, the new hours show at once. An earlier turn that is still being drawn is dropped.
      this.#isTurning = false
      this.#c.set(guideWindowState, window)
      this.#c.set(nextGuideView, null)
      return true
    }
    const { channels, scale } = this.#shown
    const next = new GuideScale(scale.metrics, scale.bounds, window)
    const blocks = new GuideBlocks(channels, next.drawn)
    this.#isTurning = true
    try {
      const wanted = new Set(
        [this.pool.firstInView, this.pool.firstInView + 15, this.#lastIndex].map((i) => blocks.at(i)),
      )
      await Promise.all([...wanted].map(async (block) => block && (await loaded(this.#c, block))))
      const view = { scale: next, blocks }
      const { firstInView } = this.pool
      for (let rows = firstInView + 3; isNewest() && rows < firstInView + 15; rows += 3) {
        flushSync(() => this.#c.set(nextGuideView, { view, rows }))
        await new Promise<void>((resolve) => afterNextFrame(resolve))
      }
    } catch {
      if (isNewest()) {
        this.#c.set(nextGuideView, null)
        this.across.backIntoRange()
        this.#tellFailure()
      }
      return false
    } finally {
      if (isNewest()) this.#isTurning = false
    }
    if (!isNewest()) return false
    flushSync(() => {
      this.#c.set(guideWindowState, window)
      this.#c.set(nextGuideView, null)
    })
    if (!underFinger) this.across.backIntoRange()
    return true
  }
}

/** Resolves when the value is there, and rejects when it can't be read. */
function loaded<T>(c: Container, watched: Provider<Async<T>>): Promise<void> {
  return new Promise((resolve, reject) => {
    const look = () => {
      const now = c.read(watched)
      if (now.status === 'loading') return
      stop()
      if (now.status === 'data') resolve()
      else {
        // Forgets the failure, so that the value is read anew the next time.
        c.invalidate(watched)
        reject(now.error as Error)
      }
    }
    const stop = c.listen(watched, look)
    look()
  })
}
