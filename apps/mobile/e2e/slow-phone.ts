import { type Browser, chromium, type LaunchOptions, type Page } from '@playwright/test'
import { findChromium } from '../../../scripts/chromium.mjs'
import type { World } from './world'

/** How much slower than this machine the phone is that measurements are made for. */
const SLOWER = 4

interface PhoneOptions {
  launchOptions?: LaunchOptions
  permissions?: string[]
  /** Where the browser keeps files. Without one it holds them in memory, as in a private window. */
  profile?: string
}

/** A page of this world as on a phone; `slowDown` once what comes before the measurement is done. */
export async function openPhone(
  world: Pick<World, 'origin'>,
  { launchOptions, permissions, profile }: PhoneOptions = {},
): Promise<{ browser: Browser; page: Page; slowDown: () => Promise<void> }> {
  const launch = { executablePath: findChromium(), ...launchOptions }
  const phone = {
    locale: 'en-US',
    viewport: { width: 412, height: 915 },
    hasTouch: true,
    isMobile: true,
    baseURL: world.origin,
    permissions,
  }
  const context = profile
    ? await chromium.launchPersistentContext(profile, { ...launch, ...phone })
    : await (await chromium.launch(launch)).newContext(phone)
  const browser = context.browser() as Browser
  const page = await context.newPage()
  return { browser, page, slowDown: () => slowDown(page, SLOWER) }
}

export async function slowDown(page: Page, rate: number): Promise<void> {
  const devTools = await page.context().newCDPSession(page)
  await devTools.send('Emulation.setCPUThrottlingRate', { rate })
}
