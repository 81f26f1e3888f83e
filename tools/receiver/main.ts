/*
 * Runs the sample receiver by hand. Each line typed either sets a manner, which lasts until the
 * next one, or makes an event happen once. The receiver's state is printed after each line, even
 * one that means nothing.
 */
import { createInterface } from 'node:readline'
import { stopSignal } from '../stop_signal.ts'
import { endIfPortIsTaken } from '../taken_port.ts'
import { isManner, manners, startReceiver } from './receiver.ts'

/**
 * These keys must match the comparisons below, which act on them.
 */
const events = {
  'other film': 'somebody else sends a film there',
  'run out': 'what plays comes to its end, or its provider ends it',
  stop: 'somebody takes its own remote control and ends what plays',
}
const receiver = await startReceiver().catch(
  endIfPortIsTaken('A receiver is found at no other: end that program first.'),
)
console.log(`
Stand-in for a receiver in the living room, until Ctrl+C. Qorvane finds it when it is started with

  CAST_INTERFACE=127.0.0.1 npm start

Type what it does from now on, or what happens to it:
${Object.entries({ ...manners, ...events })
  .map(([name, does]) => `  ${name.padEnd(14)}${does}`)
  .join('\n')}
`)
createInterface(process.stdin).on('line', (line) => {
  if (isManner(line)) receiver.behave(line)
  else if (line === 'other film') receiver.playOthers('http://127.0.0.1/film.mp4')
  else if (line === 'run out') receiver.runOut()
  else if (line === 'stop') receiver.stop()
  console.log(`${receiver.isLaunched ? 'its player is open' : 'no player is open'}, ${receiver.state}`)
})
await stopSignal()
await receiver.close()
// The reader on standard input would otherwise keep the process alive.
process.exit()
