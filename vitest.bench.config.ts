import { defineConfig, mergeConfig } from 'vitest/config'
import base from './vitest.config'

/** Measurements: one at a time, as long as they take. They print figures; none fails on a time. */
export default mergeConfig(
  { ...base, test: { ...base.test, include: [] } },
  defineConfig({
    test: { include: ['**/*.bench.ts'], fileParallelism: false, testTimeout: 600_000, disableConsoleIntercept: true },
  }),
)
