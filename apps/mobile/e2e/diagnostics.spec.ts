/*
 * Covers the recording and upload of local logs on the developer settings. The first test records
 * while the relay is away, sends a message with a known phrase, uploads, and then fetches what
 * arrived by the code shown on screen to search it. The second takes consent away in the app's own
 * storage and checks that an upload is refused before any tracking request goes out.
 */
import type { Page } from '@playwright/test'
import { composerInput } from './composer-input'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

const SECRET = 'the basil is called Ferdinand'

async function openDiagnostics(page: Page): Promise<void> {
  await page.goto('/settings/developer')
  await expect(page.getByTestId('settings.localLogs.record')).toBeVisible()
}

test('a recorded fault reaches support under a code, without a word of the messages', async ({ page, world }) => {
  await signInByEmail(page, world)
  await openDiagnostics(page)
  await page.getByTestId('settings.localLogs.record').click()
  await expect(page.getByTestId('settings.localLogs.record')).toBeChecked()
  await page.goto('/')
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await composerInput(page).fill(`Remember: ${SECRET}`)
  // Comes right before the send, so that the message meets the fault while recording is on.
  await world.control.takeRelayAway(500)
  await page.getByTestId('composer.send').click()
  await expect(page.getByTestId('message.userBubble').last()).toContainText(SECRET)
  await expect(page.getByTestId('message.agentBubble').last()).toBeVisible()

  await openDiagnostics(page)
  await page.getByTestId('settings.localLogs.upload').click()
  const status = page.getByTestId('settings.localLogs.status')
  await expect(status).toContainText(/CN-\w{4}-\w{4}/)
  // Read only after the wait above has seen a code, since textContent does not retry.
  const code = /CN-\w{4}-\w{4}/.exec((await status.textContent()) ?? '')?.[0] ?? ''
  const sent = JSON.stringify(await world.control.logUpload(code))
  expect(sent).toContain('app started')
  // Looks for the phrase from the message and for credentials: "eyJ" is how a JSON Web Token
  // usually begins.
  expect(sent).not.toMatch(/Ferdinand|Bearer|eyJ/)
})

test('without consent nothing leaves the device', async ({ page, world }) => {
  await signInByEmail(page, world)
  await openDiagnostics(page)
  await page.getByTestId('settings.localLogs.record').click()
  await expect(page.getByTestId('settings.localLogs.record')).toBeChecked()
  await page.evaluate(
    () =>
      new Promise<void>((resolve, reject) => {
        const opening = indexedDB.open('zephyn.key-value')
        opening.onerror = () => reject(opening.error)
        opening.onsuccess = () => {
          const { result } = opening
          const name = result.objectStoreNames[0] ?? ''
          const change = result.transaction(name, 'readwrite')
          change.objectStore(name).put('{"consent":false}', 'zephyn.mobile.analytics.consent')
          // Resolves on completion of the transaction, not of the put, so the change is stored
          // before the page is loaded anew.
          change.oncomplete = () => resolve()
        }
      }),
  )
  await openDiagnostics(page)
  // Listening starts after the page has opened, so only requests made from the upload onwards are
  // counted.
  const requests: string[] = []
  page.on('request', (request) => requests.push(request.url()))
  await page.getByTestId('settings.localLogs.upload').click()
  await expect(page.getByTestId('settings.localLogs.status')).toContainText('first allow sharing usage data')
  expect(requests.filter((url) => url.includes('/track'))).toEqual([])
})
