import { composerInput } from './composer-input'
import { microphoneHears } from './recordings'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

const SAID = 'please water the tomatoes and then check whether seedlings need more light'

test.use({
  permissions: ['microphone'],
  launchOptions: {
    executablePath: process.env.CHROMIUM_PATH ?? '/usr/bin/chromium',
    args: microphoneHears(SAID, { leadMs: 1_000 }),
  },
})

test('what is said before the service listens stands in the composer, and is sent with the rest', async ({
  page,
  world,
}) => {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await world.control.troubleVoice({ readyAfterMs: 3_000 })
  await page.getByTestId('session.voiceButton').click()
  await expect(page.getByTestId('session.voiceRecordingPill')).toBeVisible()
  await expect(composerInput(page)).toHaveText(/^please water the tomatoes/)
  // The last word has been said, and is not written down yet.
  await expect.poll(async () => (await world.control.voiceReport()).heardMs, { intervals: [50] }).toBeGreaterThan(5_400)
  await page.getByRole('button', { name: 'Send', exact: true }).click()
  await expect(page.getByTestId('message.userBubble').filter({ hasText: SAID })).toBeVisible()
})
