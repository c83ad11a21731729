/*
 * Plays through computers that are stopped, lack a channel or wake up late, and a phone without a
 * network. `world.control` changes the computers from outside while the page is watched for what
 * it still shows. The order matters: what should be remembered must be seen or stored before the
 * connection goes, and what should be missing must be gone before the app opens.
 */
import { send } from './conversation'
import { untilKept } from './kept-on-device'
import { openPlugins } from './plugins-screen'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

test('a task opens at its text and pictures while its computer is away', async ({ page, world }) => {
  const answer = page.getByTestId('message.agentBubble').getByText('Plants it does not know get three days.')
  const picture = page.getByTestId('message.markdownPicture').locator('img')
  // A picture that failed to load is `complete` too. Only a width above zero proves that there is
  // something to see.
  const isDrawn = () => picture.evaluate((image: HTMLImageElement) => image.complete && image.naturalWidth > 0)
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await expect(answer).toBeVisible()
  await send(page, 'Draw me a chart')
  await expect.poll(isDrawn).toBe(true)
  for (const { deviceId } of await world.control.computers()) await world.control.stopComputer(deviceId)
  // The reload drops what the page holds in memory, so the end of the answer has to be on the
  // device first.
  await untilKept(page, 'files', 'The drawing lies in')
  await page.reload()
  await expect(answer).toBeVisible()
  await expect.poll(isDrawn).toBe(true)
})

test('a computer that is too old for goals is used without a complaint', async ({ page, world }) => {
  for (const { deviceId } of await world.control.computers())
    await world.control.closeChannels(deviceId, ['tamber:goal:get-status'])
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await send(page, 'Say hello')
  // Waits for the answer before looking for the banner. A count of zero would also hold on a page
  // that has not connected yet.
  await expect(page.getByText('Notes which plants were watered')).toBeVisible()
  await expect(page.getByTestId('connection.banner')).toHaveCount(0)
})

test('a computer that wakes up shows its plugins without being asked', async ({ page, world }) => {
  // Kept from before the stop, so that the same computers can be started again below.
  const computers = await world.control.computers()
  for (const { deviceId } of computers) await world.control.stopComputer(deviceId)
  await signInByEmail(page, world)
  await openPlugins(page)
  await expect(page.getByTestId('plugins.empty')).toBeVisible()
  for (const { deviceId } of computers) await world.control.startComputer(deviceId)
  await expect(page.getByTestId('plugins.row').first()).toBeVisible()
})

test('in a tunnel the phone finds at once what it remembers, and outside it all the rest', async ({
  page,
  context,
  world,
}) => {
  // Past the relay this browser would still reach the computer.
  await page.addInitScript(() => Reflect.deleteProperty(window, 'RTCPeerConnection'))
  const found = page.getByTestId('home.searchSessionRow')
  await signInByEmail(page, world)
  await expect(page.getByRole('button', { name: /^Explain the watering rules/ })).toBeVisible()
  await context.setOffline(true)
  await page.getByTestId('home.searchButton').click()
  await page.getByTestId('home.searchInput').fill('watering rules')
  // Far less than requests take that nobody answers.
  await expect(found).toBeVisible({ timeout: 10_000 })
  await page.getByTestId('home.searchInput').fill('decide that a plant')
  // The phone does not remember this passage, so offline there is no result. The row that appears
  // later must come from the computer.
  await expect(found).toHaveCount(0)
  // Nothing is typed again after this: the open search has to complete itself once the network is
  // back.
  await context.setOffline(false)
  await expect(found).toBeVisible()
})
