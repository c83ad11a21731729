import { defineConfig } from 'vitest/config'
import { FigureTable } from './apps/mobile/testing/figure-table.ts'
import { nodeResolution } from './vitest.config.ts'

/** Measurements: one at a time, as long as they take. They end in a table; none fails on a time. */
export default defineConfig({
  resolve: nodeResolution,
  test: {
    include: ['apps/**/*.bench.ts', 'packages/**/*.bench.ts'],
    fileParallelism: false,
    testTimeout: 600_000,
    disableConsoleIntercept: true,
    passWithNoTests: true,
    reporters: ['default', new FigureTable()],
  },
})
