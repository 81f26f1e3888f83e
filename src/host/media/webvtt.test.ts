import { expect, test } from 'vitest'
import { WebvttReader } from './webvtt.ts'

test.each([
  ['1 < 2, and I <3 <<you>>', '1 &lt; 2, and I &lt;3 &lt;&lt;you>>'],
  ['<i>slanted</i> <font color="red">red</font> AT&T', '<i>slanted</i> <font color="red">red</font> AT&T'],
  ['Quoi\\h?\n\n- Rien.', 'Quoi&nbsp;?\n\n- Rien.'],
])('the browser shows all of what ffmpeg writes as %j', (written, text) => {
  const webvtt = `WEBVTT\n\n00:01.000 --> 00:02.500\n${written}\n\n01:00:03.000 --> 01:00:04.000\nnext\n`
  expect(new WebvttReader().read(webvtt)).toEqual([
    { fromSeconds: 1, toSeconds: 2.5, text },
    { fromSeconds: 3603, toSeconds: 3604, text: 'next' },
  ])
})
