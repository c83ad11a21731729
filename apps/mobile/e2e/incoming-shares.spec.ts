import type { Page } from '@playwright/test'
import { composerInput } from './composer-input'
import { passSignIn, signInByEmail } from './sign-in'
import { expect, test } from './world'

/** Another app is left through its share sheet. */
async function share(page: Page, what: RegExp): Promise<void> {
  await page.goto('/another-app')
  await page.getByRole('button', { name: what }).click()
}

const sharedFiles = (page: Page) =>
  page.evaluate(async () => {
    const opened = indexedDB.open('zephyn.incoming-shares')
    await new Promise((resolve) => Object.assign(opened, { onsuccess: resolve }))
    const count = opened.result.transaction('records').objectStore('records').count()
    await new Promise((resolve) => Object.assign(count, { onsuccess: resolve }))
    return count.result
  })

test('photos with a caption go into a running task, a text into a new one', async ({ page, world }) => {
  await signInByEmail(page, world)
  await expect.poll(() => page.evaluate(async () => (await navigator.serviceWorker.getRegistrations()).length)).toBe(1)
  await share(page, /^Three photos/)
  await expect(page.getByTestId('incomingShare.preview')).toContainText('Which of them is thirsty?')
  await expect(page.getByTestId('incomingShare.preview')).toContainText('3 files')
  await page.getByTestId('incomingShare.search').fill('watering')
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await expect(composerInput(page)).toHaveText('Which of them is thirsty?')
  await expect(page.getByTestId('session.attachmentThumb')).toHaveCount(3)
  const labels = page.getByRole('button', { name: /^Remove / }).evaluateAll((all) => all.map((one) => one.ariaLabel))
  expect(await labels).toEqual(['Remove fern.png', 'Remove moss.png', 'Remove ivy.png'])
  expect(await sharedFiles(page)).toBe(0)

  await share(page, /^A text/)
  await page.getByTestId('incomingShare.newTask').click()
  await expect(composerInput(page)).toHaveText('How often does moss want water?')
  await page.goto('/')
  await expect(page.getByTestId('devices.screen')).toBeVisible()
  await expect(page.getByTestId('incomingShare.screen')).toBeHidden()
})

test('what was shared while signed out waits for whoever signs in', async ({ page, world }) => {
  await page.goto('/')
  await expect.poll(() => page.evaluate(async () => (await navigator.serviceWorker.getRegistrations()).length)).toBe(1)
  await share(page, /^A link/)
  await passSignIn(page, world, 'ada@example.com')
  await expect(page.getByTestId('incomingShare.preview')).toContainText('https://example.com/moss')
})
