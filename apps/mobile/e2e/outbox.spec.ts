import { signInByEmail } from './sign-in'
import { expect, test } from './world'

test('what is sent while the computer is away arrives in order, also after the app was closed', async ({
  page,
  world,
}) => {
  const { control } = world
  const conversation = page.getByTestId('session.messages').filter({ visible: true })
  const sent = ['Fail first', 'Fail second', 'Fail third']
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await expect(conversation.getByText('Plants it does not know get three days.')).toBeVisible()

  const computers = await control.computers()
  for (const { deviceId } of computers) await control.stopComputer(deviceId)
  for (const text of sent) {
    await page.getByTestId('composer.input').fill(text)
    await page.getByRole('button', { name: 'Send' }).click()
    await expect(conversation.getByText(text)).toBeVisible()
  }
  await expect(page.getByTestId('pendingSend.status.waiting')).toHaveCount(sent.length)

  await page.reload()
  await expect(page.getByTestId('message.pendingSend')).toHaveCount(sent.length)
  for (const { deviceId } of computers) await control.startComputer(deviceId)
  await expect(page.getByTestId('message.pendingSend')).toHaveCount(0)
  await expect(conversation.getByTestId('message.userBubble').filter({ hasText: /^Fail/ })).toHaveText(sent)
})
