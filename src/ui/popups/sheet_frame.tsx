import { buttonTexts } from '../../core/translations/button_texts.ts'
import { useRef, type ReactNode } from 'react'
import { classNames } from '../controls/class_names.ts'
import { FocusSurfaceButton } from '../controls/focus_surface_button.tsx'
import { SpinningIcon } from '../controls/marks.tsx'
import type { FocusNode } from '../focus/focus_tree.ts'
import type { KeyHandler } from '../focus/keys.ts'
import { KeyRegion } from '../focus/react.tsx'
import { Icon } from '../icons/icon.tsx'
import { useLanguage } from '../language.ts'
import { useClosePopup } from './popups.tsx'
import styles from './sheet_frame.module.css'

/**
 * The frame of a tall sheet: the title and the Close button at the top, content that scrolls, and buttons that stay in
 * view.
 */
export function SheetFrame({
  title,
  subtitle,
  footer,
  headerScrolls = false,
  isRead = false,
  children,
}: {
  title: string
  /** What the sheet is about, such as a playlist's name. */
  subtitle?: string
  footer?: ReactNode
  /** Lets the header scroll away on phones, which leaves more room for the content. */
  headerScrolls?: boolean
  /** For content with nothing to press: Up and Down scroll it to its ends before they move the focus. */
  isRead?: boolean
  children: ReactNode
}) {
  const close = useClosePopup()
  const language = useLanguage()
  const scroller = useRef<HTMLDivElement>(null)
  const scroll: KeyHandler = ({ key, phase }) => {
    if (!isRead || phase === 'up' || (key !== 'up' && key !== 'down')) return false
    const { scrollTop, clientHeight, scrollHeight } = scroller.current!
    const left = key === 'up' ? scrollTop : scrollHeight - clientHeight - scrollTop
    if (left < 1) return false
    scroller.current!.scrollBy({ top: (key === 'up' ? -1 : 1) * Math.min(left, clientHeight / 2) })
    return true
  }
  return (
    <KeyRegion onKey={scroll}>
      <div className={styles.sheet}>
        <div ref={scroller} className={styles.scroller}>
          <header className={classNames(styles.header, headerScrolls && styles.scrolls)}>
            <div className={styles.titles}>
              <h2 className={styles.title}>{title}</h2>
              {subtitle && (
                <div className={styles.subtitle} dir="auto">
                  {subtitle}
                </div>
              )}
            </div>
            <FocusSurfaceButton
              label={buttonTexts.close[language]}
              tone="clear"
              className={styles.close}
              onSelect={() => close()}
            >
              <Icon name="close" size={20} />
            </FocusSurfaceButton>
          </header>
          <div className={styles.content}>{children}</div>
        </div>
        {footer && <footer className={styles.footer}>{footer}</footer>}
      </div>
    </KeyRegion>
  )
}

/** The Cancel and Save buttons of a sheet that is a form. */
export function SheetSaveBar({
  saveLabel,
  saveNode,
  canSave = true,
  isSaving,
  onSave,
  onKey,
}: {
  saveLabel?: string
  saveNode: FocusNode
  canSave?: boolean
  isSaving: boolean
  onSave: () => void
  /** Handles keys for the buttons, as a rule Up, which leads back to the last field. */
  onKey: KeyHandler
}) {
  const close = useClosePopup()
  const language = useLanguage()
  const label = saveLabel ?? buttonTexts.save[language]
  return (
    <KeyRegion onKey={onKey}>
      <FocusSurfaceButton
        label={buttonTexts.cancel[language]}
        tone="clear"
        disabled={isSaving}
        onSelect={() => close()}
      />
      <FocusSurfaceButton
        node={saveNode}
        label={label}
        tone={canSave ? 'accent' : 'surface'}
        disabled={isSaving || !canSave}
        onSelect={onSave}
      >
        {/* The label is hidden, not removed, so that the button keeps its width. */}
        <span className={styles.saveLabel} data-saving={isSaving || undefined}>
          {label}
          {isSaving && (
            <span className={styles.spinner}>
              <SpinningIcon name="working" size={20} />
            </span>
          )}
        </span>
      </FocusSurfaceButton>
    </KeyRegion>
  )
}

/** Options for a notice that appears while the sheet stays open: it stands above the sheet's buttons. */
export const aboveButtons = (saveNode: FocusNode) => ({
  bottomInset: saveNode.element!.closest('footer')!.offsetHeight,
})
