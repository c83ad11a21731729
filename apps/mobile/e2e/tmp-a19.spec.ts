/*
 * Restarts the running computers at different moments after a message was sent, then sends another
 * at once. The second message must arrive and nothing may stay pending. Times since the latest
 * restart go to the console.
 */
import { send, shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

for (const round of [0, 1])
  test(`restart ${round}`, async ({ page, world }) => {
    test.setTimeout(400_000)
    const { control } = world
    let t0 = Date.now()
    const say = (x: string) => console.log(round, ((Date.now() - t0) / 1000).toFixed(1), x)
    await signInByEmail(page, world)
    await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
    await expect(shownMessages(page).getByText('Plants it does not know get three days.')).toBeVisible()
    // Computers that aren't running are left out, so the restart doesn't start them.
    const ada = (await control.computers()).filter((c) => c.running)
    await page.waitForTimeout(3000)
    // Round 0 takes the second list and round 1 the first, so together they cover eight delays
    // from 0 to 1,500 ms.
    for (const wait of round ? [0, 100, 400, 900] : [50, 200, 600, 1500]) {
      await send(page, `Fail first ${wait}`)
      await page.waitForTimeout(wait)
      t0 = Date.now()
      await Promise.all(ada.map((c) => control.restartComputer(c.deviceId, 0)))
      say(`restarted after ${wait}`)
      await send(page, `Fail next ${wait}`)
      await expect(page.getByTestId('message.pendingSend')).toHaveCount(0, { timeout: 90_000 })
      await expect(shownMessages(page).getByTestId('message.userBubble').getByText(`Fail next ${wait}`)).toBeVisible()
      say('arrived')
      await page.waitForTimeout(2000)
    }
  })
