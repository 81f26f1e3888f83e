import type { PointerEvent } from 'react'
import { useContainer, useWatch } from '../../../core/state/react.tsx'
import { normalisedTitle } from '../../../core/text/title.ts'
import { defineTexts } from '../../../core/translations/languages.ts'
import type { ListedChannel } from '../../../database/channel_dao.ts'
import { usePress } from '../../../ui/controls/pressable_surface.tsx'
import type { FocusNode } from '../../../ui/focus/focus_tree.ts'
import type { KeyPress } from '../../../ui/focus/keys.ts'
import { Icon } from '../../../ui/icons/icon.tsx'
import { useLanguage } from '../../../ui/language.ts'
import { useNavigator } from '../../../ui/navigation/page.ts'
import { canMoveChannels, keepLifted, liftChannel, moveLiftedBy } from '../application/channel_moves.ts'
import { editMode, toggleMark } from '../../library/application/edit_mode.ts'
import { LiveChannelRow, type ChannelRowDensity } from '../shared/live_channel_row.tsx'
import { chooseChannelOrder } from './channel_order.ts'
import styles from './edited_channel_row.module.css'
import { useLiftedDrag } from './lifted_drag.ts'

/** A channel's row while the list is edited. The user marks it, or lifts and moves it. */
export function EditedChannelRow({
  channel,
  node,
  density,
  category,
  rowHeight,
}: {
  channel: ListedChannel
  node: FocusNode
  density: ChannelRowDensity
  category?: string | undefined
  rowHeight: number
}) {
  const c = useContainer()
  const navigator = useNavigator()
  const text = texts(useLanguage())
  const { id, isHidden } = channel
  const isMarked = useWatch(editMode, ({ marked }) => marked.has(id))
  const isLifted = useWatch(editMode, ({ lift }) => lift?.channelId === id && !lift.isKept)
  const drag = useLiftedDrag(node, rowHeight, isLifted)
  const select = () => {
    if (drag.hasJustEnded()) return
    if (isLifted) keepLifted(c).catch(reportError)
    // Lets the user choose another order: channels sorted by name or category can't be moved.
    else if (!c.read(canMoveChannels)) chooseChannelOrder(c, navigator).catch(reportError)
    else if (!c.read(editMode).lift) liftChannel(c, id).catch(reportError)
  }
  const move = ({ key, phase }: KeyPress) => {
    if (!isLifted || !['up', 'down', 'left', 'right'].includes(key)) return false
    if (phase !== 'up' && (key === 'up' || key === 'down')) moveLiftedBy(c, key === 'up' ? -1 : 1)
    return true
  }
  const press = usePress({
    node,
    onSelect: select,
    onLongPress: isLifted ? undefined : () => toggleMark(c, id),
    onKey: move,
  })
  return (
    <div
      className={styles.row}
      role="button"
      aria-label={normalisedTitle(channel).title}
      aria-pressed={isMarked}
      data-lifted={isLifted || undefined}
      data-hidden={isHidden || undefined}
      {...both(press, drag.handlers)}
    >
      <LiveChannelRow
        channel={channel}
        density={density}
        category={category}
        leading={
          <span
            className={styles.mark}
            // Keeps the press from the row. When the tick box is held, the row would undo what the box does.
            onPointerDown={(event) => event.stopPropagation()}
            onClick={(event) => {
              event.stopPropagation()
              toggleMark(c, id)
            }}
          >
            <span className={styles.box}>{isMarked && <Icon name="check" size={18} />}</span>
          </span>
        }
        trailing={
          <>
            {isHidden && <Icon name="hidden" size={20} />}
            {isLifted && (
              <span className={styles.moving}>
                <Icon name="drag" size={16} />
                <span>{text.moving}</span>
              </span>
            )}
          </>
        }
      />
    </div>
  )
}

/** Joins the handlers of a press and a drag, so that each gets the pointer events. */
function both(press: ReturnType<typeof usePress>, drag: ReturnType<typeof useLiftedDrag>['handlers']) {
  return {
    ...press,
    onPointerDown(event: PointerEvent<HTMLElement>) {
      press.onPointerDown?.(event)
      drag.onPointerDown(event)
    },
    onPointerMove(event: PointerEvent<HTMLElement>) {
      press.onPointerMove?.(event)
      drag.onPointerMove(event)
    },
    onPointerUp() {
      press.onPointerUp?.()
      drag.onPointerUp()
    },
    onPointerCancel() {
      press.onPointerCancel?.()
      drag.onPointerCancel()
    },
  }
}

const texts = defineTexts({
  moving: { en: 'Moving', fr: 'Déplacement', es: 'Moviendo', ar: 'نقل' },
})
