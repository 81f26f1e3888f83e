/**
 * Changes the text field that has the browser's focus as typing does: the caret stays in view, `input` events follow,
 * and a change can be undone. Only `execCommand` does all of that; setting the value does none.
 */
const run = (command: 'insertText' | 'delete', text?: string) => document.execCommand(command, false, text)

export const insertText = (text: string) => run('insertText', text)

export const deleteBackward = () => run('delete')

/** For an accent that is chosen after its letter was typed. */
export function replaceTyped(typed: string, text: string) {
  for (const _ of typed) getSelection()?.modify('extend', 'backward', 'character')
  run('insertText', text)
}

export function clearText(field: HTMLInputElement) {
  field.select()
  run('delete')
}

export const moveCaret = (side: 'left' | 'right') => getSelection()?.modify('move', side, 'character')
