import { defineConfig } from '@playwright/test'

export default defineConfig({
  testDir: '.',
  globalSetup: './web-build.ts',
  outputDir: process.env.ZEPHYN_RESULTS ?? '../../../test-results',
  fullyParallel: true,
  forbidOnly: true,
  workers: 4,
  // A busy machine may hold one up; a fault fails twice. The count names those that needed it.
  retries: 1,
  timeout: 60_000,
  expect: { timeout: 15_000 },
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
