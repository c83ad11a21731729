/*
 * Follows attachments from the picker through the upload to the sent message and to a second
 * device. What the page shows is compared with the number of objects that the world's storage
 * holds, so leftovers and missing uploads both come to light. Held or failing requests for an
 * upload address create the moments in between, and they must be set up before the photos are
 * picked.
 */
import type { Locator, Page } from '@playwright/test'
import { composerInput } from './composer-input'
import { shownMessages } from './conversation'
import { holdRequests } from './held-requests'
import { pickPhotos } from './photos'
import { signInByEmail } from './sign-in'
import { expect, test, type World } from './world'

const photosIn = (page: Page) => page.getByTestId('session.attachmentThumb')

/** In a network that lets nothing past the relay: files go through the object storage. */
async function openTask(page: Page, world: World): Promise<void> {
  // An init script runs before the scripts of each page that is loaded, so it must be added before
  // the sign-in. Added later, the app could already have found the direct connection.
  await page.addInitScript(() => Reflect.deleteProperty(window, 'RTCPeerConnection'))
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
}

/** How much of a shown picture has the colour of the marks. */
const markedPixels = (picture: Locator) =>
  picture.evaluate(async (image: HTMLImageElement) => {
    // Drawing a picture that is not decoded yet could leave the canvas empty, and the count would
    // be 0 for the wrong reason.
    await image.decode()
    // The canvas takes the picture's own size, so the count does not depend on how large it is
    // shown.
    const canvas = Object.assign(document.createElement('canvas'), {
      width: image.naturalWidth,
      height: image.naturalHeight,
    })
    const context = canvas.getContext('2d') as CanvasRenderingContext2D
    context.drawImage(image, 0, 0)
    const { data } = context.getImageData(0, 0, canvas.width, canvas.height)
    let count = 0
    // Each pixel takes four bytes: red, green, blue and opacity. One with 230, 60, 50 counts;
    // white with 255, 255, 255 does not, since its green and blue are too high. Values that are
    // missing fall back to numbers that do not count.
    for (let at = 0; at < data.length; at += 4)
      if ((data[at] ?? 0) > 220 && (data[at + 1] ?? 255) < 110 && (data[at + 2] ?? 255) < 110) count += 1
    return count
  })

test('ten photos go up at once, and one that is taken out leaves nothing in the storage', async ({
  page,
  context,
  world,
}) => {
  await openTask(page, world)
  // Held before the photos are picked, so that all ten are still pending when one is cancelled.
  // The function that comes back lets the requests go.
  const letUploadsGo = await holdRequests(context, '**/media/presign-put')
  await pickPhotos(page, 10)
  const pending = page.getByTestId('session.attachmentPendingThumb')
  await expect(pending).toHaveCount(10)
  await page.getByRole('button', { name: 'Cancel the upload of photo-2.jpg' }).click()
  // The others go on while the user looks elsewhere.
  await page.getByRole('button', { name: 'Back', exact: true }).click()
  // Let go only after the task was left, so the nine uploads have to finish without its screen.
  letUploadsGo()
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await expect(photosIn(page)).toHaveCount(9)
  await expect(pending).toHaveCount(0)
  await page.getByRole('button', { name: 'Remove photo-5.jpg' }).click()
  await expect(photosIn(page)).toHaveCount(8)
  // Ten were picked, one was cancelled before its upload and one removed after it, which leaves 8.
  // An upload that went on in spite of the cancelling would make it 9. It is polled because the
  // storage may follow the screen a little later.
  await expect.poll(async () => (await world.control.storedObjects()).length).toBe(8)
})

test('a photo whose upload failed goes out with the message all the same', async ({ page, world }) => {
  await openTask(page, world)
  await world.control.faultHttp({ path: '/api/device-link/media/presign-put', status: 403 })
  await pickPhotos(page, 1)
  await expect(page.getByRole('button', { name: 'Upload photo-1.jpg again' })).toBeVisible()
  const reason = page.getByText('That did not work. Try again.')
  await expect(reason).toBeVisible()
  expect(await world.control.storedObjects()).toEqual([])
  // Cleared before the message is sent, because sending has to try the upload again and would
  // otherwise meet the same refusal.
  await world.control.clearFaults()
  await composerInput(page).fill('Here it is')
  await page.getByTestId('composer.send').click()
  await expect(page.getByTestId('session.attachmentTray')).toHaveCount(0)
  await expect(reason).toHaveCount(0)
  const conversation = shownMessages(page)
  await expect(conversation.getByTestId('message.userBubble').filter({ hasText: 'Here it is' })).toBeVisible()
  await expect(page.getByTestId('message.pendingSend')).toHaveCount(0)
  // Not polled, so it relies on the wait above: once no message is pending, the photo must be in
  // the storage, and only once.
  expect(await world.control.storedObjects()).toHaveLength(1)
})

