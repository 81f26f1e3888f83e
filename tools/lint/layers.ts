import { builtinModules } from 'node:module'
import { dirname, join, relative, resolve } from 'node:path'

const everything: readonly string[] = []

/**
 * Which folders may import which: each may import from itself and from what its row names. A file belongs to the
 * longest path that it lies in.
 */
const folders: Readonly<Record<string, readonly string[]>> = {
  'src/core': [],
  'src/database': ['src/core'],
  'src/platform': ['src/core', 'src/database'],
  'src/platform/page': ['src/core', 'src/database', 'src/platform'],
  'src/platform/node': ['src/core', 'src/database', 'src/platform', 'node'],
  'src/ui': ['src/core'],
  'src/features': ['src/core', 'src/database', 'src/platform', 'src/ui'],
  'src/app': ['src/core', 'src/database', 'src/platform', 'src/platform/page', 'src/ui', 'src/features'],
  'src/gallery': ['src/core', 'src/platform', 'src/platform/page', 'src/ui', 'src/features', 'node', 'tools'],
  'src/host': ['src/core', 'src/database', 'src/platform', 'src/platform/node', 'src/features', 'node', 'tools'],
  src: ['src/app'],
  tools: everything,
}

/** Features, from the ground up: each may import from those before it. */
const features = [
  'catalogue',
  'library',
  'parental',
  'playback',
  'recordings',
  'epg',
  'portal',
  'playlists',
  'live',
  'vod',
  'player',
  'search',
  'home',
  'diagnostics',
  'settings',
]

/**
 * The layers of a feature, from the ground up. What lies directly in the feature's folder is for all layers, and for
 * other features.
 */
const layers = { '': 0, data: 1, engine: 1, application: 2, shared: 3, presentation: 3 } as const
const screens = layers.presentation

/** Why a file may not import another, or a module of Node; both paths from the project's folder. */
export function refusal(file: string, imported: string): string | null {
  const [own, other] = [folderOf(file), folderOf(imported)]
  if (own === null) return null
  if (other !== own && folders[own] !== everything && !folders[own]!.includes(other ?? '')) {
    return `${own} doesn't know ${other === 'node' ? 'Node' : (other ?? imported)}.`
  }
  const theirs = featureOf(imported)
  if (!theirs) return null
  const ours = featureOf(file)
  if (!ours) return own === 'src/host' && theirs.layer === screens ? 'The host draws nothing.' : null
  if (ours.layer < screens && theirs.layer === screens) return 'Rules and data know no screens.'
  if (ours.name === theirs.name) {
    return theirs.layer > ours.layer ? 'From the ground up: data, application, screens.' : null
  }
  if (features.indexOf(theirs.name) > features.indexOf(ours.name)) {
    return `${theirs.name} stands above ${ours.name}: what both need belongs below them.`
  }
  return ['data', 'engine', 'presentation'].includes(theirs.folder)
    ? 'Another feature is reached through its application, or what it shares.'
    : null
}

/**
 * Why a file may not import a package. The core runs wherever the program does, and only its hooks for screens know
 * React.
 */
export function packageRefusal(file: string, name: string): string | null {
  return folderOf(file) !== 'src/core' || name === 'react' ? null : `src/core does without ${name}.`
}

function folderOf(path: string): string | null {
  if (path.startsWith('node:') || builtinModules.includes(path)) return 'node'
  for (let at = path; at !== '.'; at = dirname(at)) if (Object.hasOwn(folders, at)) return at
  return null
}

/** The feature and layer of a file. Null for what stands beside the features, such as the addresses of their pages. */
function featureOf(path: string) {
  const [, name, inside] = /^src\/features\/([^/]+)\/(.+)$/.exec(path) ?? []
  if (!name || !inside) return null
  const folder = inside.includes('/') ? inside.slice(0, inside.indexOf('/')) : ''
  if (!features.includes(name) || !Object.hasOwn(layers, folder)) throw new Error(`No place in the order: ${path}`)
  return { name, folder, layer: layers[folder as keyof typeof layers] }
}

interface ImportNode {
  readonly source?: { readonly value?: unknown } | null
}

/** Reports each import that `refusal` or `packageRefusal` has a reason against. */
export const layerRule = {
  create(context: { filename: string; cwd: string; report(told: { node: unknown; message: string }): void }) {
    const file = relative(context.cwd, context.filename)
    const look = (node: ImportNode) => {
      const name = node.source?.value
      if (typeof name !== 'string') return
      const imported = name.startsWith('.')
        ? join('.', relative(context.cwd, resolve(context.cwd, dirname(file), name)))
        : name
      const isPackage = !name.startsWith('.') && folderOf(name) !== 'node'
      const message = isPackage ? packageRefusal(file, name) : refusal(file, imported)
      if (message) context.report({ node, message })
    }
    return {
      ImportDeclaration: look,
      ImportExpression: look,
      ExportNamedDeclaration: look,
      ExportAllDeclaration: look,
    }
  },
}
