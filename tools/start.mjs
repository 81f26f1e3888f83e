import { command, ensurePage, runNode, setUp } from './setup.mjs'

await command(async () => {
  await setUp()
  // Tells a running program that it is from before an update, since the page's sources have changed.
  const env = { QORVANE_BUILD: (await ensurePage()).slice(0, 16) }
  // Through the `ipc` channel the launcher notices when this process is killed.
  return await runNode('src/host/launcher/main.ts', [], { env, stdio: ['inherit', 'inherit', 'inherit', 'ipc'] })
})
