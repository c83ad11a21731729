import type { Page } from '@playwright/test'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

/** The list is written a moment after it was shown; nothing on the screen tells. */
const isListKept = (page: Page) =>
  page.evaluate(async () => {
    const opening = indexedDB.open('zephyn.key-value')
    await new Promise((resolve) => opening.addEventListener('success', resolve))
    const keys = opening.result.transaction('records').objectStore('records').getAllKeys()
    await new Promise((resolve) => keys.addEventListener('success', resolve))
    opening.result.close()
    return keys.result.some((key) => String(key).startsWith('zqt.mobileHomeListCache.v2.'))
  })

test('the tasks of the last time are there before any network', async ({ page, context, world }) => {
  await signInByEmail(page, world)
  // The app's own, not those in the picture that stands there until the app has drawn them.
  const tasks = page.locator('#root').getByTestId(/^home\.(pinned|chat|projectSession)Row$/)
  await expect(tasks.first()).toBeVisible()
  await expect.poll(() => isListKept(page)).toBe(true)
  const titles = () => tasks.evaluateAll((rows) => rows.map((row) => row.getAttribute('aria-label')?.split(',')[0]))
  const before = await titles()
  await context.route(/\/api\//, (route) => route.abort())
  await context.routeWebSocket(/./, () => {})
  await page.reload()
  await expect(tasks.first()).toBeVisible()
  expect(await titles()).toEqual(before)
})

test('the home stands, and can be tapped, before the app itself is there', async ({ page, context, world }) => {
  await signInByEmail(page, world)
  const task = page.getByRole('button', { name: /^Explain the watering rules/ })
  await expect(task).toBeVisible()
  let letAppIn = () => {}
  const holdApp = async () => {
    const isHeld = new Promise<void>((resolve) => {
      letAppIn = resolve
    })
    await context.route('**/*.js', (route) => isHeld.then(() => route.continue()))
    await page.goto('/', { waitUntil: 'commit' })
  }
  await holdApp()
  await task.click()
  letAppIn()
  await expect(page).toHaveURL(/\/sessions\//)

  // It belongs to who is signed in.
  await page.goBack()
  await page.getByTestId('home.chromeMenu').click()
  await page.getByRole('button', { name: 'Sign out' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Sign out' }).last().click()
  await expect(page.getByTestId('login.title')).toBeVisible()
  await holdApp()
  await expect(page.locator('#root')).toBeAttached()
  await expect(task).toHaveCount(0)
  letAppIn()
})
