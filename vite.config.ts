import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

export default defineConfig({
  plugins: [react()],
  // The page runs in the Chromium of the machine, never in an old browser.
  build: {
    target: 'chrome130',
    assetsInlineLimit: 0,
    sourcemap: true,
    reportCompressedSize: false,
    // The page comes from this machine, and the first start shows whatever the build has to say.
    chunkSizeWarningLimit: Infinity,
    rolldownOptions: { checks: { pluginTimings: false } },
  },
})
