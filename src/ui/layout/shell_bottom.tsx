import { createContext, use, type ReactNode } from 'react'
import { useLayout } from '../theme/screen.ts'

const BottomContext = createContext(0)

/** Tells the pages inside how much of their lower end the phone's navigation bar covers. */
export function ShellBottomScope({ inset, children }: { inset: number; children: ReactNode }) {
  return <BottomContext value={inset}>{children}</BottomContext>
}

/** Lists leave this much free below their last row. 0 where there is no bar. */
export const useShellBottomInset = () => use(BottomContext)

/** What a page can show at once. */
export function useShellContentHeight(): number {
  const inset = useShellBottomInset()
  return Math.max(0, useLayout(({ height }) => height) - inset)
}
