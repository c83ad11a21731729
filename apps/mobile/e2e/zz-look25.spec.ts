/*
 * Takes pictures of voice input and of the settings for filtering speakers, once in light and once
 * in dark. A recording made from known words stands in for the microphone. Dictation comes first
 * and is stopped before the settings open; there the filter is switched on, three clips are
 * recorded and learning is started.
 */
import { recordWords } from 'sandbox/recordings'
import { microphoneHears } from './recordings'
import { signInByEmail } from './sign-in'
import { test } from './world'

test.use(microphoneHears(recordWords('please water the tomatoes', { leadMs: 6_000 })))
for (const colorScheme of ['light', 'dark'] as const) {
  test(`look ${colorScheme}`, async ({ page, world }) => {
    await page.emulateMedia({ colorScheme })
    await signInByEmail(page, world)
    await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
    await page.getByTestId('session.voiceButton').click()
    await page.getByTestId('session.voiceRecordingPill').waitFor()
    // Counted from the pill, this picture falls at about 0.6 seconds, within the lead of 6
    // seconds. The next one falls after more than 7.6 seconds, when the words have had time to
    // arrive.
    await page.waitForTimeout(600)
    await page.screenshot({ path: `/tmp/look25-listen-${colorScheme}.png` })
    await page.waitForTimeout(7000)
    await page.screenshot({ path: `/tmp/look25-words-${colorScheme}.png` })
    await page.getByTestId('session.voiceButton').click()
    await page.goto('/settings')
    await page.getByTestId('settings.voiceSpeakerFilter').scrollIntoViewIfNeeded()
    await page.screenshot({ path: `/tmp/look25-settings-${colorScheme}.png` })
    await page.goto('/settings/voice-speaker-filter')
    await page.getByTestId('settings.voiceSpeakerFilter.model.download').waitFor()
    await page.waitForTimeout(500)
    await page.screenshot({ path: `/tmp/look25-filter1-${colorScheme}.png` })
    await page.getByTestId('settings.voiceSpeakerFilter.switch').click()
    await page.getByTestId('settings.voiceSpeakerFilter.clip.1').click()
    await page.waitForTimeout(2500)
    await page.screenshot({ path: `/tmp/look25-filter2-${colorScheme}.png` })
    // The same button starts and ends a clip: the first click came before the picture, this one
    // closes the clip before the next begins.
    await page.getByTestId('settings.voiceSpeakerFilter.clip.1').click()
    for (const clip of [2, 3]) {
      await page.getByTestId(`settings.voiceSpeakerFilter.clip.${clip}`).click()
      await page.waitForTimeout(1500)
      await page.getByTestId(`settings.voiceSpeakerFilter.clip.${clip}`).click()
    }
    await page.getByTestId('settings.voiceSpeakerFilter.learn').click()
    // The run is expected to end in an error here. Without one, this wait fails the scenario.
    await page.getByTestId('settings.voiceSpeakerFilter.error').waitFor()
    await page.screenshot({ path: `/tmp/look25-filter3-${colorScheme}.png` })
  })
}
