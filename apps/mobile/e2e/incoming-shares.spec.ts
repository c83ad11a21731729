/*
 * These tests leave the app for a page that plays another app, share something from there, and
 * follow it into a running task, a new task or a companion. The service worker has to be
 * registered before anything is shared, so each test waits for that first. Photos must arrive
 * complete, in order and with their caption, and afterwards no copy of the share may be left in
 * the browser's databases. The later tests interrupt the way: by a reload, by a missing sign-in,
 * and by an earlier task that failed to begin.
 */
import type { Page } from '@playwright/test'
import { composerInput } from './composer-input'
import { passSignIn, signInByEmail } from './sign-in'
import { expect, test } from './world'

/** Only once the app has been open in this browser does the system know it. */
const isKnownToSystem = (page: Page) =>
  expect.poll(() => page.evaluate(async () => (await navigator.serviceWorker.getRegistrations()).length)).toBe(1)

/** Another app is left through its share sheet. */
async function share(page: Page, what: RegExp): Promise<void> {
  await page.goto('/another-app')
  await page.getByRole('button', { name: what }).click()
}

async function chooseTask(page: Page): Promise<void> {
  await page.getByTestId('incomingShare.search').fill('watering')
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
}

/** What is left of shares on this device: as they came, and as files of the app. */
const sharedFiles = (page: Page) =>
  page.evaluate(async () => {
    // Each request is awaited through its success event, because its result cannot be read before
    // that. The connection is closed at the end, so that it does not stand in the way of the app's
    // own use of the database.
    const keysIn = async (name: string) => {
      const opened = indexedDB.open(name)
      await new Promise((resolve) => Object.assign(opened, { onsuccess: resolve }))
      const keys = opened.result.transaction('records').objectStore('records').getAllKeys()
      await new Promise((resolve) => Object.assign(keys, { onsuccess: resolve }))
      opened.result.close()
      return keys.result.map(String)
    }
    const files = await keysIn('zephyn.files')
    // Of the app's files only those with the share's mark in their path count; other files may
    // stay.
    return [...(await keysIn('zephyn.incoming-shares')), ...files.filter((path) => path.includes('zephyn-share-'))]
  })

async function expectPhotosInOrder(page: Page): Promise<void> {
  await expect(composerInput(page)).toHaveText('Which of them is thirsty?')
  // The labels below are read once, without retrying, so all three photos have to be there first.
  await expect(page.getByTestId('session.attachmentThumb')).toHaveCount(3)
  const labels = page.getByRole('button', { name: /^Remove / }).evaluateAll((all) => all.map((one) => one.ariaLabel))
  expect(await labels).toEqual(['Remove fern.png', 'Remove moss.png', 'Remove ivy.png'])
  // Polled, because clearing up may still be going on when the photos are already shown.
  await expect.poll(() => sharedFiles(page)).toEqual([])
}

test('photos with a caption go into a running task, a text into a new one', async ({ page, world }) => {
  await signInByEmail(page, world)
  await isKnownToSystem(page)
  await share(page, /^Three photos/)
  await expect(page.getByTestId('incomingShare.preview')).toContainText('Which of them is thirsty?')
  await expect(page.getByTestId('incomingShare.preview')).toContainText('3 files')
  await chooseTask(page)
  await expectPhotosInOrder(page)

  await share(page, /^A text/)
  await page.getByTestId('incomingShare.newTask').click()
  await expect(composerInput(page)).toHaveText('How often does moss want water?')

  // Whoever leaves without a choice is not asked again.
  await share(page, /^A document/)
  // Going back counts as a decision: the stored share has to go, and the reload shows that the
  // question does not return.
  await page.getByTestId('incomingShare.back').click()
  await expect(page.getByTestId('devices.screen')).toBeVisible()
  await expect.poll(() => sharedFiles(page)).toEqual([])
  await page.reload()
  await expect(page.getByTestId('devices.screen')).toBeVisible()
  await expect(page.getByTestId('incomingShare.screen')).toBeHidden()
})

test('photos with a caption go to a companion', async ({ page, world }) => {
  await signInByEmail(page, world)
  await isKnownToSystem(page)
  await share(page, /^Three photos/)
  await page.getByRole('button', { name: /^Fern, / }).click()
  await expect(page.getByTestId('companion.identity')).toContainText('Fern')
  await expectPhotosInOrder(page)
})

test('photos that were on their way when the app ended are all there after a restart', async ({ page, world }) => {
  // Past the relay nothing gets through here: files go through the object storage.
  await page.addInitScript(() => Reflect.deleteProperty(window, 'RTCPeerConnection'))
  await signInByEmail(page, world)
  await isKnownToSystem(page)
  let uploads = 0
  const UPLOADS = '**/media/presign-put'
  // The first request goes through. For the others the handler neither continues nor aborts, so
  // they hang, which leaves one finished photo and two pending ones.
  await page.route(UPLOADS, (route) => {
    uploads += 1
    return uploads === 1 ? route.continue() : undefined
  })
  await share(page, /^Three photos/)
  await chooseTask(page)
  await expect(page.getByTestId('session.attachmentThumb')).toHaveCount(1)
  await expect(page.getByTestId('session.attachmentPendingThumb')).toHaveCount(2)
  // The block has to go before the reload, or the two photos still missing would hang again after
  // the restart.
  await page.unroute(UPLOADS)
  await page.reload()
  await expectPhotosInOrder(page)
})

test('what was shared while signed out waits for whoever signs in', async ({ page, world }) => {
  await page.goto('/')
  await isKnownToSystem(page)
  await share(page, /^A link/)
  // The share is made before anyone has signed in, so it has to outlast the whole sign-in to reach
  // the preview.
  await passSignIn(page, world, 'ada@example.com')
  await expect(page.getByTestId('incomingShare.preview')).toContainText('https://example.com/moss')
})

test('a text shared for a new task does not run into one that waits for another try', async ({ page, world }) => {
  const [computer] = await world.control.computers()
  await signInByEmail(page, world)
  await isKnownToSystem(page)
  await page.getByTestId('home.newChatButton').click()
  // Refuses a single call, so the first task fails to begin and its text stays behind, waiting for
  // another try.
  await world.control.refuseNextCall(computer?.deviceId ?? '', 'tamber:create-session')
  await composerInput(page).fill('Fail to begin')
  await page.getByTestId('composer.send').filter({ visible: true }).click()
  await expect(page.getByTestId('newSession.notice')).toBeVisible()
  await share(page, /^A text/)
  await page.getByTestId('incomingShare.newTask').click()
  // The whole text has to match, so any remainder of "Fail to begin" in the composer would fail
  // here.
  await expect(composerInput(page)).toHaveText('How often does moss want water?')
})
