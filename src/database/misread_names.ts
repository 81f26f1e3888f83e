import { rereadAsChinese } from '../core/text/arriving_text.ts'
import type { Named } from './entry_names.ts'

/** What stands in front of a name that was stored with its attributes: `tvg-id="a" group-title="b",News`. */
const attributes = /^(?:[a-z][\w-]*\s*=\s*(?:"[^"]*"|'[^']*')[\s,]*)+/i

/**
 * Corrects names that earlier versions of the program have misread and stored, so that their rows are found again. A
 * corrected name counts only if the new list has it.
 */
export class MisreadNames {
  readonly #entries: readonly Named[]
  #names: ReadonlySet<string> | undefined
  #hasChinese: boolean | undefined

  /** `entries` is the new list. */
  constructor(entries: readonly Named[]) {
    this.#entries = entries
  }

  correct<T extends Named>(old: T): T {
    const rest = old.name.replace(attributes, '')
    const name = [rest, this.#inChinese(rest)].find((one) => one !== old.name && this.#isListed(one))
    return name === undefined ? old : { ...old, name }
  }

  #inChinese(name: string): string {
    if (!/[^\0-\x7f]/.test(name)) return name
    this.#hasChinese ??= this.#entries.some((entry) => /[\u4e00-\u9fff]/.test(entry.name))
    return this.#hasChinese ? rereadAsChinese(name) : name
  }

  #isListed(name: string): boolean {
    this.#names ??= new Set(this.#entries.map((entry) => entry.name))
    return this.#names.has(name)
  }
}
