import { signInByEmail } from './sign-in'
import { expect, test } from './world'

test('a task opens at its text while its computer is away', async ({ page, world }) => {
  const answer = page.getByTestId('message.agentBubble').getByText('Plants it does not know get three days.')
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await expect(answer).toBeVisible()
  for (const { deviceId } of await world.control.computers()) await world.control.stopComputer(deviceId)
  // The copy on disk is written once the conversation rests.
  await page.waitForTimeout(1_500)
  await page.reload()
  await expect(answer).toBeVisible()
})
