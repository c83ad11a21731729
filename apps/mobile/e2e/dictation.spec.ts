/*
 * Feeds a recorded sentence to the browser's microphone and follows the words into the composer, a
 * sent message and an answer to an agent. The voice service of the sandbox can be made slow to get
 * ready, and it reports what it has heard and written, which the first test compares with the
 * bubble on screen. Sending is pressed while the recording still runs, so the last words have to
 * be waited for by the app.
 */
import { recordWords } from 'sandbox/recordings'
import { composerInput } from './composer-input'
import { microphoneHears } from './recordings'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

const SAID = 'please water the tomatoes and then check whether seedlings need more light'

// Speech sets in after a lead of 2,500 ms, while the first test has the service ready only after
// 3,000 ms, so the first words fall into the gap.
test.use(microphoneHears(recordWords(SAID, { leadMs: 2_500 })))

test('what is said before the service listens stands in the composer, and is sent with the rest', async ({
  page,
  world,
}) => {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  // Set before the button is pressed, so that the delay applies to the connection this press
  // needs.
  await world.control.troubleVoice({ readyAfterMs: 3_000 })
  await page.getByTestId('session.voiceButton').click()
  await expect(page.getByTestId('session.voiceRecordingPill')).toBeVisible()
  await expect(composerInput(page)).toHaveText(/^please/)
  // The last word has been said, and is not written down yet.
  await expect.poll(async () => (await world.control.voiceReport()).heardMs, { intervals: [50] }).toBeGreaterThan(7_000)
  await page.getByRole('button', { name: 'Send', exact: true }).click()
  await expect(page.getByTestId('message.userBubble').filter({ hasText: /^please.* light/ })).toBeVisible()
  // Asked for after the message has appeared, so the bubble is compared with the finished
  // transcript.
  const { written } = await world.control.voiceReport()
  await expect(page.getByTestId('message.userBubble').filter({ hasText: written })).toBeVisible()

  // The task lives on under another screen, but nobody is listened to there.
  await page.getByTestId('session.voiceButton').click()
  await expect(page.getByTestId('session.voiceRecordingPill')).toBeVisible()
  await page.getByTestId('session.controlsToggle').click()
  await page.getByTestId('session.menu.files').click()
  await expect(page.getByTestId('files.screen')).toBeVisible()
  await page.goBack()
  await expect(page.getByTestId('session.voiceButton')).toBeVisible()
  // Coming back must not resume the recording that ran when the files were opened.
  await expect(page.getByTestId('session.voiceRecordingPill')).toBeHidden()
})

test('a new task and the answer to an agent can be spoken, too', async ({ page, world }) => {
  await signInByEmail(page, world)
  await page.getByTestId('home.newChatButton').click()
  // Held while somebody speaks, and let go.
  await page.getByTestId('session.voiceButton').filter({ visible: true }).hover()
  // Pressed without release, which makes it a hold. The pill's clock then decides when to let go,
  // after four seconds.
  await page.mouse.down()
  await expect(page.getByTestId('session.voiceRecordingPill')).toHaveText('0:04', { timeout: 20_000 })
  await page.mouse.up()
  await expect(composerInput(page)).toHaveText(/^please/, { timeout: 15_000 })
  await expect(page.getByTestId('session.voiceRecordingPill')).toBeHidden()
  // Whoever writes on does so behind the words.
  await composerInput(page).focus()
  await page.keyboard.type('!')
  await expect(composerInput(page)).toHaveText(/^please.*!$/)
  await page.getByTestId('newSession.back').click()

  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await composerInput(page).fill('Ask me something')
  await page.getByTestId('composer.send').filter({ visible: true }).click()
  await page.getByRole('button', { name: 'Answer: Write your own answer' }).click()
  await page.getByTestId('interaction.ask.voice').click()
  await expect(page.getByTestId('interaction.ask.input')).toHaveValue(/^please/)
  // The answer takes the last words along.
  await page.getByRole('button', { name: 'Send answer' }).click()
  // The agent repeats the answer it was given, so this shows that the spoken words reached it.
  await expect(page.getByText(/^You said: please/)).toBeVisible()
})
