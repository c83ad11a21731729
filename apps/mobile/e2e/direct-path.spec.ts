/*
 * Sends messages while frames are dropped and then while direct paths are made to fail, and checks
 * that answers and messages still show up. The direct path must be counted before frames are
 * dropped, because it is the way the first message then has to take.
 */
import { send, shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

test('works past the relay, and loses nothing when that way ends', async ({ page, world: { control }, world }) => {
  const conversation = shownMessages(page)
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await expect(conversation.getByText('Plants it does not know get three days.')).toBeVisible()
  const computer = (await control.computers()).find(({ running }) => running)?.deviceId as string
  await expect.poll(() => control.directPaths(computer)).toBe(1)

  await control.faultFrames({ do: 'drop' })
  await send(page, 'Please run the tests')
  await page.getByRole('button', { name: 'Allow once' }).click()
  await control.clearFaults()
  await expect(conversation.getByText('All tests pass.')).toBeVisible()

  // The computer gets the message, but its answer is lost with the path.
  await control.failDirectPaths(computer)
  await send(page, 'And once more')
  await expect.poll(() => control.directPaths(computer)).toBe(0)
  await expect(conversation.getByText('And once more')).toBeVisible()
  // The reload draws the conversation anew, so a count of 1 shows that the message was kept and
  // also not doubled.
  await page.reload()
  await expect(conversation.getByText('And once more')).toHaveCount(1)
})
