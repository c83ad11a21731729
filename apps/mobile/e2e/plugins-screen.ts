import type { FrameLocator, Page } from '@playwright/test'
import type { Computer } from 'sandbox/control'
import { signInByEmail } from './sign-in'
import type { World } from './world'

/** What a plugin shows, within the two frames that keep it from everything else. */
export const pluginFrame = (page: Page, testId = 'plugins.page.content'): FrameLocator =>
  page.frameLocator(`[data-testid="${testId}"] iframe`).frameLocator('iframe')

export const goBack = (page: Page) => page.getByTestId('plugins.back').filter({ visible: true }).click()

export async function openPlugins(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Open menu' }).click()
  await page.getByTestId('menu.plugins').click()
}

/** The first computer alone: each plugin stands there once. */
export async function signInWithOneComputer(page: Page, world: World): Promise<Computer> {
  const [first, ...others] = await world.control.computers()
  if (!first) throw new Error('There is no computer')
  for (const { deviceId } of others) await world.control.stopComputer(deviceId)
  await signInByEmail(page, world)
  return first
}
