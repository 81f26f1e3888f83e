/**
 * `npm run bench`: measures how fast the program is, and compares that with its goals. Results in "x" are ratios of two
 * times from the same run, since absolute times depend on what else the machine does. `npm run bench -- rows start`
 * runs the rows whose names contain these words.
 */
import { parseArgs } from 'node:util'
import { tellMistakes } from '../by_hand.ts'
import '../this_machine_only.ts'
import { guideRows } from './guide.ts'
import { keyRows } from './key_rows.ts'
import { pageRows } from './page_rows.ts'
import { playerRows } from './player.ts'
import { playlistRows } from './playlists.ts'
import type { BenchRow } from './row.ts'

tellMistakes()
const { positionals } = parseArgs({ allowPositionals: true })
const rows: BenchRow[] = [...pageRows, ...keyRows, ...playerRows, ...playlistRows, ...guideRows]
const unknown = positionals.find((word) => !rows.some(({ name }) => name.includes(word)))
if (unknown !== undefined) {
  console.error(`No row has "${unknown}" in its name. There are:\n${rows.map(({ name }) => `  ${name}`).join('\n')}`)
  process.exit(1)
}
const chosen = rows.filter(({ name }) => positionals.length === 0 || positionals.some((word) => name.includes(word)))

const runs = 5
for (const { name, goal, unit = 'x', prepare } of chosen) {
  const { run, close } = await prepare()
  await run() // warms up, and isn't counted
  const results: number[] = []
  for (let i = 0; i < runs; i++) results.push(await run())
  await close()
  const median = results.sort((a, b) => a - b)[Math.floor(runs / 2)]!
  const verdict = goal === null ? '' : median <= goal ? 'met' : 'MISSED'
  console.log(`${name.padEnd(64)} ${median.toFixed(2).padStart(8)} ${unit.padEnd(2)} goal ${goal ?? '–'} ${verdict}`)
}
process.exit()
