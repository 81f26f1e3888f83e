import { defineConfig } from 'vitest/config'
import './tools/this_machine_only.ts'

export default defineConfig({
  test: {
    include: ['src/**/*.test.ts', 'src/**/*.test.tsx', 'tools/**/*.test.ts'],
    // Generous, for busy machines: nothing waits this long unless it has failed.
    testTimeout: 120_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 30_000 } },
    setupFiles: ['tools/patient_waits.ts'],
    // What passes then is named in the last lines of `npm test`: its cause is found before anything new is begun.
    retry: 1,
    // Many tests start a Chromium, which brings processes of its own.
    maxWorkers: 4,
    // Its sources, of which we use some, are written for bundlers.
    server: { deps: { inline: ['mpegts.js'] } },
  },
})
