import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vitest/config'
import { reactNativeWeb } from './apps/mobile/testing/react-native-web.ts'

const alias = { '@': fileURLToPath(new URL('./apps/mobile/src', import.meta.url)) }

export const nodeResolution = {
  alias,
  // A module's twin for Node stands first, as `.web.ts` does in the browser and `.ts` on a device.
  extensions: ['.node.ts', '.ts', '.tsx', '.mjs', '.js', '.json'],
}

export default defineConfig({
  test: {
    projects: [
      {
        resolve: nodeResolution,
        test: {
          name: 'logic',
          include: ['apps/mobile/src/**/*.test.ts', 'packages/**/*.test.ts'],
          testTimeout: 20_000,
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
          testTimeout: 20_000,
        },
      },
    ],
  },
})
