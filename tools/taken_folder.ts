import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { ProcessLock } from '../src/host/launcher/process_lock.ts'
import { programFolder } from '../src/host/program_folder.ts'

/** The program's folder, for this process alone until it ends. It ends at once where the program itself runs. */
export function takeProgramFolder(): string {
  const home = programFolder()
  mkdirSync(home, { recursive: true, mode: 0o700 })
  const lock = new ProcessLock(join(home, 'instance.lock'))
  if (!lock.tryTake()) {
    console.error(`Qorvane is running on ${home}: close it first, or set QORVANE_HOME to another folder.`)
    process.exit(1)
  }
  process.on('exit', () => lock.release())
  return home
}
