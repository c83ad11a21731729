import { type Browser, chromium, type LaunchOptions, type Page } from '@playwright/test'
import { findChromium } from '../../../scripts/chromium.mjs'
import type { World } from './world'

/** How much slower than this machine the phone is that measurements are made for. */
const SLOWER = 4

/** A page of this world as on a phone; `slowDown` once what comes before the measurement is done. */
export async function openPhone(
  world: Pick<World, 'origin'>,
  { launchOptions, permissions }: { launchOptions?: LaunchOptions; permissions?: string[] } = {},
): Promise<{ browser: Browser; page: Page; slowDown: () => Promise<void> }> {
  const browser = await chromium.launch({ executablePath: findChromium(), ...launchOptions })
  const phone = {
    viewport: { width: 412, height: 915 },
    hasTouch: true,
    isMobile: true,
    baseURL: world.origin,
    permissions,
  }
  const page = await browser.newPage({ ...phone, locale: 'en-US' })
  return { browser, page, slowDown: () => slowDown(page, SLOWER) }
}

export async function slowDown(page: Page, rate: number): Promise<void> {
  const devTools = await page.context().newCDPSession(page)
  await devTools.send('Emulation.setCPUThrottlingRate', { rate })
}
