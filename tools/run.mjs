// Runs a TypeScript program of the project: node tools/run.mjs PROGRAM [ARGUMENTS]
import { runNode, setUp } from './setup.mjs'

await setUp()
const [program, ...args] = process.argv.slice(2)
process.exitCode = await runNode(program, args)
