/*
 * Checks that messages sent during a storage failure recover without the user doing anything, and
 * that the retries leave a single stored photo.
 */
import { composerInput } from './composer-input'
import { pickPhotos } from './photos'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

test('a photo and what was sent behind it arrive by themselves after the storage failed for a moment', async ({
  page,
  world,
}) => {
  // Files go through the object storage.
  await page.addInitScript(() => Reflect.deleteProperty(window, 'RTCPeerConnection'))
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  // Set before the photo is picked, so that its first upload already meets the failure.
  await world.control.faultHttp({ path: '/objects/*', method: 'PUT', status: 503, times: 5 })
  await pickPhotos(page, 1)
  for (const text of ['Fail with a photo', 'Fail behind it']) {
    await composerInput(page).fill(text)
    await page.getByTestId('composer.send').click()
  }
  await expect(page.getByTestId('message.userBubble').filter({ hasText: /^Fail behind it/ })).toBeVisible()
  // With nothing pending, both messages have gone out, and only then is the storage counted.
  await expect(page.getByTestId('message.pendingSend')).toHaveCount(0)
  expect(await world.control.storedObjects()).toHaveLength(1)
})
