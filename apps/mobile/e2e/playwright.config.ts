import { availableParallelism } from 'node:os'
import { defineConfig } from '@playwright/test'

export default defineConfig({
  testDir: '.',
  globalSetup: './web-build.ts',
  outputDir: process.env.ZEPHYN_RESULTS ?? '../../../test-results',
  fullyParallel: true,
  forbidOnly: true,
  workers: Math.min(4, availableParallelism()),
  // A busy machine may hold one up; a fault fails every time. `npm test` names those that needed it.
  retries: 2,
  timeout: 120_000,
  expect: { timeout: 30_000 },
  reporter: 'list',
  use: {
    viewport: { width: 412, height: 915 },
    hasTouch: true,
    isMobile: true,
    locale: 'en-US',
    launchOptions: {
      executablePath: process.env.CHROMIUM_PATH ?? '/usr/bin/chromium',
      args: ['--disable-features=WebRtcHideLocalIpsWithMdns', '--disable-background-networking'],
    },
  },
})
