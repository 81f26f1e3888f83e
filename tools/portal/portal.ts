import { randomInt } from 'node:crypto'

/** A playlist as the portal stores it and tells it to devices. */
export interface PortalEntry {
  id: number
  name: string
  kind: 'xtream' | 'm3u_url'
  host?: string
  username?: string
  password?: string
  m3u_url?: string
  user_agent?: string
  custom_headers?: Record<string, string>
  updated_at: string
  manage_source: 'user' | 'reseller'
  locked: boolean
  client_ref?: string
}

export type NewEntry = Partial<PortalEntry> & Pick<PortalEntry, 'name' | 'kind'>

export interface PortalDevice {
  readonly id: string
  /** The key that the device sends along. The portal gives it out only until its first use. */
  key: string
  isKeyUsed: boolean
  /** Takes the place of `key` as soon as the device uses it. */
  nextKey: string | null
  entries: PortalEntry[]
}

/** What a portal may do wrong, or refuse. */
export const portalFaults = {
  silent: 'takes requests and never answers',
  slow: 'sends a byte a second',
  unavailable: 'answers 503',
  readOnly: 'answers 503 to changes',
  noJson: 'answers with a web page',
  revokedKey: 'takes no key any more',
  full: 'takes no more playlists',
  refusedContent: 'refuses what is in a playlist (422)',
  unknownEntry: 'knows no entry that is to be changed',
  lostAnswer: 'does what it is asked, and breaks the connection before it answers',
  entryWithoutId: 'leaves the id of the first entry away',
}
export type PortalFault = keyof typeof portalFaults

/** What the web portal does for the devices and their users. It forgets everything when it ends. */
export class Portal {
  readonly devices = new Map<string, PortalDevice>()
  readonly faults = new Set<PortalFault>()
  readonly #ownEntries: readonly NewEntry[]
  #lastId = 0
  #lastChange = 0

  /** `ownEntries` are the playlists that each new device has. */
  constructor(ownEntries: readonly NewEntry[] = []) {
    this.#ownEntries = ownEntries
  }

  deviceOf(id: string): PortalDevice {
    const known = this.devices.get(id)
    if (known) return known
    const device: PortalDevice = { id, key: newKey(), isKeyUsed: false, nextKey: null, entries: [] }
    this.devices.set(id, device)
    for (const entry of this.#ownEntries) this.add(device, entry)
    return device
  }

  /** Refuses the device's key from now on. The device gets another one once it may ask again. */
  refuseKey(device: PortalDevice) {
    Object.assign(device, { key: newKey(), isKeyUsed: true, nextKey: null })
  }

  add(device: PortalDevice, entry: NewEntry): PortalEntry {
    const added = {
      manage_source: 'user',
      locked: false,
      ...entry,
      id: ++this.#lastId,
      updated_at: this.#now(),
    } as const
    device.entries.push(added)
    return added
  }

  change(entry: PortalEntry, changes: Partial<PortalEntry>): PortalEntry {
    return Object.assign(entry, changes, { updated_at: this.#now() })
  }

  /** Devices keep times in whole seconds: no two changes may share one. */
  #now(): string {
    this.#lastChange = Math.max(Date.now(), this.#lastChange + 1000)
    return new Date(this.#lastChange).toISOString()
  }
}

/** Makes `count` playlists, all of the sample provider at the address `provider`. */
export const samplePlaylists = (count: number, provider: string): NewEntry[] =>
  Array.from({ length: count }, (_, i) => ({
    name: `Playlist ${i + 1}`,
    kind: 'xtream',
    host: provider,
    username: 'demo',
    password: 'demo',
  }))

export const newKey = () => String(randomInt(1_000_000)).padStart(6, '0')
