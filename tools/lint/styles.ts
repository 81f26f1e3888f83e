import { readFileSync } from 'node:fs'
import { dirname, resolve } from 'node:path'

interface Identifier {
  readonly type: string
  readonly name?: string
}
interface ImportDeclaration {
  readonly source: { readonly value: string }
  readonly specifiers: readonly { readonly local: Identifier }[]
}
interface MemberExpression {
  readonly object: Identifier
  readonly property: Identifier
  readonly computed: boolean
}

/** Classes that a style sheet's text has rules for. */
export function classesIn(css: string): ReadonlySet<string> {
  const rules = css.replaceAll(/\/\*.*?\*\/|(url|:global)\(.*?\)|(["']).*?\2/gs, '')
  return new Set(Array.from(rules.matchAll(/\.([a-z_][\w-]*)/gi), ([, name]) => name!))
}

/** Refuses a style class that its style sheet doesn't have, and a computed class name, which no search would find. */
export const styleRule = {
  create(context: { filename: string; report(told: { node: unknown; message: string }): void }) {
    const sheets = new Map<string, { path: string; classes: ReadonlySet<string> }>()
    return {
      ImportDeclaration({ source, specifiers: [specifier] }: ImportDeclaration) {
        if (!specifier || !source.value.endsWith('.module.css')) return
        const path = resolve(dirname(context.filename), source.value)
        sheets.set(specifier.local.name!, { path: source.value, classes: classesIn(readFileSync(path, 'utf8')) })
      },
      MemberExpression(node: MemberExpression) {
        const sheet = node.object.type === 'Identifier' && sheets.get(node.object.name!)
        if (!sheet) return
        if (node.computed) {
          context.report({ node, message: 'Write the classes out, in a table: { small: styles.small, … }.' })
        } else if (!sheet.classes.has(node.property.name!)) {
          context.report({ node, message: `${sheet.path} has no class "${node.property.name}".` })
        }
      },
    }
  },
}
