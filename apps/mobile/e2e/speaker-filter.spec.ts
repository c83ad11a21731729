import { markSpeech } from 'sandbox/recordings'
import { composerInput } from './composer-input'
import { microphoneHears, voiceOf } from './recordings'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

const pause = new Int16Array(16_000)
const OWNER_SPEAKS_MS = 6_500
const conversation = [
  pause,
  markSpeech(voiceOf('ada').slice(0, 88_000), 'please water the tomatoes'),
  pause,
  markSpeech(voiceOf('ben').slice(0, 45_000), 'one two three'),
  pause,
  markSpeech(voiceOf('ada').slice(88_000, 140_000), 'my first garden'),
  pause,
]
test.use(microphoneHears(Int16Array.from(conversation.flatMap((part) => [...part]))))

test('once the phone knows a voice, it writes down nobody else', async ({ page, world }) => {
  await signInByEmail(page, world)
  await page.goto('/settings/voice-speaker-filter')
  await page.getByTestId('settings.voiceSpeakerFilter.switch').click()
  for (const clip of [1, 2, 3]) {
    const row = page.getByTestId(`settings.voiceSpeakerFilter.clip.${clip}`)
    await row.click()
    await expect(row).toContainText(`${Math.floor(OWNER_SPEAKS_MS / 1_000) - 1} s`)
    await row.click()
    await expect(row).toContainText('Recorded')
  }
  await page.getByTestId('settings.voiceSpeakerFilter.learn').click()
  await expect(page.getByText('This device knows your voice.')).toBeVisible()

  await page.goto('/')
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await page.getByTestId('session.voiceButton').click()
  await expect(page.getByTestId('composer.speakerFiltered')).toBeVisible()
  await expect(composerInput(page)).toHaveText('please water the tomatoes my first garden')
  await page.getByTestId('session.voiceButton').click()
  await expect(composerInput(page)).toHaveText('please water the tomatoes my first garden')
})
