import type { Page } from '@playwright/test'
import { startWorld } from './start-world'
import { test as base, expect, type World } from './world'

/** What `npm start -- --relay-for ada` runs. */
export const test = base.extend<{ relay: World; relayOptions: string[] }>({
  relayOptions: [[], { option: true }],
  relay: async ({ relayOptions }, use) => {
    const relay = await startWorld({}, ['--relay-for', 'ada', ...relayOptions])
    await use(relay)
    await relay.end()
  },
})

export async function openRelaySettings(page: Page): Promise<void> {
  await page.getByTestId('home.chromeMenu').click()
  await page.getByTestId('menu.settings').click()
  await expect(page.getByTestId('settings.ownRelay')).toBeVisible()
}

/** From home and back: from now on, what passes the relay is encrypted from end to end. */
export async function encryptConnections(page: Page): Promise<void> {
  await openRelaySettings(page)
  await page.getByTestId('settings.skein.enabled.switch').click()
  await expect(page.getByTestId('settings.skein.onlyEncrypted')).toBeVisible()
  await page.getByTestId('settings.backButton').click()
}

/** Up to the digits that both sides compare. */
export async function askToJoin(page: Page, { control }: World): Promise<void> {
  await page.goto('/relay-join')
  await page.getByTestId('relayJoin.linkInput').fill(await control.createJoinLink())
  await page.getByTestId('relayJoin.continue').click()
  await page.getByTestId('relayJoin.join').click()
}

/** On the relay's own machine, by the digits that the phone shows. Resolves to the phone's id. */
export async function letIn(page: Page, { control }: World): Promise<string> {
  const verifyCode = await page.getByTestId('relayJoin.verifyCode').textContent()
  const request = (await control.pairings()).find((one) => one.verifyCode === verifyCode)
  await control.decidePairing(request?.id as string, true)
  await page.getByTestId('relayJoin.done').click()
  await expect(page.getByTestId('devices.screen')).toBeVisible()
  // The address follows the screen: whoever reloads at once would begin at the old one.
  await expect(page).not.toHaveURL(/relay-join/)
  return request?.deviceId as string
}
