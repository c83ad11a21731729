/*
 * Checks two ways in which the work of bots in a group goes on after an interruption: a computer
 * that was stopped and comes back, and a plan step that failed. Both sign in through the page,
 * while the first also builds its group and stops the computer through the world's control.
 */
import { send } from './conversation'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

test('a bot answers when its computer is there again', async ({ page, world }) => {
  const { control } = world
  const laptop = (await control.computers()).find(({ accountId }) => accountId === 'ada')
  const deviceId = laptop?.deviceId ?? ''
  const bots = [{ name: 'Fern', owner: 'ada', deviceId }]
  const { groupId } = await control.addGroup({ name: 'Balcony', people: ['ada', 'grace'], bots })
  await signInByEmail(page, world)
  await page.goto(`/companions/groups/${groupId}`)
  await control.stopComputer(deviceId)
  await send(page, '@Fern Which of them need water?')
  // A count of one would hold right after sending, so the pause gives an answer that should not
  // come the time to show up.
  await page.waitForTimeout(2_000)
  const messages = page.getByTestId(/^botGroup\.message\./)
  await expect(messages).toHaveCount(1)
  await control.startComputer(deviceId)
  await expect(messages).toHaveCount(2)
})

test('bots of one computer carry out a plan step by step, and a failed step again', async ({ page, world }) => {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Potting Shed/ }).click()
  await send(page, '@Fern Make a risky plan')
  await page.getByTestId('botGroup.plan.start').click()
  // The order matters: the first continue leads to the step that fails, retry runs it again, and
  // the last continue finishes the plan. Each click waits for its button to appear.
  for (const next of ['continue', 'retry', 'continue']) await page.getByTestId(`botGroup.followUp.${next}`).click()
  await expect(page.getByTestId('botGroup.plan').getByText('All done')).toBeVisible()
})
