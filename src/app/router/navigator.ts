import type { ReactNode } from 'react'

/**
 * Where the user is: a stack of pages and popups. Covered pages stay alive. A page that was pushed answers whoever
 * pushed it when it closes. The shell is one page that holds a stack for each of its branches.
 */
export type Transition = 'standard' | 'player' | 'gate' | 'none'

export interface Route {
  /** As `URLPattern` reads it: "/player/:playlistId(\\d+)/:channelId(\\d+)". */
  readonly path: string
  readonly build: (match: RouteMatch) => ReactNode
  readonly transition: Transition
  /** Its place in the shell. */
  readonly branch?: number
}

export interface RouteMatch {
  readonly location: string
  readonly params: Readonly<Record<string, string | undefined>>
  readonly query: URLSearchParams
  /** What the caller of `push` attached, such as the record that the page will show. */
  readonly extra: unknown
}

export type PopupKind = 'sheet' | 'dialog'

/** One page or popup on the stack. It is the same object for as long as it is there. */
export interface Entry {
  readonly id: number
  /** None for a popup: the address stays that of the page below. */
  readonly location: string | null
  readonly transition: Transition
  readonly popup: PopupKind | null
  readonly build: () => ReactNode
  readonly answer: (result: unknown) => void
  /** Asked before Back closes the entry, the newest first; true means that it was used for something else. */
  readonly backHandlers: (() => boolean)[]
  readonly shell: Shell | null
}

export interface Shell {
  branch: number
  readonly branches: (Entry[] | null)[]
}

export interface NavigatorState {
  readonly stack: readonly Entry[]
  /** Raised by each change, also of a branch. */
  readonly version: number
}

export interface NavigatorOptions {
  routes: readonly Route[]
  /** Draws the shell around its branches. */
  buildShell: () => ReactNode
  notFound: () => ReactNode
  /** May send a location elsewhere, for example while the program still starts. */
  redirect?: (location: string) => string | null
}

export class Navigator {
  state: NavigatorState = { stack: [], version: 0 }
  readonly #options: NavigatorOptions
  readonly #patterns: { route: Route; pattern: URLPattern }[]
  readonly #listeners = new Set<() => void>()
  #lastId = 0

  constructor(options: NavigatorOptions) {
    this.#options = options
    this.#patterns = options.routes.map((route) => ({ route, pattern: new URLPattern({ pathname: route.path }) }))
  }

  readonly listen = (changed: () => void) => {
    this.#listeners.add(changed)
    return () => this.#listeners.delete(changed)
  }

  /** The location of the page in front. */
  get location(): string {
    const entry = this.state.stack.findLast(({ location }) => location !== null)
    const branch = entry?.shell?.branches[entry.shell.branch]
    return branch?.at(-1)?.location ?? entry?.location ?? '/'
  }

  get top(): Entry | undefined {
    return this.state.stack.at(-1)
  }

  /** Replaces everything by this location; the shell's branches keep their state while the shell stays. */
  go(location: string) {
    const wanted = this.#options.redirect?.(location) ?? location
    const { route, match } = this.#match(wanted)
    const old = this.state.stack
    const shell = old.find((entry) => entry.shell)
    if (route?.branch !== undefined && shell) {
      this.#enterBranch(shell.shell!, route.branch, wanted)
      this.#change([shell])
    } else this.#change([this.#entryFor(wanted, route, match)])
    for (const entry of old) if (!this.state.stack.includes(entry)) entry.answer(undefined)
  }

  /** Puts a page on top. The promise ends with what the page is popped with, when it closes. */
  push<Result = unknown>(location: string, extra?: unknown): Promise<Result | undefined> {
    const wanted = this.#options.redirect?.(location) ?? location
    const { route, match } = this.#match(wanted, extra)
    return this.#push((answer) => this.#entryFor(wanted, route, match, answer))
  }

  /** The same, for callers that want no answer. */
  open(location: string, extra?: unknown) {
    // Ends when the page closes, and never fails.
    this.push(location, extra).catch(() => {})
  }

