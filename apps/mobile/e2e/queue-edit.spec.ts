/*
 * Edits a message that is still queued while another draft sits in the input, and checks that the
 * agent gets the new wording alone. A permission question holds the agent up meanwhile, so the
 * message stays queued until the test answers.
 */
import { composerInput } from './composer-input'
import { shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

test('a message that waits is changed before the agent takes it, and the draft stays', async ({ page, world }) => {
  const input = composerInput(page)
  const list = shownMessages(page)
  const send = page.getByRole('button', { name: 'Send', exact: true })
  const waiting = list.getByTestId('message.pendingSend')
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await input.fill('Please run the tests')
  await send.click()
  // The agent is busy until somebody answers it.
  const allow = page.getByRole('button', { name: 'Allow once' })
  await expect(allow).toBeVisible()
  await input.fill('Say hello')
  await send.click()
  await expect(waiting).toHaveText(/Say hello/)

  // This draft must be there before Edit is tapped, because editing borrows the same input.
  await input.fill('kept for later')
  await waiting.getByTestId(/^pendingSend.queueStatus/).click()
  await page.getByText('Edit', { exact: true }).click()
  await expect(input).toHaveText('Say hello')
  await input.fill('Say good morning')
  // With the connection ends the computer's promise to leave the message alone.
  await world.control.closeConnections({})
  await send.click()
  // Sending the edit gives the input back to the draft.
  await expect(input).toHaveText('kept for later')
  await expect(waiting).toHaveText(/Say good morning/)

  await allow.click()
  await expect(waiting).toHaveCount(0)
  // The one-item list demands a single matching bubble, so "Say hello" must not show up beside it.
  await expect(list.getByTestId('message.userBubble').filter({ hasText: /^Say/ })).toHaveText(['Say good morning'])
})
