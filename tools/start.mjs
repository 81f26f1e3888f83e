import { command, ensurePage, runNode, setUp } from './setup.mjs'

await command(async () => {
  await setUp()
  // By its sources a running program notices that it is an old one.
  const env = { QORVANE_BUILD: (await ensurePage()).slice(0, 16) }
  // Over the channel the launcher notices when this process is killed.
  return await runNode('src/host/launcher/main.ts', [], { env, stdio: ['inherit', 'inherit', 'inherit', 'ipc'] })
})
