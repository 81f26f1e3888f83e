/** The deployment's values: the optional file `.env` in the program's folder. */
let values: Record<string, string> | null = null

export async function loadEnvironmentFile(readText: (path: string) => Promise<string | null>) {
  values = parseEnvironment((await readText('.env')) ?? '')
}

/** None while the file is still being read. */
export function envValue(key: string): string | null {
  return values?.[key] ?? null
}

/** One KEY=VALUE a line. A comment begins with "#" behind a space, so that addresses may hold one. */
export function parseEnvironment(text: string): Record<string, string> {
  const line = /^\s*(?:export\s+)?([A-Za-z_]\w*)\s*=\s*(?:(["'`])(.*?)\2|(.*?))\s*(?:(?<=[\s=])#.*)?$/
  return Object.fromEntries(
    text.split(/\r?\n/).flatMap((written) => {
      const [, key, , quoted, bare] = line.exec(written) ?? []
      return key === undefined ? [] : [[key, quoted ?? bare ?? '']]
    }),
  )
}
