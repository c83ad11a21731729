import { composerInput } from './composer-input'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

test.use({ agentPace: '1' })

test('a message that waits is changed before the agent takes it, and the draft stays', async ({ page, world }) => {
  const input = composerInput(page)
  const list = page.getByTestId('session.messages').filter({ visible: true })
  const send = page.getByRole('button', { name: 'Send', exact: true })
  const waiting = list.getByTestId('message.pendingSend')
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await input.fill('Tell me slowly what is in here')
  await send.click()
  await expect(page.getByTestId('session.composerActivityStatus')).toBeVisible()
  await input.fill('Say hello')
  await send.click()
  await expect(waiting).toHaveCount(1)

  await input.fill('kept for later')
  await waiting.getByTestId(/^pendingSend.queueStatus/).click()
  await page.getByText('Edit', { exact: true }).click()
  await expect(input).toHaveText('Say hello')
  await input.fill('Say good morning')
  // What the computer held back for the phone is free again with the connection, until the phone asks anew.
  await world.control.closeConnections({})
  await send.click()
  await expect(input).toHaveText('kept for later')
  await expect(waiting).toHaveText(/Say good morning/)
  await expect(waiting).toHaveCount(0, { timeout: 60_000 })
  await expect(list.getByTestId('message.userBubble').filter({ hasText: /^Say/ })).toHaveText(['Say good morning'])
})
