import { command, ensurePage, runNode, setUp } from './setup.mjs'

await command(async () => {
  await setUp()
  // `QORVANE_BUILD` changes with the page's sources. By it the launcher notices that a running program is from before
  // an update.
  const env = { QORVANE_BUILD: (await ensurePage()).slice(0, 16) }
  // Through the `ipc` channel the launcher notices when this process is killed.
  return await runNode('src/host/launcher/main.ts', [], { env, stdio: ['inherit', 'inherit', 'inherit', 'ipc'] })
})
