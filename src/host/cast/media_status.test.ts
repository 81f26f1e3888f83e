import { expect, test } from 'vitest'
import { mediaStatusIn, shownStatus } from './media_status.ts'

const nothing = { title: null, subtitle: null, imageAddress: null, state: 'busy', isRefused: false, atSeconds: 0 }

test.each([
  {
    status: [{ playerState: 'PAUSED', media: { metadata: { title: { a: 1 } } } }],
    shown: { ...nothing, state: 'paused' },
  },
  { status: [{ playerState: {}, currentTime: 'x', media: 5 }], shown: nothing },
  {
    status: [{ media: { metadata: { title: 'One', subtitle: 7, images: [null] } } }],
    shown: { ...nothing, title: 'One' },
  },
  { status: [{ media: { metadata: { images: [{ url: ['a'] }] } } }], shown: nothing },
  { status: [null], shown: null },
  { status: 'PLAYING', shown: null },
])('a receiver says $status', ({ status, shown }) => {
  const told = mediaStatusIn({ type: 'MEDIA_STATUS', status })
  expect(told ? shownStatus(told, null) : null).toEqual(shown)
})
