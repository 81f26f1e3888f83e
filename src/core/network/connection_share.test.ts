import { expect, test } from 'vitest'
import { shareConnections, type ConnectionUse } from './connection_share.ts'

type Share = 'plays' | 'waits' | readonly number[]

/** A `share` with numbers lists the open streams that give way, by their indexes and in this order. */
test.each<[open: ConnectionUse[], wanted: ConnectionUse, limit: number | null, share: Share]>([
  [['picture'], 'recording', 1, [0]],
  [['picture'], 'recording', 2, 'plays'],
  [['picture'], 'recording', null, 'plays'],
  [['picture', 'picture'], 'recording', 2, [0]],
  [['picture', 'receiver', 'program'], 'recording', 3, [2]],
  [['picture', 'receiver', 'program'], 'recording', 1, [2, 0, 1]],
  [['recording'], 'recording', 1, 'plays'],
  [['recording'], 'nextRecording', 1, 'waits'],
  [['recording', 'recording'], 'nextRecording', 3, 'plays'],
  [['recording', 'laterRecording'], 'nextRecording', 1, 'waits'],
  [['recording', 'laterRecording', 'picture'], 'nextRecording', 2, [2, 1]],
  [['laterRecording'], 'picture', 1, 'waits'],
  [['recording'], 'picture', 1, 'waits'],
  [['recording'], 'picture', 0, 'plays'],
  [['recording'], 'picture', -1, 'plays'],
  [['recording', 'program'], 'picture', 1, 'waits'],
  [['recording', 'program'], 'picture', 2, [1]],
  [['picture'], 'picture', 1, 'plays'],
  [['receiver'], 'picture', 1, 'plays'],
  [['program'], 'picture', 1, [0]],
  [['program'], 'picture', 3, 'plays'],
  [['recording'], 'launch', 1, 'waits'],
  [['program'], 'launch', 1, [0]],
  [['receiver'], 'launch', 1, [0]],
  [['receiver'], 'launch', 2, 'plays'],
  [['picture'], 'secondPicture', 1, 'waits'],
  [['recording', 'picture'], 'secondPicture', 2, 'waits'],
  [['recording', 'picture'], 'secondPicture', 3, 'plays'],
])('beside %j a %s with %j allowed: %j', (uses, wanted, limit, expected) => {
  const open = uses.map((use) => ({ use }))
  const { waits, givesWay } = shareConnections(open, wanted, limit)
  const share = waits ? 'waits' : givesWay.length > 0 ? givesWay.map((one) => open.indexOf(one)) : 'plays'
  expect(share).toEqual(expected)
})
