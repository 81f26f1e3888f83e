/** The host of a benchmark, in a process of its own: `host.ts <home> <page folder>`. Prints its address. */
import { startHost } from '../../src/host/host.ts'

const [home, pageFolder] = process.argv.slice(2) as [string, string]
const { port } = await startHost({ home, pageFolder, port: 0, key: 'bench' })
console.log(`http://127.0.0.1:${port}/?key=bench`)
process.stdin.on('end', () => process.exit()).resume()
