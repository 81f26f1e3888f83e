import { execFileSync, fork, spawn, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { chromium, type Page } from 'playwright-core'
import { findOnlyReachable } from '../../tools/reachable.ts'
import { ensurePage } from '../../tools/setup.mjs'
import { findChromium } from '../../tools/system_packages.mjs'

/**
 * The program as a user starts it, in its real window, on a screen that only this test sees. It also shows what
 * Chromium itself puts around or over the page; to test only the page, `TestProgram` is quicker. Needs
 * `hasVirtualScreen()`.
 */
export class TestWindow {
  readonly page: Page
  readonly home: string
  readonly #display: string
  readonly #screen: ChildProcess
  readonly #launcher: ChildProcess

  private constructor(page: Page, home: string, display: string, screen: ChildProcess, launcher: ChildProcess) {
    this.page = page
    this.#display = display
    this.home = home
    this.#screen = screen
    this.#launcher = launcher
  }

  /**
   * Opens the window. `language` is the system's, such as `fr_FR`. `isManaged` starts a window manager: only with one
   * can a window stay above another.
   */
  static async open(
    language: string,
    {
      device = 'television',
      isManaged = false,
      home,
    }: {
      device?: 'television' | 'phone'
      isManaged?: boolean
      /** The folder that an earlier window has left with `keepsHome`. */
      home?: string
    } = {},
  ): Promise<TestWindow> {
    await ensurePage()
    home ??= await mkdtemp(join(tmpdir(), 'qorvane-window-'))
    await rm(join(home, debuggingPortFile), { force: true })
    // The virtual screen ends with its last window, even if nobody is left to close it.
    const screen = spawn('Xvfb', ['-displayfd', '3', '-terminate', '-screen', '0', '1600x900x24', '-fbdir', home], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    })
    const [display] = (await once(screen.stdio[3]!, 'data')) as [Buffer]
    const DISPLAY = `:${display.toString().trim()}`
    // The window manager ends with the screen.
    if (isManaged) spawn('openbox', { env: { ...process.env, DISPLAY }, stdio: 'ignore' })
    // The launcher has the window's own debugging pipe, so the test needs another way in.
    const browser = join(home, 'chromium')
    await writeFile(browser, `#!/bin/sh\nexec '${findChromium()}' "$@" --remote-debugging-port=0\n`, { mode: 0o700 })
    const launcher = fork(fileURLToPath(new URL('launcher/main.ts', import.meta.url)), {
      env: {
        ...process.env,
        DISPLAY,
        QORVANE_DEVICE: device,
        LC_ALL: `${language}.UTF-8`,
        QORVANE_HOME: home,
        QORVANE_PORT: '0',
        QORVANE_WINDOW: '',
        QORVANE_CHROMIUM: browser,
      },
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    })
    const page = await pageOf(home, launcher)
    return new TestWindow(page, home, DISPLAY, screen, launcher)
  }

  /** Connects again after a crash: the page that comes back is another one to the test. */
  attachAgain(): Promise<Page> {
    return pageOf(this.home, this.#launcher)
  }

  /** How much of the window shows something else than the page, from 0 to 1. */
  async coveredShare(): Promise<number> {
    const file = join(this.home, 'page.png')
    await this.page.screenshot({ path: file })
    const [left, top, width, height] = await this.page.evaluate(() => [screenX, screenY, outerWidth, outerHeight])
    const page = brightness(file, `scale=${width}:${height}`)
    const shown = brightness(join(this.home, 'Xvfb_screen0'), `crop=${width}:${height}:${left}:${top}`)
    return page.filter((value, index) => Math.abs(value - shown[index]!) > 4).length / page.length
  }

  /** Presses a key of the machine itself, which Chromium gets before the page. */
  press(key: string) {
    execFileSync('xdotool', ['key', key], { env: { ...process.env, DISPLAY: this.#display } })
  }

  /** Clicks in a window that Chromium opens beside the page, at a place counted from its upper left corner. */
  click(title: string, x: number, y: number) {
    const place = ['search', '--name', title, 'mousemove', '--window', '%1', String(x), String(y)]
    execFileSync('xdotool', [...place, 'click', '1'], { env: { ...process.env, DISPLAY: this.#display } })
  }

  async close({ keepsHome = false } = {}) {
    this.#launcher.kill()
    if (this.#launcher.exitCode === null) await once(this.#launcher, 'exit')
    this.#screen.kill()
    if (!keepsHome) await rm(this.home, { recursive: true, force: true })
  }
}

async function pageOf(home: string, launcher: ChildProcess): Promise<Page> {
  const window = await chromium.connectOverCDP(`http://127.0.0.1:${await debuggingPort(home, launcher)}`)
  const page = window.contexts()[0]!.pages()[0]!
  await page.waitForURL('http://*.localhost:*/**')
  return findOnlyReachable(page)
}

const debuggingPortFile = 'window-1/DevToolsActivePort'

/** Waits for the port, which Chromium writes to a file as soon as it listens. */
async function debuggingPort(home: string, launcher: ChildProcess): Promise<string> {
  while (launcher.exitCode === null) {
    try {
      const [port, path] = readFileSync(join(home, debuggingPortFile), 'utf8').split('\n')
      if (path) return port!
    } catch {
      // Chromium hasn't written the file yet
    }
    await sleep(50)
  }
  throw new Error('the program ended without a window')
}

/** The brightness of a picture in a grid of 64 by 36 fields, each from 0 to 255. */
function brightness(picture: string, filter: string): Buffer {
  const format = picture.endsWith('.png') ? [] : ['-f', 'image2', '-c:v', 'xwd']
  const output = ['-vf', `${filter},scale=64:36:flags=area`, '-f', 'rawvideo', '-pix_fmt', 'gray', '-']
  return execFileSync('ffmpeg', ['-loglevel', 'error', ...format, '-i', picture, ...output])
}