test('sent photos show on another device, side by side, and the agent has seen them', async ({
  page,
  browser,
  baseURL,
  world,
}) => {
  test.slow() // Two devices sign in.
  await openTask(page, world)
  await pickPhotos(page, 2)
  // Both uploads are finished before the message goes out, so this test does not depend on sending
  // with a pending photo.
  await expect(page.getByTestId('session.attachmentPendingThumb')).toHaveCount(0)
  await composerInput(page).fill('Which plant?')
  await page.getByTestId('composer.send').click()
  await expect(page.getByText('I have what you sent')).toBeVisible()

  // A page made by the browser itself gets its own context. It shares no storage with the first,
  // so it must sign in and fetch the photos for itself.
  const other = await browser.newPage({ baseURL, locale: 'en-US', viewport: page.viewportSize() })
  await openTask(other, world)
  const photo = other.getByRole('button', { name: 'photo-1.jpg' }).locator('img[src^="blob:"]')
  // The ratio checked next may be off by less than 0.05: 400 by 300 gives 1.33 and passes even
  // when sizes are rounded, while a square cut gives 1 and fails.
  await expect(photo).toBeVisible()
  // The whole photo, and not a part of it.
  await expect
    .poll(() => photo.evaluate(({ clientWidth, clientHeight }) => clientWidth / clientHeight))
    .toBeCloseTo(4 / 3, 1)
  await photo.click()
  await expect(other.getByTestId('message.imageLightboxPage')).toHaveCount(2)
  await other.close()
})

test('a text that was sent can be read in the conversation', async ({ page, world }) => {
  await openTask(page, world)
  // Waiting begins before the click and is awaited only later. If it began after the click, the
  // event could already be over.
  const chooser = page.waitForEvent('filechooser')
  await page.getByTestId('composer.add').click()
  await page.getByTestId('composer.add.files').click()
  const buffer = Buffer.from('Water the fern on Monday')
  await (await chooser).setFiles([{ name: 'notes.txt', mimeType: 'text/plain', buffer }])
  await composerInput(page).fill('My notes')
  await page.getByTestId('composer.send').click()
  await expect(page.getByText('I have what you sent')).toBeVisible()
  await shownMessages(page).getByTestId('message.fileChip').click()
  const viewer = page.getByTestId('files.attachmentPreview')
  await expect(viewer.getByTestId('filePreview.text')).toContainText(buffer.toString())
  await expect(viewer).not.toContainText('blobs')
})

test('marks drawn on a photo are burnt into what is sent, and can be taken back before', async ({ page, world }) => {
  await openTask(page, world)
  await pickPhotos(page, 1)
  // Looked up anew at each use, so it also finds the thumbnail that takes this one's place when
  // marks are saved.
  const shown = photosIn(page).locator('img').first()
  await expect(shown).toBeVisible()
  // The photo has none of the colour by itself, so whatever is counted later comes from the marks.
  expect(await markedPixels(shown)).toBe(0)

  await page.getByTestId('session.attachmentThumbPreview').click()
  await page.getByRole('button', { name: 'Draw on the picture' }).click()
  await page.mouse.move(100, 450)
  await page.mouse.down()
  // Moving in steps gives the drawing several points on the way, as a finger would, and not one
  // jump to the end.
  await page.mouse.move(300, 480, { steps: 8 })
  await page.mouse.up()
  await page.getByRole('button', { name: 'Save marks' }).click()
  await expect(page.getByTestId('session.attachmentAnnotatedBadge')).toBeVisible()
  await expect(photosIn(page)).toHaveCount(1)
  await expect.poll(() => markedPixels(shown)).toBeGreaterThan(500)
  // The marked picture takes the place of the plain one: two objects here would mean that the old
  // upload was left behind.
  await expect.poll(async () => (await world.control.storedObjects()).length).toBe(1)

  await page.getByTestId('session.attachmentThumbPreview').click()
  await page.getByRole('button', { name: 'Draw on the picture' }).click()
  // The editor was closed in between, so the marks must have been kept apart from the picture.
  // Were they only burnt in, there would be nothing to undo.
  await page.getByRole('button', { name: 'Undo' }).click()
  await page.getByRole('button', { name: 'Save marks' }).click()
  await expect(page.getByTestId('session.attachmentAnnotatedBadge')).toHaveCount(0)
  await expect.poll(() => markedPixels(shown)).toBe(0)
})
