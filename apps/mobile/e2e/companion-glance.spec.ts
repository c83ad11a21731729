/*
 * Opens the glance at a teammate from its talk, checks the computer and the pull request named
 * there, and follows one of its tasks. Arriving at the task must also close the glance, so the
 * title is awaited first and the absence checked after it.
 */
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

test('what a teammate has worked on lately opens from beside the talk with it', async ({ page, world }) => {
  await signInByEmail(page, world)
  await page
    .getByTestId(/^home\.teammatesStrip\.bot/)
    .filter({ hasText: 'Moss' })
    .click()
  await page.getByRole('button', { name: /^Moss, / }).click()
  await expect(page.getByTestId('companion.glance.computer.current')).toContainText("Ada's Workstation")
  await expect(page.getByTestId('companion.glance.pr')).toContainText('garden/diary #48')
  await page.getByTestId('companion.glance.task').filter({ hasText: 'Sort the labels by name' }).click()
  await expect(page.getByTestId('session.title').filter({ visible: true })).toHaveText('Sort the labels by name')
  await expect(page.getByTestId('companion.glance')).toHaveCount(0)
})
