import { takeFolder } from '../src/host/launcher/instance.ts'
import { makeProgramFolder } from '../src/host/program_folder.ts'
import { Mistake } from './by_hand.ts'

/** Takes the program's folder for this process alone, until it ends. Throws a `Mistake` if Qorvane is running on it. */
export function takeProgramFolder(): string {
  const home = makeProgramFolder()
  const lock = takeFolder(home)
  if (!lock) throw new Mistake(`Qorvane is running on ${home}: close it first, or set QORVANE_HOME to another folder.`)
  process.on('exit', () => lock.release())
  return home
}
