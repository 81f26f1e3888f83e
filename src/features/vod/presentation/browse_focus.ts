import { byKey, state, type Container } from '../../../core/state/container.ts'
import type { ListedTitle } from '../../../database/title_dao.ts'
import { focusMemory, type FocusMemoryKey } from '../../../ui/focus/focus_memory.ts'
import type { FocusZoneConfig } from '../../../ui/focus/focus_zone.ts'
import { focusRegistry } from '../../../ui/focus/focus_registry.ts'
import { focusTree } from '../../../ui/focus/focus_tree.ts'
import { browseRules, type BrowseSection, type Shelf } from '../application/browse_section.ts'

/** The title on which the focus rests, and the one that is likely to get it next. */
export const titleAtRest = byKey((section: BrowseSection) =>
  state<{ title: ListedTitle; next: ListedTitle | undefined } | null>(`titleAtRest(${section})`, null),
)
const restMs = 150
const anyRow = ''

interface ContentZones {
  /** The focus zones from top to bottom. Empty while nothing can have the focus. */
  readonly ids: readonly string[]
  /** Brings the zone into view and builds it. */
  readonly reveal: (index: number) => void
  /** Shows the zone at once, without a motion, while the content is being drawn. */
  readonly startAt: (index: number) => void
}

/**
 * Remembers which row of a section's content the user was in, and brings the focus back there. Rows further down aren't
 * built until the focus comes to them, and the whole page may have been closed meanwhile.
 */
export class BrowseFocus {
  readonly #container: Container
  readonly #shelf: Shelf
  #content: ContentZones = { ids: [], reveal: () => {}, startAt: () => {} }
  /** The zone that gets the focus as soon as it is built, unless the user does something first. */
  #awaited: string | undefined
  #resting: ReturnType<typeof setTimeout> | undefined

  constructor(container: Container, shelf: Shelf) {
    this.#container = container
    this.#shelf = shelf
    this.#awaited = this.#lastZone
  }

  /** The id of a row's focus zone. */
  zone(row: string): string {
    return `${browseRules[this.#shelf.section].word}.${row}`
  }

  memoryKey(section: string, subKey?: string): FocusMemoryKey {
    return { scope: browseRules[this.#shelf.section].word, section, ownerId: this.#shelf.playlistId, subKey }
  }

  get isAwaiting() {
    return this.#awaited !== undefined
  }

  /**
   * Tells this object which zones the content has. Called after the content was drawn, and whenever its rows change.
   */
  showContent(content: ContentZones) {
    const last = this.#lastZone ?? ''
    const lastIndex = this.#content.ids.indexOf(last)
    // If the row that had the focus has gone, such as "Continue watching" with its only entry, the row at its place
    // gets the focus.
    if (lastIndex >= 0 && !content.ids.includes(last) && !focusTree.primary?.isAttached)
      this.#awaited ??= content.ids[Math.min(lastIndex, content.ids.length - 1)]
    this.#content = content
    if (this.#awaited === anyRow && content.ids.length > 0) this.#awaited = this.entrance
    this.#focusAwaited()
  }

  #focusAwaited() {
    const awaited = this.#awaited
    const { ids, startAt } = this.#content
    if (awaited === undefined || !ids.includes(awaited)) return
    startAt(ids.indexOf(awaited))
    focusRegistry
      .waitForTarget(awaited, {
        guard: () => this.#awaited === awaited,
        // A user who comes back fast may find the old page still fading out, with a zone of the same name.
        accept: ({ regionNode }) => !regionNode.element!.closest('[inert]'),
      })
      .then((zone) => {
        if (this.#awaited !== awaited) return false
        this.#awaited = undefined
        return zone?.requestFocus()
      })
      .catch(reportError)
  }

  /**
   * Moves the focus back to the last title when the section is in view again, for instance after a visit to the menu.
   */
  comeBack() {
    const last = this.#content.ids.find((id) => id === this.#lastZone)
    // Does nothing on a touch screen: the page would jump back from where the finger has scrolled.
    if (last === undefined || focusTree.highlightMode === 'touch') return
    this.#awaited = last
    this.#focusAwaited()
  }

  /** Gives a row the focus as soon as it is built. By default this is the row where the user was, or else the first. */
  await(row?: string) {
    this.#awaited = row === undefined ? anyRow : this.zone(row)
  }

  stopAwaiting() {
    this.#awaited = undefined
  }

  /** The zone that gets the focus when the user goes from the categories into the content. */
  get entrance(): string {
    const { ids } = this.#content
    return ids.find((id) => id === this.#lastZone) ?? ids[0] ?? this.zone('empty')
  }

  async ensure(zoneId: string) {
    const index = this.#content.ids.indexOf(zoneId)
    if (index >= 0) this.#content.reveal(index)
  }

  /**
   * Props for a row's focus zone. The zone remembers which title had the focus, and shows it in the large picture
   * above.
   */
  titleZone<T extends ListedTitle>(
    row: string,
    titles: readonly T[],
    itemKey: (title: T) => string,
    subKey?: string,
  ): Pick<FocusZoneConfig, 'memoryKey' | 'onFocus'> {
    return {
      memoryKey: this.memoryKey(row, subKey),
      onFocus: (key) => {
        focusMemory.remember(this.#memoryKeyOfPage, this.zone(row))
        clearTimeout(this.#resting)
        // While a key is held, the large picture stays: it changes only when the focus rests.
        this.#resting = setTimeout(() => {
          const index = titles.findIndex((title) => itemKey(title) === key)
          const title = titles[index]
          if (title) this.#container.set(titleAtRest(this.#shelf.section), { title, next: titles[index + 1] })
        }, restMs)
      },
    }
  }

  get #memoryKeyOfPage() {
    return this.memoryKey('page')
  }

  get #lastZone() {
    return focusMemory.lastKey(this.#memoryKeyOfPage)
  }
}
