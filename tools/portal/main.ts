/*
 * Runs the portal by hand: reads the options, starts the server, prints the settings that lead
 * Qorvane to it, and closes it at the stop signal.
 */
import { parseArgs } from 'node:util'
import { numberOf, portOf, tellMistakes } from '../by_hand.ts'
import { stopSignal } from '../stop_signal.ts'
import { endIfPortIsTaken } from '../taken_port.ts'
import { samplePlaylists } from './portal.ts'
import { startPortal } from './server.ts'

tellMistakes()
const { values } = parseArgs({
  options: { port: { type: 'string', default: '8898' }, playlists: { type: 'string', default: '0' } },
})
/**
 * These playlists name port 8899 whatever `--port` says, which moves only the portal itself.
 */
const playlists = samplePlaylists(numberOf('--playlists', values.playlists), 'http://127.0.0.1:8899')
const portal = await startPortal(portOf('--port', values.port), playlists).catch(
  endIfPortIsTaken('Choose another: npm run portal -- --port 8900'),
)
const { origin } = new URL(portal.address)

console.log(`
Stand-in for the web portal, until Ctrl+C

  Its page, with all devices and every way to misbehave   ${origin}

  Put this into the file .env in the folder of QORVANE_HOME, and start Qorvane:
    API_BASE_URL=${portal.address}
    PLATFORM_WEB_URL=${origin}

  With --playlists 5000 each new device has so many, all of the sample provider (npm run provider).
`)

await stopSignal()
await portal.close()
process.exit()
