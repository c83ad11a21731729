/*
 * Checks that making or importing a teammate survives an interruption. The first test cuts off the
 * computer's answer and presses the same button again; the second reloads the page in the middle
 * of an import. Both end on home by counting the teammate there, since a count of exactly one
 * rules out a lost teammate as well as a doubled one.
 */
import { openCompanionImport, openNewCompanion } from './new-companion'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

const INVOKE = 'tamber:remote-resources:invoke'

test('a teammate whose making lost its answer exists once, and opens', async ({ page, world }) => {
  const { control } = world
  await signInByEmail(page, world)
  await openNewCompanion(page)
  await page.getByRole('textbox', { name: 'Name' }).fill('Juniper')
  const { deviceId } = await control.computer("Ada's Workstation")
  // Set before the click, because it applies to the next call of this kind.
  await control.hangAfterNextCall(deviceId, INVOKE)
  const create = page.getByTestId('companion.create.submit')
  await create.click()
  await expect(page.getByTestId('companion.create.failure')).toContainText('Press again', { timeout: 60_000 })
  await control.restartComputer(deviceId)
  // The form is still open with its name filled in, so this repeats the same request rather than
  // beginning a new one.
  await create.click()
  await expect(page.getByRole('button', { name: /^Juniper, / })).toBeVisible()
  await page.goto('/')
  await expect(page.getByTestId(/^home\.teammatesStrip\.bot/).filter({ hasText: 'Juniper' })).toHaveCount(1)
})

test('an import goes on while the app is dead, and what it needs is told afterwards', async ({ page, world }) => {
  await signInByEmail(page, world)
  await openCompanionImport(page)
  await page.getByTestId('companion.import.source.hermes-basil').click()
  await page.getByTestId('companion.import.category.memory').click()
  await page.getByTestId('companion.import.search').fill('nuts')
  await page.getByRole('switch', { name: 'No nuts, ever' }).click()
  await page.getByTestId('companion.import.back').click()
  // One memory of 194 was switched off, which leaves 193 to import.
  await expect(page.getByTestId('companion.import.category.memory')).toContainText('193 / 194')
  await page.getByTestId('companion.import.start').click()
  await expect(page.getByTestId('companion.import.running')).toContainText('Basil is moving in')
  await page.reload()

  await openCompanionImport(page)
  await expect(page.getByTestId('companion.import.running')).toBeVisible()
  await expect(page.getByTestId('companion.import.attention')).toBeVisible()
  // Given a list, `toHaveText` checks number and order too: exactly these two remarks, in this
  // order.
  await expect(page.getByTestId('companion.import.remark')).toHaveText([/^Grocery account/, /^Menu on Sunday evening/])
  await page.getByTestId('companion.import.retry').click()
  await expect(page.getByTestId('companion.import.complete')).toBeVisible()
  await page.getByTestId('companion.import.done').click()
  await expect(page.getByTestId(/^home\.teammatesStrip\.bot/).filter({ hasText: 'Basil' })).toHaveCount(1)
})