  /** Puts a sheet or dialog on top; the page below stays in view. */
  showPopup<Result>(popup: PopupKind, build: () => ReactNode): Promise<Result | undefined> {
    return this.#push((answer) => this.#entry({ location: null, transition: 'none', popup, build, answer }))
  }

  switchBranch(branch: number) {
    const shell = this.state.stack.findLast((entry) => entry.shell)?.shell
    const root = this.#options.routes.find((route) => route.branch === branch)
    if (!shell || !root) return
    if (!shell.branches[branch]) this.#enterBranch(shell, branch, root.path)
    shell.branch = branch
    this.#change(this.state.stack)
  }

  get canPop(): boolean {
    return this.state.stack.length > 1
  }

  pop(result?: unknown) {
    const top = this.top
    if (top && this.canPop) this.#remove(top, result)
  }

  /** Closes this entry, wherever it stands, and what lies on it. */
  close(entry: Entry, result?: unknown) {
    const at = this.state.stack.indexOf(entry)
    if (at < 1) return
    for (const above of this.state.stack.slice(at + 1).reverse()) this.#remove(above, undefined)
    this.#remove(entry, result)
  }

  /** The remote's Back. False when there is nothing left to go back to. */
  back(): boolean {
    const top = this.top
    if (top?.backHandlers.findLast((handler) => handler())) return true
    if (!this.canPop) return false
    this.pop()
    return true
  }

  popOrGoHome() {
    if (this.canPop) this.pop()
    else this.go('/home')
  }

  #push<Result>(make: (answer: (result: unknown) => void) => Entry): Promise<Result | undefined> {
    return new Promise((resolve) => {
      this.#change([...this.state.stack, make(resolve as (result: unknown) => void)])
    })
  }

  #remove(entry: Entry, result: unknown) {
    this.#change(this.state.stack.filter((other) => other !== entry))
    entry.answer(result)
  }

  #enterBranch(shell: Shell, branch: number, location: string) {
    shell.branch = branch
    const root = shell.branches[branch]?.[0]
    // The same place again keeps its state.
    if (root?.location === location) shell.branches[branch] = [root]
    else {
      const { route, match } = this.#match(location)
      shell.branches[branch] = [
        this.#entry({ location, transition: 'none', popup: null, build: () => route!.build(match) }),
      ]
    }
  }

  #entryFor(location: string, route: Route | null, match: RouteMatch, answer?: (result: unknown) => void): Entry {
    if (!route)
      return this.#entry({ location, transition: 'standard', popup: null, build: this.#options.notFound, answer })
    if (route.branch === undefined)
      return this.#entry({
        location,
        transition: route.transition,
        popup: null,
        build: () => route.build(match),
        answer,
      })
    const shell: Shell = { branch: route.branch, branches: [] }
    this.#enterBranch(shell, route.branch, location)
    return this.#entry({
      location,
      transition: 'gate',
      popup: null,
      build: this.#options.buildShell,
      answer,
      shell,
    })
  }

  #entry(fields: {
    location: string | null
    transition: Transition
    popup: PopupKind | null
    build: () => ReactNode
    answer?: (result: unknown) => void
    shell?: Shell
  }): Entry {
    return { id: ++this.#lastId, backHandlers: [], answer: () => {}, shell: null, ...dropUndefined(fields) }
  }

  #match(location: string, extra?: unknown): { route: Route | null; match: RouteMatch } {
    const address = new URL(location, 'http://page')
    for (const { route, pattern } of this.#patterns) {
      const result = pattern.exec({ pathname: address.pathname })
      if (result)
        return { route, match: { location, params: result.pathname.groups, query: address.searchParams, extra } }
    }
    return { route: null, match: { location, params: {}, query: address.searchParams, extra } }
  }

  #change(stack: readonly Entry[]) {
    this.state = { stack, version: this.state.version + 1 }
    for (const listener of this.#listeners) listener()
  }
}

function dropUndefined<T extends object>(fields: T): T {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as T
}
