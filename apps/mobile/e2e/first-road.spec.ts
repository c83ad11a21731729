import { send, shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

test('signs in, opens a task, writes, allows a command and finds everything again', async ({ page, world }) => {
  const conversation = shownMessages(page)
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await expect(conversation.getByText('Plants it does not know get three days.')).toBeVisible()

  await send(page, 'Please run the tests')
  await expect(conversation.getByText('Please run the tests')).toBeVisible()
  await expect(conversation.getByRole('button', { name: /^Working/ })).toBeVisible()
  // The connection breaks while the agent writes: what comes meanwhile must not be missing afterwards.
  await world.control.closeConnections({})
  // A tap before the link is back is refused with "Try again once it is connected.", so the user does.
  const allow = page.getByRole('button', { name: 'Allow once' })
  await expect(async () => {
    if (await allow.isVisible()) await allow.click({ timeout: 1_000 })
    await expect(allow).toBeHidden({ timeout: 2_000 })
  }).toPass({ timeout: 30_000 })
  await expect(conversation.getByText('All tests pass.')).toBeVisible()
  await expect(allow).toBeHidden()

  await page.reload()
  await expect(conversation.getByText('Please run the tests')).toHaveCount(1)
  await expect(conversation.getByText('All tests pass.')).toBeVisible()
  await page.getByRole('button', { name: 'Back', exact: true }).click()
  await expect(page.getByRole('button', { name: /^Explain the watering rules/ })).toBeVisible()
})
