/*
 * Takes a picture of the home screen and of one group, then prints the page's errors and its
 * requests to `/v1/`.
 */
import { signInByEmail } from './sign-in'
import { test } from './world'

test('look', async ({ page, world }) => {
  const errors: string[] = []
  page.on('console', (m) => void (m.type() === 'error' && errors.push(m.text())))
  const requests: string[] = []
  await signInByEmail(page, world)
  // Listening starts after signing in, so the requests of the sign-in itself are left out.
  page.on('request', (r) => void (r.url().includes('/v1/') && requests.push(`${r.method()} ${new URL(r.url()).pathname}${new URL(r.url()).search}`)))
  await page.waitForTimeout(4000)
  await page.screenshot({ path: '/tmp/look30-home.png' })
  await page.goto('/companions/groups/5d2f7c18-3b64-4e0a-9c71-0f8e6a2d4b93')
  await page.waitForTimeout(4000)
  await page.screenshot({ path: '/tmp/look30-group.png' })
  console.log(errors.join('\n').slice(0, 3000), requests.join('\n'))
})
