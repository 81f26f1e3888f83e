import { createContext, use, type ReactNode } from 'react'
import { useLayout } from '../theme/screen.ts'

const BottomContext = createContext(0)

/** Tells the pages inside how much of their lower end the phone's navigation bar covers. */
export function ShellBottomScope({ inset, children }: { inset: number; children: ReactNode }) {
  return <BottomContext value={inset}>{children}</BottomContext>
}

/** How much lists leave free below their last row for the phone's navigation bar; 0 where there is no bar. */
export const useShellBottomInset = () => use(BottomContext)

/** The height of the screen without the phone's navigation bar. */
export function useShellContentHeight(): number {
  const inset = useShellBottomInset()
  return Math.max(0, useLayout(({ height }) => height) - inset)
}
