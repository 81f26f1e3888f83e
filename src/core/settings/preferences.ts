export type PreferenceValue = string | boolean | number

export interface PreferenceChange {
  key: string
  /** Undefined when the key was removed. */
  value?: PreferenceValue
}

/** Typed values by key, kept across runs. Writing tells whether the value was stored. */
export interface PreferencesService {
  readAll(): Promise<Record<string, PreferenceValue>>
  write(key: string, value: PreferenceValue): Promise<boolean>
  remove(key: string): Promise<boolean>
  /** Tells every stored change, by whoever made it, until the signal aborts. */
  listen(changed: (change: PreferenceChange) => void, signal: AbortSignal): Promise<void>
}
