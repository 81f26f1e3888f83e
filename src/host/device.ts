import { readFile } from 'node:fs/promises'
import type { DeviceService } from '../platform/contracts.ts'

export class Device implements DeviceService {
  async isTelevision() {
    return (process.env.QORVANE_DEVICE || 'television') === 'television'
  }

  async packageInfo() {
    const { version } = JSON.parse(await readFile(new URL('../../package.json', import.meta.url), 'utf8')) as {
      version: string
    }
    return { version, buildNumber: version }
  }
}
