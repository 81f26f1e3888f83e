/** The host of a benchmark, in a process of its own: `host.ts <home> <page folder>`. Prints its address. */
import { startHost } from '../../src/host/host.ts'
import { pageAddress } from '../../src/host/loopback.ts'

const [home, pageFolder] = process.argv.slice(2) as [string, string]
const { port } = await startHost({ home, pageFolder, port: 0, key: 'bench' })
console.log(pageAddress('bench', port))
process.stdin.on('end', () => process.exit()).resume()
