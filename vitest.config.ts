import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vitest/config'
import { reactNativeWeb } from './apps/mobile/testing/react-native-web.ts'

const alias = { '@': fileURLToPath(new URL('./apps/mobile/src', import.meta.url)) }

export const nodeResolution = {
  alias,
  // A module's twin for Node stands first, as `.web.ts` does in the browser and `.ts` on a device.
  extensions: ['.node.ts', '.ts', '.tsx', '.mjs', '.js', '.json'],
}

/** As in the scenarios: a busy machine may hold a test up, a fault fails twice. */
const patience = { testTimeout: 60_000, hookTimeout: 60_000, retry: 1 }

export default defineConfig({
  test: {
    projects: [
      {
        resolve: nodeResolution,
        test: {
          name: 'logic',
          include: ['apps/mobile/src/**/*.test.ts', 'packages/**/*.test.ts'],
          ...patience,
        },
      },
      {
        plugins: [reactNativeWeb()],
        resolve: { alias },
        test: {
          name: 'components',
          include: ['apps/mobile/src/**/*.ui.test.tsx'],
          environment: 'happy-dom',
          server: { deps: { inline: true } },
          ...patience,
        },
      },
    ],
  },
})
