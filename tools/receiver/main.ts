import { stopSignal } from '../stop_signal.ts'
import { endIfPortIsTaken } from '../taken_port.ts'
import { startReceiver } from './receiver.ts'

const receiver = await startReceiver().catch(
  endIfPortIsTaken('A receiver is found at no other: end that program first.'),
)
console.log(`
Stand-in for a receiver in the living room, until Ctrl+C. Qorvane finds it when it is started with

  CAST_INTERFACE=127.0.0.1 npm start
`)
await stopSignal()
await receiver.close()
process.exit()
