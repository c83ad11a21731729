/*
 * Opens a conversation, hangs every computer the control lists and sends a message. It has to stay
 * pending for as long as they are silent, and to arrive once they answer again, without a tap or a
 * reload.
 */
import { send, shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

test('a computer that answers nothing for half a minute gets the message by itself, with the app in front', async ({
  page,
  world,
}) => {
  test.setTimeout(180_000)
  const { control } = world
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await expect(shownMessages(page).getByText('Plants it does not know get three days.')).toBeVisible()

  // The relay and its word about who is online stay: only the computer is silent.
  const computers = await control.computers()
  // Ten minutes far outlast the 35 s wait below, so the silence ends when the second loop sets it
  // to 0.
  for (const { deviceId } of computers) await control.hangComputer(deviceId, 600_000)
  await send(page, 'Fail first')
  await page.waitForTimeout(35_000)
  await expect(page.getByTestId('message.pendingSend')).toBeVisible()

  for (const { deviceId } of computers) await control.hangComputer(deviceId, 0)
  await expect(page.getByTestId('message.pendingSend')).toHaveCount(0, { timeout: 60_000 })
  await expect(shownMessages(page).getByTestId('message.userBubble').getByText('Fail first')).toBeVisible()
})
