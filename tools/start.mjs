import { ensurePage, runNode, setUp } from './setup.mjs'

await setUp()
await ensurePage()
// Over the channel the launcher notices when this process is killed.
process.exitCode = await runNode('src/host/launcher/main.ts', [], { stdio: ['inherit', 'inherit', 'inherit', 'ipc'] })
