import { accessSync, constants, mkdirSync, rmSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { Mistake } from '../../tools/by_hand.ts'
import { ProcessLock } from './launcher/process_lock.ts'

/** Makes the folder for all that the program writes, and returns its path. */
export function makeProgramFolder(): string {
  const folder = resolve(process.env.QORVANE_HOME || join(userDataFolder(), 'qorvane'))
  const advice = 'Set QORVANE_HOME to a folder on this machine that is yours.'
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    accessSync(folder, constants.W_OK)
  } catch (error) {
    throw new Mistake(`Qorvane can't write to ${folder} (${(error as NodeJS.ErrnoException).code}). ${advice}`)
  }
  if (!canLock(folder)) throw new Mistake(`The disk of ${folder} can't lock files, as some in a network. ${advice}`)
  return folder
}

/** Tries to lock a new file. Nobody else can have locked that, so only a disk that refuses all locks fails here. */
function canLock(folder: string) {
  const path = join(folder, `lock-${process.pid}`)
  const lock = new ProcessLock(path)
  try {
    return lock.tryTake()
  } finally {
    lock.release()
    rmSync(path, { force: true })
  }
}

function userDataFolder() {
  const { env, platform } = process
  if (platform === 'win32') return env.APPDATA ?? join(homedir(), 'AppData', 'Roaming')
  if (platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  return env.XDG_DATA_HOME || join(homedir(), '.local', 'share')
}
