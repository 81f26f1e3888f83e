import { setSteadyClock } from '../../core/steady_clock.ts'
import { whenSet } from '../../core/wall_clock.ts'
import type { Remote } from '../calls/peer.ts'
import type { DeviceService } from '../contracts.ts'

/**
 * Gives the page a clock that nobody sets. The browser's own clock stands still while the machine sleeps, so it is
 * corrected after each leap of the system's clock, which may mean that the machine has slept.
 */
export async function followMachineClock(device: Pick<Remote<DeviceService>, 'uptimeMs'>) {
  let aheadMs = 0
  const compare = async () => {
    aheadMs = (await device.uptimeMs()) - performance.now()
  }
  await compare()
  setSteadyClock(() => performance.now() + aheadMs, 0)
  whenSet(() => void compare().catch(() => {})) // fails without the host
}
