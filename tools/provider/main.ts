/*
 * Starts a sample provider from the command line and keeps it running until a stop signal comes.
 * The options are parsed first, then handed to `startProvider`, and the addresses and login in the
 * printed help are read from the provider that came back. The list of faults is printed from the
 * `faults` table, so the help follows that table. After the signal the provider is closed before
 * the process ends.
 */
import { parseArgs } from 'node:util'
import { numberOf, portOf, tellMistakes } from '../by_hand.ts'
import { stopSignal } from '../stop_signal.ts'
import { endIfPortIsTaken } from '../taken_port.ts'
import { faults } from './faults.ts'
import { startProvider } from './provider.ts'

tellMistakes()
const { values } = parseArgs({
  options: {
    port: { type: 'string', default: '8899' },
    host: { type: 'string' },
    channels: { type: 'string' },
    movies: { type: 'string' },
    series: { type: 'string' },
    https: { type: 'boolean' },
  },
})
/**
 * An option left out stays undefined instead of becoming 0, because the defaults in
 * `startProvider` apply only to undefined. Without `--movies` there are 60 films.
 */
const count = (name: 'channels' | 'movies' | 'series') =>
  values[name] === undefined ? undefined : numberOf(`--${name}`, values[name])

const provider = await startProvider({
  port: portOf('--port', values.port),
  host: values.host,
  channels: count('channels'),
  movies: count('movies'),
  series: count('series'),
  https: values.https,
}).catch(endIfPortIsTaken('Choose another: npm run provider -- --port 8900'))
const { address, username, password } = provider
const control = `curl ${address}/control`

console.log(`
Sample provider, until Ctrl+C

  M3U playlist     ${provider.playlistAddress}
  Guide            ${provider.guideAddress} (or .gz)
  Xtream Codes     ${address}   user ${username}   password ${password}

  Channels whose number ends in 2 send AC-3 sound, in 4 HEVC, in 6 two sound tracks, subtitles and teletext,
  in 8 MPEG-2 with MP2 sound; all others H.264 and AAC. Each comes as .ts, .m3u8 and .flv.
  Films in mp4 whose number ends in 9 have their index at the end.

Things that providers do wrong
${Object.entries(faults)
  .map(([name, { does }]) => `  ${name.padEnd(19)}${does}`)
  .join('\n')}

  For one account: sign in with the fault's name as user name, password ${password}.
  For all requests that it touches, or some of them:
    ${control} -d '{"set": "notFound"}'
    ${control} -d '{"set": "unavailable", "only": "get_vod_streams", "times": 2}'
    ${control} -d '{"set": "frozenStream", "seconds": 0}'
    ${control} -d '{"set": "lateEnd", "seconds": 0.15, "status": 458}'
    ${control} -d '{"clear": "notFound"}'
    ${control} -d '{"clear": true}'
  What is switched on and what each one touches; the requests so far:
    ${control}
    ${control}/requests
`)

await stopSignal()
await provider.close()
// Ends the process even if something still keeps the event loop busy.
process.exit()
