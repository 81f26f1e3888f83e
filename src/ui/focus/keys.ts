/** What each key of a remote control or keyboard means. The browser's names for the keys stand on the left. */
const meanings: Record<string, string> = {
  ArrowUp: 'up',
  ArrowDown: 'down',
  ArrowLeft: 'left',
  ArrowRight: 'right',
  Enter: 'ok',
  Select: 'ok',
  Accept: 'ok',
  ' ': 'ok',
  Escape: 'back',
  GoBack: 'back',
  BrowserBack: 'back',
  ContextMenu: 'menu',
  PageUp: 'channelUp',
  ChannelUp: 'channelUp',
  PageDown: 'channelDown',
  ChannelDown: 'channelDown',
  MediaPlayPause: 'playPause',
  MediaPlay: 'play',
  MediaPause: 'pause',
  MediaStop: 'stop',
  MediaRewind: 'rewind',
  MediaFastForward: 'fastForward',
  MediaTrackPrevious: 'previous',
  MediaTrackNext: 'next',
  Guide: 'guide',
  Info: 'info',
}

export type KeyName =
  | 'up'
  | 'down'
  | 'left'
  | 'right'
  | 'ok'
  | 'back'
  | 'menu'
  | 'channelUp'
  | 'channelDown'
  | 'playPause'
  | 'play'
  | 'pause'
  | 'stop'
  | 'rewind'
  | 'fastForward'
  | 'previous'
  | 'next'
  | 'guide'
  | 'info'
  | 'digit'
  | 'other'

export interface KeyPress {
  readonly key: KeyName
  /** `held` comes once, from a focused control on which OK has been down for half a second. */
  readonly phase: 'down' | 'repeat' | 'held' | 'up'
  /** The key's name in the browser, such as "ArrowUp", "5" or "a". */
  readonly raw: string
}

/** Returns `true` when it has used the key; otherwise the key goes on to the next node up the tree. */
export type KeyHandler = (press: KeyPress) => boolean

export function keyPressOf(event: KeyboardEvent): KeyPress {
  const { key: raw } = event
  const key = /^\d$/.test(raw) ? 'digit' : ((meanings[raw] ?? 'other') as KeyName)
  return { key, phase: event.type === 'keyup' ? 'up' : event.repeat ? 'repeat' : 'down', raw }
}

/** One row of a table that says what keys do. For each key press, the first row that fits is run. */
export interface KeyRow<Target> {
  readonly key: KeyName
  /** When the row applies: by default as the key goes down. */
  readonly phase?: KeyPress['phase']
  readonly when?: (target: Target) => boolean
  /** Returning `false` leaves the key to other handlers. */
  readonly run: (target: Target, press: KeyPress) => void | boolean
}

export function keyHandler<Target>(rows: readonly KeyRow<Target>[], target: Target): KeyHandler {
  return (press) => {
    const row = rows.find(
      ({ key, phase = 'down', when }) => key === press.key && phase === press.phase && (!when || when(target)),
    )
    return row !== undefined && row.run(target, press) !== false
  }
}
