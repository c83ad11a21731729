/*
 * Drives the plugin list through an install whose answer gets lost and an update that is turned
 * down. Both tests start with a single running computer. The first also delays the computer's
 * answer and takes the relay away, so that the app must ask afterwards how the install ended.
 */
import { goBack, openPlugins, pluginFrame, signInWithOneComputer } from './plugins-screen'
import { expect, test } from './world'

const CHANNEL = 'tamber:remote-resources:invoke'

test('a plugin is installed once, though its question waited and the connection went with the answer', async ({
  page,
  world,
}) => {
  const { deviceId } = await signInWithOneComputer(page, world)
  await openPlugins(page)
  await page.getByTestId('plugins.offer.notes.install').click()
  await expect(page.getByTestId('plugins.management.running')).toBeVisible()
  // Leaving and coming back while the install waits shows that its question outlives the screen it
  // was asked on.
  await goBack(page)
  await openPlugins(page)
  await expect(page.getByTestId('plugins.managementConfirmation')).toContainText('Garden notes')
  // The computer does it, and its word gets lost with the connection.
  await world.control.delayNextAnswer(deviceId, CHANNEL, 86_400_000)
  // The delay set above is a whole day, far longer than a test may last, so the answer to this tap
  // cannot arrive in time.
  await page.getByTestId('plugins.management.allow').click()
  await world.control.takeRelayAway(2_000)
  await expect(page.getByTestId('plugins.management.unknown')).toBeVisible()
  await expect(page.getByTestId('plugins.management.checkResult')).toBeEnabled()
  await page.getByTestId('plugins.management.checkResult').click()
  // Exactly one row rules out both a lost install and a second one caused by asking again.
  await expect(page.getByTestId('plugins.row.notes')).toHaveCount(1)
  await expect(page.getByTestId('plugins.management.unknown')).toBeHidden()

  // What the shop has taken back meanwhile is not installed.
  await page.getByTestId('plugins.offer.soil.install').click()
  await expect(page.getByTestId('plugins.management.failed')).toContainText('no longer offered')
})

test('an update that wants the microphone is refused, and the old version goes on working', async ({ page, world }) => {
  await signInWithOneComputer(page, world)
  await openPlugins(page)
  await page.getByTestId('plugins.details.meter').click()
  await page.getByTestId('plugins.update.start').click()
  const question = page.getByTestId('plugins.managementConfirmation')
  await expect(question).toContainText('1.2.0 → 2.0.0')
  await expect(question).toContainText('New · Uses the microphone')
  await page.getByTestId('plugins.management.reject').click()
  await expect(question).toBeHidden()
  // Refusing drops the question but not the offer, so the update can still be started later.
  await expect(page.getByTestId('plugins.update')).toBeVisible()
  await page.getByTestId('plugins.detail.open').click()
  await expect(pluginFrame(page).getByText('40 litres an hour')).toBeVisible()
})
