/**
 * Changes the text field that has the browser's focus as typing does: the caret stays in view, `input` events follow,
 * and the change can be undone. Only `execCommand` does all of that; setting the field's value does none of it.
 */
const run = (command: 'insertText' | 'delete', text?: string) => document.execCommand(command, false, text)

export const insertText = (text: string) => run('insertText', text)

export const deleteBackward = () => run('delete')

/** Replaces what was just typed, such as a letter by its variant with an accent. */
export function replaceTyped(typed: string, text: string) {
  for (const _ of typed) getSelection()?.modify('extend', 'backward', 'character')
  run('insertText', text)
}

export function clearText(field: HTMLInputElement) {
  field.select()
  run('delete')
}

export const moveCaret = (side: 'left' | 'right') => getSelection()?.modify('move', side, 'character')
