import type { ReactNode } from 'react'
import { Emitter } from '../../core/state/emitter.ts'

export type Transition = 'standard' | 'player' | 'gate' | 'none'

export interface Route {
  /** A pathname for `URLPattern`: "/player/:playlistId(\\d+)/:channelId(\\d+)". */
  readonly path: string
  readonly build: (match: RouteMatch) => ReactNode
  readonly transition: Transition
  /** The branch (main section) of the shell that the route belongs to. A branch starts at the first of its routes. */
  readonly branch?: number
}

export interface RouteMatch {
  readonly location: string
  readonly params: Readonly<Record<string, string | undefined>>
  readonly query: URLSearchParams
}

export type PopupKind = 'sheet' | 'dialog'

/** One page or popup on the stack. It stays the same object for as long as it is open. */
export interface Entry {
  readonly id: number
  /** The page's address; null for a popup, which has none. Changed by `setLocation` alone. */
  location: string | null
  readonly transition: Transition
  readonly popup: PopupKind | null
  readonly build: () => ReactNode
  readonly answer: (result: unknown) => void
  /**
   * Called before Back closes the page or popup, the newest first; true means that Back was used for something else.
   */
  readonly backHandlers: (() => boolean)[]
  /** The shell's branches if this is the shell's own page, else null. Each change replaces `state`. */
  readonly shell: { state: ShellState } | null
}

export interface ShellState {
  /** The branch that is shown. */
  readonly branch: number
  /** The stack of each branch. It is empty until the user has opened that branch. */
  readonly branches: readonly (readonly Entry[])[]
}

export interface NavigatorState {
  readonly stack: readonly Entry[]
}

export interface NavigatorOptions {
  routes: readonly Route[]
  /** Draws the shell around its branches. */
  buildShell: () => ReactNode
  notFound: () => ReactNode
  /** May return another location, which is opened instead, for example while the program still starts. */
  redirect?: (location: string) => string | null
  /** Where Back leads when there is nothing to go back to. */
  home?: string
  /** Whether Back leads nowhere from this location. */
  isHome?: (location: string) => boolean
}

/**
 * Keeps where the user is: a stack of pages and popups. Covered pages stay alive. A page that was pushed answers
 * whoever pushed it when it closes. The shell is one page that holds a stack for each of its branches; there is only
 * one shell.
 */
export class Navigator {
  state: NavigatorState = { stack: [] }
  readonly #options: NavigatorOptions
  readonly #patterns: { route: Route; pattern: URLPattern }[]
  readonly #changes = new Emitter<void>()
  #lastId = 0

  constructor(options: NavigatorOptions) {
    this.#options = options
    this.#patterns = options.routes.map((route) => ({ route, pattern: new URLPattern({ pathname: route.path }) }))
  }

  readonly listen = (changed: () => void) => this.#changes.listen(changed)

  /** The location of the page in front. */
  get location(): string {
    return frontLocation(this.state.stack) ?? '/'
  }

  /** Where Back leads from this page; null when it is the first one. */
  locationBelow(page: Entry): string | null {
    const { stack } = this.state
    return frontLocation(stack.slice(0, stack.indexOf(page)))
  }

  get top(): Entry | undefined {
    return this.state.stack.at(-1)
  }

