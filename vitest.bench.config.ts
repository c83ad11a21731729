import { defineConfig } from 'vitest/config'
import { nodeResolution } from './vitest.config.ts'

/** Measurements: one at a time, as long as they take. They print figures; none fails on a time. */
export default defineConfig({
  resolve: nodeResolution,
  test: {
    include: ['apps/**/*.bench.ts', 'packages/**/*.bench.ts'],
    fileParallelism: false,
    testTimeout: 600_000,
    disableConsoleIntercept: true,
    passWithNoTests: true,
  },
})
