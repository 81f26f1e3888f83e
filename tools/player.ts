/**
 * `npm run player`: shows the player engines on a page of their own, with the sample provider. `--port 5190` chooses
 * the port.
 */
import { parseArgs } from 'node:util'
import { portOf, tellMistakes } from './by_hand.ts'
import { startPlayerProgram } from './player/program.ts'
import { stopSignal } from './stop_signal.ts'
import { endIfPortIsTaken } from './taken_port.ts'

tellMistakes()
const { values } = parseArgs({ options: { port: { type: 'string', default: '5190' } } })
const program = await startPlayerProgram({}, portOf('--port', values.port)).catch(
  endIfPortIsTaken('Choose another: npm run player -- --port 5191'),
)
console.log(`The players are at ${program.address}`)
await stopSignal()
await program.close()
process.exit()
