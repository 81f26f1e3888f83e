import { provider, state, type Container } from '../../../core/state/container.ts'

/** The channel list's state while the user edits it: he moves, selects and hides channels, and sees hidden ones. */
export interface EditMode {
  readonly isOn: boolean
  /** Whether the channels of hidden categories are shown, too. */
  readonly showsHiddenCategories: boolean
  readonly marked: ReadonlySet<number>
  readonly lift: Lift | null
}

/** A channel that the user is moving to another place in the list. */
export interface Lift {
  readonly channelId: number
  /** Where the lifted channel stands in the shown list. */
  readonly index: number
  /** Whether the user has let go of the channel. Its new place is then about to be stored. */
  readonly isKept: boolean
}

const off: EditMode = { isOn: false, showsHiddenCategories: false, marked: new Set(), lift: null }

export const editMode = state<EditMode>('editMode', off)

export const isEditing = provider('isEditing', (ref) => ref.watch(editMode).isOn)
export const showsHiddenCategories = provider(
  'showsHiddenCategories',
  (ref) => ref.watch(editMode).showsHiddenCategories,
)

export const startEditing = (c: Container) => c.set(editMode, { ...off, isOn: true })
export const stopEditing = (c: Container) => c.set(editMode, off)

export const changeEditMode = (c: Container, changes: Partial<EditMode>) =>
  c.update(editMode, (now) => ({ ...now, ...changes }))

export function toggleMark(c: Container, channelId: number) {
  const marked = new Set(c.read(editMode).marked)
  if (!marked.delete(channelId)) marked.add(channelId)
  changeEditMode(c, { marked })
}
