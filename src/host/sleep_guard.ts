import { spawn, type ChildProcess } from 'node:child_process'
import { AppLogger } from '../core/log/logger.ts'
import { callAt } from '../core/wall_clock.ts'
import { awakeBeforeMs } from '../features/library/application/recording.ts'

/**
 * If a helper program ran for longer than this, it has worked, and the helpers are tried again from the first one on.
 * If it ended sooner, the next one is tried.
 */
const worksAfterMs = 60_000

/**
 * Keeps the machine awake for recordings, by a helper program that runs as long as that is needed. The display may
 * sleep. Where no such program works, the machine sleeps as it likes.
 */
export class SleepGuard {
  #waiting = new AbortController()
  #helper: ChildProcess | null = null

  /** Keeps the machine awake from an hour before this time on; without a time it may sleep. */
  keepAwakeFor(startAt: number | null) {
    this.#waiting.abort()
    this.#waiting = new AbortController()
    const isWanted = startAt !== null && startAt - awakeBeforeMs <= Date.now()
    if (!isWanted) this.#letSleep()
    if (startAt === null || this.#helper) return
    callAt(new Date(startAt - awakeBeforeMs), () => this.#start(helpers()), this.#waiting.signal)
  }

  #start([command, ...others]: readonly Command[]) {
    if (!command) return AppLogger.info('nothing here keeps the machine awake for recordings')
    const [program, ...options] = command
    const startedAt = performance.now()
    const helper = spawn(program, options, { stdio: ['pipe', 'ignore', 'ignore'], windowsHide: true })
    this.#helper = helper
    const replace = () => {
      if (this.#helper !== helper) return
      this.#helper = null
      this.#start(performance.now() - startedAt > worksAfterMs ? helpers() : others)
    }
    helper.once('error', replace).once('exit', replace)
    helper.stdin.on('error', () => {}) // the helper has ended
  }

  #letSleep() {
    const helper = this.#helper
    this.#helper = null
    helper?.stdin?.end()
    helper?.kill()
  }
}

type Command = readonly [program: string, ...options: string[]]

/**
 * The commands that keep this system awake, the best first. Each one ends with our program: when its input closes, or
 * because it watches our process. They prevent sleep only, since some desktops keep the display on for whoever prevents
 * idleness.
 */
function helpers(): readonly Command[] {
  if (process.platform === 'darwin') return [['caffeinate', '-i', '-w', String(process.pid)]]
  if (process.platform === 'win32') return [['powershell', '-NoProfile', '-NonInteractive', '-Command', windowsScript]]
  const service = ['--what=sleep', '--who=Qorvane', '--why=Recording', '--mode=block', 'cat']
  const desktop: Command = ['gnome-session-inhibit', '--inhibit', 'suspend', '--reason', 'Recording', 'cat']
  const services: Command[] = [
    ['systemd-inhibit', ...service],
    ['elogind-inhibit', ...service],
  ]
  // GNOME itself sends the machine to sleep, and only heeds requests to its own session.
  return process.env.XDG_CURRENT_DESKTOP?.includes('GNOME') ? [desktop, ...services] : [...services, desktop]
}

/** `ES_CONTINUOUS | ES_SYSTEM_REQUIRED`. Windows heeds them for as long as the thread lives that has set them. */
const stayAwake = 0x80000001 | 0

const windowsScript = [
  `$kernel = Add-Type -PassThru -Name Power -Namespace Qorvane -MemberDefinition '[DllImport("kernel32.dll")] public static extern int SetThreadExecutionState(int state);'`,
  `if ($kernel::SetThreadExecutionState(${stayAwake}) -eq 0) { exit 1 }`,
  `Wait-Process -Id ${process.pid}`,
].join('; ')
