/** The deployment's values: the optional file `.env` in the program's folder, one KEY=VALUE a line. */
const values = new Map<string, string>()
let loaded = false

export async function loadEnvironmentFile(readText: (path: string) => Promise<string | null>) {
  const text = (await readText('.env')) ?? ''
  values.clear()
  for (const line of text.split(/\r?\n/)) {
    const [, key, value] = /^\s*(?:export\s+)?([A-Za-z_]\w*)\s*=\s*(.*?)\s*$/.exec(line) ?? []
    if (key !== undefined) values.set(key, value!.replace(/^(["'])(.*)\1$/, '$2'))
  }
  loaded = true
}

/** None while the file is still being read. */
export function envValue(key: string): string | null {
  return loaded ? (values.get(key) ?? null) : null
}
