import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vitest/config'

export default defineConfig({
  resolve: {
    alias: { '@': fileURLToPath(new URL('./apps/mobile/src', import.meta.url)) },
    // A module's twin for Node stands first, as `.web.ts` does in the browser and `.ts` on a device.
    extensions: ['.node.ts', '.ts', '.tsx', '.mjs', '.js', '.json'],
  },
  test: {
    include: ['apps/mobile/src/**/*.test.ts', 'packages/**/*.test.ts'],
    testTimeout: 20_000,
  },
})
