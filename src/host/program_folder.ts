import { homedir } from 'node:os'
import { join, resolve } from 'node:path'

/** The folder for all that the program writes. */
export function programFolder(): string {
  return resolve(process.env.QORVANE_HOME || join(userDataFolder(), 'qorvane'))
}

function userDataFolder() {
  const { env, platform } = process
  if (platform === 'win32') return env.APPDATA ?? join(homedir(), 'AppData', 'Roaming')
  if (platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  return env.XDG_DATA_HOME || join(homedir(), '.local', 'share')
}
