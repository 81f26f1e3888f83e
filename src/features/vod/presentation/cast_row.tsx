import type { CSSProperties } from 'react'
import { firstCharacter } from '../../../ui/images/monogram.ts'
import { contentSidePadding } from '../../../ui/layout/layout_metrics.tsx'
import { SectionHeader } from '../../../ui/controls/section_header.tsx'
import { useLayout } from '../../../ui/theme/screen.ts'
import styles from './cast_row.module.css'

/** The cast of a film or series. Providers send no portraits, so each person has initials and colours. */
export function CastRow({ title, names }: { title: string; names: readonly string[] }) {
  const side = useLayout(contentSidePadding)
  return (
    <section className={styles.cast}>
      <SectionHeader title={title} />
      <ul className={styles.people} style={{ paddingInline: side }}>
        {names.map((name) => {
          const [from, to] = castColours(name)
          return (
            <li key={name} className={styles.person}>
              <span className={styles.avatar} style={{ '--from': from, '--to': to } as CSSProperties} aria-hidden>
                {castInitials(name)}
              </span>
              <span className={styles.name} dir="auto">
                {name}
              </span>
            </li>
          )
        })}
      </ul>
    </section>
  )
}

const mostNames = 12

export function splitCast(cast: string | null): string[] {
  const names = cast?.split(/[,،]/).flatMap((name) => name.trim() || []) ?? []
  return [...new Set(names)].slice(0, mostNames)
}

export function castInitials(name: string): string {
  const words = name.split(/\s+/).filter(Boolean)
  return words.length < 2 ? firstCharacter(name) : firstCharacter(words[0]!) + firstCharacter(words.at(-1)!)
}

/** Picks colours by a hash of the name, so that a person has the same ones on every device. */
export function castColours(name: string) {
  let hash = 0x811c9dc5
  for (let i = 0, text = name.toLowerCase(); i < text.length; i++)
    hash = Math.imul(hash ^ text.charCodeAt(i), 0x01000193) >>> 0
  return colours[hash % colours.length]!
}

const colours = [
  ['#2a3543', '#435266'],
  ['#3a2842', '#5c3d6b'],
  ['#2a3d2e', '#456649'],
  ['#3d2f1c', '#6b5026'],
  ['#1f3a3d', '#34616a'],
  ['#3a1f2d', '#6b374d'],
  ['#26273d', '#4a4d6b'],
] as const
