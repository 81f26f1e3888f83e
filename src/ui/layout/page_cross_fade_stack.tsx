import { Activity, useEffect, useState, type ReactNode } from 'react'
import { classNames } from '../controls/class_names.ts'
import styles from './page_cross_fade_stack.module.css'

/**
 * Shows one of several pages. When another page is selected, the old one fades over to it. The hidden pages keep their
 * state, but nothing in them runs or has the focus.
 */
export function PageCrossFadeStack({ selected, pages }: { selected: number; pages: readonly ReactNode[] }) {
  return pages.map((page, index) => (
    <Page key={index} isSelected={index === selected}>
      {page}
    </Page>
  ))
}

function Page({ isSelected, children }: { isSelected: boolean; children: ReactNode }) {
  const [hasFaded, setHasFaded] = useState(!isSelected)
  useEffect(() => {
    if (isSelected) return setHasFaded(false)
    const timer = setTimeout(() => setHasFaded(true), 220)
    return () => clearTimeout(timer)
  }, [isSelected])
  return (
    <div className={classNames(styles.page, isSelected && styles.selected)} inert={!isSelected}>
      <Activity mode={isSelected || !hasFaded ? 'visible' : 'hidden'}>{children}</Activity>
    </div>
  )
}