  /** Replaces everything by this location; the shell's branches keep their state while the shell stays. */
  go(location: string) {
    const found = this.#find(location)
    const { branch } = found
    const old = this.state.stack
    const oldPages = withBranches(old)
    const shell = old.find((entry) => entry.shell)
    if (branch !== undefined && shell) {
      const root = shell.shell!.state.branches[branch]![0]
      // A page that is shown already keeps its state.
      showBranch(shell, branch, [root?.location === found.match.location ? root : this.#page(found)])
      this.#change([shell])
    } else if (old.length === 1 && old[0]!.location === found.match.location) return
    else this.#change([this.#pageOrShell(found)])
    const pages = withBranches(this.state.stack)
    for (const entry of oldPages) if (!pages.includes(entry)) entry.answer(undefined)
  }

  /**
   * Puts a page on top. When the page closes, the promise resolves with the result that was given to `pop`. Pages of
   * the shell go onto their branch: if the shell is covered, it comes to the front again.
   */
  push<Result = unknown>(location: string): Promise<Result | undefined> {
    const found = this.#find(location)
    const { branch } = found
    const shell = this.state.stack.find((entry) => entry.shell)
    return new Promise((resolve) => {
      const answer = resolve as (result: unknown) => void
      if (branch === undefined || !shell) return this.#change([...this.state.stack, this.#pageOrShell(found, answer)])
      const above = this.state.stack[this.state.stack.indexOf(shell) + 1]
      if (above) this.close(above)
      const pages = shell.shell!.state.branches[branch]!
      const isThere = pages.at(-1)?.location === found.match.location
      showBranch(shell, branch, isThere ? pages : [...pages, this.#page(found, answer)])
      this.#change(this.state.stack)
      if (isThere) answer(undefined)
    })
  }

  /** Opens a page whose answer nobody waits for. */
  open(location: string) {
    // The promise resolves when the page closes, and never fails.
    this.push(location).catch(() => {})
  }

  /**
   * Puts a page in the place of the one in front, and of the popups on it. Back leads where it would have led before,
   * and whoever pushed the old page is answered by the new one.
   */
  replace(location: string) {
    const found = this.#find(location)
    const { stack } = this.state
    const at = stack.findLastIndex((entry) => entry.popup === null)
    const old = stack[at]!
    if (found.branch !== undefined && stack.some((entry) => entry.shell)) {
      // The location opens in the shell, of which there is only one, so the page in front closes.
      if (!old.shell) this.close(old)
      return this.open(location)
    }
    this.#change([...stack.slice(0, at), this.#pageOrShell(found, old.answer)])
    for (const gone of withBranches(stack.slice(at)).reverse()) if (gone !== old) gone.answer(undefined)
  }

  /** Changes the address of a page that now shows something else, such as the next channel, for a later reload. */
  setLocation(page: Entry, location: string) {
    page.location = location
    this.#changes.emit()
  }

  /** Puts a sheet or dialog on top; the page below stays in view. */
  showPopup<Result>(popup: PopupKind, build: () => ReactNode): Promise<Result | undefined> {
    return new Promise((resolve) => {
      const answer = resolve as (result: unknown) => void
      this.#change([...this.state.stack, this.#entry({ location: null, transition: 'none', popup, build, answer })])
    })
  }

  /** Shows another branch of the shell, as the user has left it. */
  switchBranch(branch: number) {
    const shell = this.state.stack.findLast((entry) => entry.shell)
    if (!shell) return
    const pages = shell.shell!.state.branches[branch]!
    const start = this.#options.routes.find((route) => route.branch === branch)!
    showBranch(shell, branch, pages.length > 0 ? pages : [this.#page(this.#find(start.path))])
    this.#change(this.state.stack)
  }

  get canPop(): boolean {
    return this.state.stack.length > 1 || (shownBranch(this.top)?.length ?? 0) > 1
  }

  pop(result?: unknown) {
    const pages = shownBranch(this.top)
    const entry = pages && pages.length > 1 ? pages.at(-1) : this.top
    if (entry) this.close(entry, result)
  }

  /** Closes a page or popup, wherever it stands, and everything on top of it. The first page stays. */
  close(entry: Entry, result?: unknown) {
    const { stack } = this.state
    const shell = stack.find((one) => one.shell?.state.branches.some((pages) => pages.includes(entry)))?.shell
    const pages = shell ? shell.state.branches.find((one) => one.includes(entry))! : stack
    const at = pages.indexOf(entry)
    if (at < 1) return
    const rest = pages.slice(0, at)
    if (shell) {
      const { branch, branches } = shell.state
      shell.state = { branch, branches: branches.map((one) => (one === pages ? rest : one)) }
    }
    this.#change(shell ? stack : rest)
    for (const gone of withBranches(pages.slice(at)).reverse()) gone.answer(gone === entry ? result : undefined)
  }

  /** Closes all sheets and dialogs, also those below other pages. Whoever opened them gets undefined as the answer. */
  closePopups() {
    const { stack } = this.state
    const popups = stack.filter(({ popup }) => popup)
    if (popups.length === 0) return
    this.#change(stack.filter(({ popup }) => !popup))
    for (const gone of popups.reverse()) gone.answer(undefined)
  }

  /** Handles Back, from the remote control or the browser. Returns false when there is nothing left to go back to. */
  back(): boolean {
    // The shell is asked before its pages: an open side rail closes first.
    for (const entry of [this.top, shownBranch(this.top)?.at(-1)])
      if (entry?.backHandlers.findLast((handler) => handler())) return true
    if (!this.canPop && (this.#options.home === undefined || this.#options.isHome?.(this.location))) return false
    this.popOrGoHome()
    return true
  }

  popOrGoHome() {
    if (this.canPop) this.pop()
    else this.go(this.#options.home ?? '/')
  }

  #find(location: string): Found {
    const wanted = this.#options.redirect?.(location) ?? location
    const { pathname, searchParams: query } = new URL(`http://page${wanted}`)
    for (const { route, pattern } of this.#patterns) {
      const params = pattern.exec({ pathname })?.pathname.groups
      if (params) return { route, branch: route.branch, match: { location: wanted, params, query } }
    }
    return { route: null, branch: undefined, match: { location: wanted, params: {}, query } }
  }

  #page({ route, match }: Found, answer?: Entry['answer']): Entry {
    return this.#entry({
      location: match.location,
      transition: route?.transition ?? 'standard',
      popup: null,
      build: route ? () => route.build(match) : this.#options.notFound,
      answer,
    })
  }

  /** Makes a page. If it belongs to a branch of the shell, makes the shell with the page inside. */
  #pageOrShell(found: Found, answer?: Entry['answer']): Entry {
    const { branch } = found
    if (branch === undefined) return this.#page(found, answer)
    const branches = this.#options.routes.flatMap((route) => (route.branch === undefined ? [] : [route.branch]))
    const empty = Array.from({ length: Math.max(...branches) + 1 }, () => [])
    return this.#entry({
      location: found.match.location,
      transition: 'gate',
      popup: null,
      build: this.#options.buildShell,
      answer,
      shell: { state: { branch, branches: empty.with(branch, [this.#page(found)] as never) } },
    })
  }

  #entry({
    answer = () => {},
    shell = null,
    ...fields
  }: Pick<Entry, 'location' | 'transition' | 'popup' | 'build'> & Partial<Pick<Entry, 'answer' | 'shell'>>): Entry {
    return { id: ++this.#lastId, backHandlers: [], answer, shell, ...fields }
  }

  #change(stack: readonly Entry[]) {
    this.state = { stack }
    this.#changes.emit()
  }
}

interface Found {
  route: Route | null
  branch: number | undefined
  match: RouteMatch
}

function frontLocation(stack: readonly Entry[]): string | null {
  const page = stack.findLast(({ location }) => location !== null)
  return shownBranch(page)?.at(-1)!.location ?? page?.location ?? null
}

const shownBranch = (entry: Entry | undefined) => entry?.shell?.state.branches[entry.shell.state.branch]

/** All pages and popups of a stack, with those in the shell's branches. */
const withBranches = (stack: readonly Entry[]): Entry[] =>
  stack.flatMap((entry) => [entry, ...(entry.shell?.state.branches.flat() ?? [])])

function showBranch({ shell }: Entry, branch: number, pages: readonly Entry[]) {
  shell!.state = { branch, branches: shell!.state.branches.with(branch, pages) }
}
