import { useCallback, type ReactNode } from 'react'
import type { Navigator, PopupKind } from '../../app/router/navigator.ts'
import { useNavigator, usePage } from '../../app/router/navigator_view.tsx'
import styles from './popups.module.css'

/**
 * Opens a sheet from the bottom edge. Ends with what its content gives to `useClosePopup`, or with nothing when the
 * user goes back or taps beside it. The focus returns to where it was.
 */
export function showAppBottomSheet<Result>(
  navigator: Navigator,
  content: () => ReactNode,
  { fullHeight = false, background }: { fullHeight?: boolean; background?: string } = {},
): Promise<Result | undefined> {
  return navigator.showPopup<Result>('sheet', () => (
    <Popup kind="sheet">
      <div className={styles.sheet} data-full-height={fullHeight || undefined} style={{ background }}>
        {content()}
      </div>
    </Popup>
  ))
}

/** Opens something in the middle of the screen, for questions and short forms. */
export function showAppDialog<Result>(navigator: Navigator, content: () => ReactNode): Promise<Result | undefined> {
  return navigator.showPopup<Result>('dialog', () => (
    <Popup kind="dialog">
      <div className={styles.dialog}>{content()}</div>
    </Popup>
  ))
}

/** Closes the popup (or page) that this stands on, with its result. */
export function useClosePopup<Result>(): (result?: Result) => void {
  const navigator = useNavigator()
  const { entry } = usePage()
  return useCallback((result) => navigator.close(entry, result), [navigator, entry])
}

function Popup({ kind, children }: { kind: PopupKind; children: ReactNode }) {
  const close = useClosePopup()
  return (
    <div className={styles.frame} data-kind={kind} role="dialog" aria-modal="true">
      <div className={styles.barrier} onClick={() => close()} />
      {children}
    </div>
  )
}
