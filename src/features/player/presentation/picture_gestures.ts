import { focusHapticTick } from '../../../core/device/haptics.ts'
import { isRightToLeft } from '../../../ui/focus/focus_zone.ts'
import { changingLevel, outputLevels, type OutputLevel } from '../../playback/application/device_output.ts'
import { swipeOf, type FingerDrag, type FingerPlace, type FingerTarget } from './fingers.ts'
import { skipMs } from './held_seek.ts'
import type { PlayerPage } from './player_page.ts'

/** How far a film moves when a finger drags across the whole picture. */
const scrubSeconds = 120

/** What fingers do on the picture. */
export const pictureGestures = (page: PlayerPage): FingerTarget => ({
  drag(axis, from) {
    page.wakeControls()
    return axis === 'x' ? sideways(page, from) : upOrDown(page, from)
  },
  tap: () => page.toggleControls(),
  hold: () => page.openOptions(),
  get doubleTap() {
    if (!page.seek) return null
    return ({ across }: FingerPlace) => {
      page.wakeControls()
      page.player.seekBy(across < 0.5 ? -skipMs : skipMs).catch(reportError)
    }
  },
  twoFingers() {
    page.wakeControls()
    page.cycleAspect()
  },
})

function sideways(page: PlayerPage, { width }: FingerPlace): FingerDrag | null {
  const { seek } = page
  const towardsEnd = isRightToLeft() ? -1 : 1
  if (seek) {
    seek.scrub(0)
    return {
      move(way) {
        page.wakeControls()
        seek.scrub(Math.round((towardsEnd * way * scrubSeconds) / width) * 1000)
      },
      end: () => seek.letGo(),
      cancel: seek.drop,
    }
  }
  if (!page.isLive) return null
  if (page.layout === 'television') {
    page.refuseSeek()
    return null
  }
  return {
    end(way, speed) {
      const swipe = swipeOf(way, speed) * towardsEnd
      if (swipe < 0) page.refuseSeek()
      if (swipe <= 0) return
      focusHapticTick()
      page.openChannels()
    },
  }
}

function upOrDown(page: PlayerPage, { across, height }: FingerPlace): FingerDrag | null {
  const fromStart = isRightToLeft() ? 1 - across : across
  if (fromStart < 1 / 3) return changeLevel(page, 'brightness', height)
  if (fromStart > 2 / 3) return changeLevel(page, 'volume', height)
  if (!page.isLive || page.layout !== 'phone') return null
  return {
    end(way, speed) {
      const swipe = swipeOf(way, speed)
      if (swipe === 0) return
      focusHapticTick()
      page.zap(swipe < 0 ? 1 : -1)
    },
  }
}

function changeLevel(page: PlayerPage, level: OutputLevel, height: number): FingerDrag {
  const { c } = page
  const { value, lowest } = outputLevels[level]
  const before = c.read(value)
  const end = () => c.set(changingLevel, null)
  c.set(changingLevel, level)
  return {
    move(way) {
      page.wakeControls()
      // Only steps of a hundredth count, since each change goes to the engine.
      const wanted = Math.round((before - way / height) * 100) / 100
      c.set(value, Math.min(Math.max(wanted, lowest), 1))
    },
    end,
    cancel: end,
  }
}
