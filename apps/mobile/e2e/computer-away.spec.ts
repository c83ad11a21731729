import { send } from './conversation'
import { untilKept } from './kept-on-device'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

test('a task opens at its text and pictures while its computer is away', async ({ page, world }) => {
  const answer = page.getByTestId('message.agentBubble').getByText('Plants it does not know get three days.')
  const picture = page.getByTestId('message.markdownPicture').locator('img')
  const isDrawn = () => picture.evaluate((image: HTMLImageElement) => image.complete && image.naturalWidth > 0)
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await expect(answer).toBeVisible()
  await send(page, 'Draw me a chart')
  await expect.poll(isDrawn).toBe(true)
  for (const { deviceId } of await world.control.computers()) await world.control.stopComputer(deviceId)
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
  await expect(page.getByText('Notes which plants were watered')).toBeVisible()
  await expect(page.getByTestId('connection.banner')).toHaveCount(0)
})
