// Runs a TypeScript program of the project: node tools/run.mjs PROGRAM [ARGUMENTS]
import { command, runNode, setUp } from './setup.mjs'

await command(async () => {
  await setUp()
  const [program, ...args] = process.argv.slice(2)
  return await runNode(program, args)
})
