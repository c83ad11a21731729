/*
 * Plays one fixed recording of two voices to the page's microphone. Three clips teach the app the
 * first voice in the settings, then the same recording is dictated into a conversation. The
 * composer must end up with both phrases of the first voice and nothing of the second, which
 * speaks between them.
 */
import { markSpeech } from 'sandbox/recordings'
import { composerInput } from './composer-input'
import { microphoneHears, voiceOf } from './recordings'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

const ada = voiceOf('ada')
/**
 * Zeros at 16,000 samples a second: pause(1.5) is 24,000 samples.
 */
const pause = (seconds: number) => new Int16Array(seconds * 16_000)
/**
 * At that rate the first voice speaks for 5 s (80,000 samples), the second for 3 s, and the first
 * again for 3 s.
 */
const SAID = [
  pause(2),
  markSpeech(ada.slice(0, 80_000), 'please water the tomatoes'),
  pause(1.5),
  markSpeech(voiceOf('ben').slice(0, 48_000), 'one two three'),
  pause(1),
  markSpeech(ada.slice(80_000, 128_000), 'my first garden'),
  pause(1),
]

test.use(microphoneHears(Int16Array.from(SAID.flatMap((part) => [...part]))))

test('the phone learns a voice from three clips, and then writes down nobody else', async ({ page, world }) => {
  // Somebody has to speak for so long, and models listen meanwhile.
  test.slow()
  await signInByEmail(page, world)
  await page.getByTestId('home.chromeMenu').click()
  await page.getByTestId('menu.settings').click()
  await page.getByTestId('settings.voiceSpeakerFilter').click()
  await page.getByTestId('settings.voiceSpeakerFilter.switch').click()
  for (const clip of [1, 2, 3]) {
    const row = page.getByTestId(`settings.voiceSpeakerFilter.clip.${clip}`)
    // One tap starts the clip and the next one ends it, so the row must show its 5 s before the
    // second tap.
    await row.click()
    // So long does the owner speak alone.
    await expect(row).toContainText('5 s', { timeout: 20_000 })
    await row.click()
    await expect(row).toContainText('Recorded')
  }
  await page.getByTestId('settings.voiceSpeakerFilter.learn').click()
  await expect(page.getByTestId('settings.voiceSpeakerFilter.forget')).toBeVisible({ timeout: 60_000 })

  await page.getByTestId('settings.voiceSpeakerFilter.backButton').click()
  await page.getByTestId('settings.backButton').click()
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await page.getByTestId('session.voiceButton').click()
  await expect(page.getByTestId('composer.speakerFiltered')).toBeVisible({ timeout: 60_000 })
  // The two phrases must follow each other directly: a written "one two three" would stand between
  // them and break the match.
  await expect(composerInput(page)).toHaveText(/tomatoes my first garden$/, { timeout: 60_000 })
  await page.getByTestId('session.voiceButton').click()
  await expect(page.getByTestId('session.voiceRecordingPill')).toBeHidden()
  await expect(composerInput(page)).toHaveText(/tomatoes my first garden$/)
  // The service has heard all of it, the other voice as silence.
  expect((await world.control.voiceReport()).heardMs).toBeGreaterThan(13_000)
})
