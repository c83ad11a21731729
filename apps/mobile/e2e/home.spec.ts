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
  const tasks = page.getByTestId(/^home\.(pinned|chat|projectSession)Row$/)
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
