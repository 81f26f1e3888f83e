/** What the optional file `.env` in the program's folder sets. Null until that file has been read. */
let values: Record<string, string> | null = null

export async function loadEnvironmentFile(readText: (path: string) => Promise<string | null>) {
  values = parseEnvironment((await readText('.env')) ?? '')
}

/** A value from `.env`, or null while the file hasn't been read. */
export function envValue(key: string): string | null {
  return values?.[key] ?? null
}

/** Reads lines of KEY=VALUE. A comment begins with a space and "#", so that a "#" may stand in an address. */
export function parseEnvironment(text: string): Record<string, string> {
  const line = /^\s*(?:export\s+)?([A-Za-z_]\w*)\s*=\s*(?:(["'`])(.*?)\2|(.*?))\s*(?:(?<=[\s=])#.*)?$/
  return Object.fromEntries(
    text.split(/\r?\n/).flatMap((written) => {
      const [, key, , quoted, bare] = line.exec(written) ?? []
      return key === undefined ? [] : [[key, quoted ?? bare ?? '']]
    }),
  )
}
