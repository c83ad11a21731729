/*
 * Checks from two sides that preview screens stay out of the built web app: their routes end at
 * the home address, and none of its scripts holds the texts searched for. A second test opens a
 * showcase session on a sandbox computer and hands it to the shared check of reading directions.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expectReadingDirections } from './reading-directions'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

test('the app that people get has neither previews nor what they show', async ({ page, world }) => {
  await signInByEmail(page, world)
  for (const route of ['group-execution', 'plugin-management', 'plugin-notice', 'splash']) {
    await page.goto(`/${route}-preview`)
    await expect(page).toHaveURL(/\/$/)
  }
  await page.goto('/plugin-preview-regression')
  await expect(page).toHaveURL(/\/$/)
  const folder = process.env.ZEPHYN_WEB ?? ''
  const scripts = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((path) => path.endsWith('.js'))
  // A wrong or empty folder would otherwise let the search below pass without reading a thing.
  expect(scripts.length).toBeGreaterThan(10)
  const carriers = scripts.filter((path) =>
    /Fernlight|perf-session|QA only/.test(readFileSync(join(folder, path), 'utf8')),
  )
  expect(carriers).toEqual([])
})

test('a computer that shows everything does so from afar, too', async ({ page, world }) => {
  const { control } = world
  const { deviceId } = await control.addComputer({ accountId: 'ada', name: 'Showcase', isShowcase: true })
  await signInByEmail(page, world)
  await page.goto(`/sessions/ui-mock-bidi?deviceId=${deviceId}`)
  await expectReadingDirections(page)
})
