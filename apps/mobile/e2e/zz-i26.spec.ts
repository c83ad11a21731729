/*
 * Walks through the remote desktop of a computer and the live screen of a task, and saves a
 * picture of each state under `/tmp/i26`. Nothing is compared: a scenario fails only when a step
 * cannot be done or something awaited does not appear. Each picture shows what the clicks before
 * it left behind, so the steps cannot be reordered freely. Page errors go to the console.
 */
import { signInByEmail } from './sign-in'
import { test } from './world'

const COMPUTER = "Ada's Workstation"
test('look', async ({ page, world }) => {
  test.setTimeout(240_000)
  page.on('console', (m) => m.type() === 'error' && console.log('console', m.text().slice(0, 300)))
  page.on('pageerror', (e) => console.log('pageerror', e.message))
  // The pause of 900 ms lets movements on the page settle before the picture is taken.
  const shot = async (name: string) => {
    await page.waitForTimeout(900)
    await page.screenshot({ path: `/tmp/i26/${name}.png` })
  }
  await signInByEmail(page, world)
  await page.getByTestId('home.remoteDesktopButton').click()
  const choice = page.getByText(COMPUTER, { exact: true })
  await choice.last().click()
  await page.getByTestId('remoteDesktop.toolbar').waitFor()
  await page.waitForTimeout(2500)
  await shot('upright')
  await page.getByTestId('remoteDesktop.operations').click()
  await shot('operations')
  await page.getByTestId('remoteDesktop.mouseButtonsSwitch').click()
  await page.getByTestId('remoteDesktop.security').click()
  await shot('security')
  await page.getByTestId('remoteDesktop.closePanel').click()
  await shot('mouse')
  // The viewer is a document of its own inside an iframe, so its elements are reached through the
  // frame and not through `page`.
  const frame = page.getByTestId('remoteDesktop.viewer').locator('iframe').contentFrame()
  console.log('sound', await frame.locator('#sound').evaluate((el: HTMLAudioElement) => [el.paused, !!el.srcObject]))
  console.log('pip', await frame.locator('body').evaluate(() => document.pictureInPictureEnabled))
  await page.setViewportSize({ width: 915, height: 412 })
  await shot('turned')
  await page.setViewportSize({ width: 412, height: 915 })
  const client = await page.context().newCDPSession(page)
  // Playwright's viewport has no fold, so the browser is told over its own protocol. The fold
  // covers 447 to 467 of the 915 pixels in height, which leaves 447 above and 448 below.
  await client.send('Emulation.setDeviceMetricsOverride', {
    ...{ width: 412, height: 915, deviceScaleFactor: 2, mobile: true },
    displayFeature: { orientation: 'horizontal', offset: 447, maskLength: 20 },
  } as never)
  await shot('fold-keyboard')
  // The switch is clicked before each picture and is not told which skin to show. The names only
  // label the files, so their order has to match the order in which the switch goes round.
  for (const skin of ['classic', 'compact', 'edge', 'macii', 'powerbook', 'thinkpad', 'macbook', 'modern']) {
    await page.getByTestId('remoteDesktop.skinSwitch').click()
    await shot(`fold-${skin}`)
  }
})
test('device', async ({ page, world }) => {
  test.setTimeout(240_000)
  page.on('pageerror', (e) => console.log('pageerror', e.message))
  const shot = async (name: string) => {
    await page.waitForTimeout(900)
    await page.screenshot({ path: `/tmp/i26/${name}.png` })
  }
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Add a reminder for the basil/ }).click()
  await page.getByTestId('session.liveScreenButton').waitFor()
  await shot('task')
  await page.getByTestId('session.liveScreenButton').click()
  await page.getByTestId('liveScreen.menu').waitFor()
  await page.waitForTimeout(2000)
  await shot('device')
  // `force` skips Playwright's checks that the button is stable and not covered by something else.
  await page.getByTestId('liveScreen.menu').click({ force: true })
  await shot('device-panel')
  await page.emulateMedia({ colorScheme: 'dark' })
  await shot('device-panel-dark')
  await page.getByTestId('liveScreen.settings').click()
  await shot('device-settings-dark')
})
