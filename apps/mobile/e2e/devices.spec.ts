/*
 * Walks through what a user does with computers, tags and teammates, each test starting from a
 * fresh sign-in on the home. Changes are made either through the screens or through the world's
 * control, which stops computers or alters their presence from outside, and the screens must
 * follow. Many checks first wait for something that must be there and only then for something that
 * must be gone, because an absence also holds on a page that has not drawn yet.
 */
import type { Page } from '@playwright/test'
import { composerInput } from './composer-input'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

/**
 * Must be called from the home. Waiting for the list lets the caller press a computer's button
 * right after.
 */
async function openComputers(page: Page): Promise<void> {
  await page.getByTestId('home.chromeMenu').click()
  await page.getByTestId('menu.devices').click()
  await expect(page.getByTestId('deviceManagement.list')).toBeVisible()
}

test('a computer gets a new name, which the home shows too', async ({ page, world }) => {
  await signInByEmail(page, world)
  await openComputers(page)
  await page.getByRole('button', { name: "Open Ada's Workstation" }).click()
  await page.getByTestId('deviceInformation.rename').click()
  await page.getByTestId('home.renameDevice.input').fill('Garden house')
  await page.getByTestId('home.renameDevice.save').click()
  await expect(page.getByTestId('deviceInformation.field.name')).toContainText('Garden house')
  await page.getByTestId('deviceInformation.back').click()
  await expect(page.getByRole('button', { name: 'Open Garden house' })).toBeVisible()
  await page.getByTestId('deviceManagement.back').click()
  await expect(page.getByTestId('home.taskList')).toContainText('Garden house')
})

test('a computer that is online stays; one that is away can be removed', async ({ page, world }) => {
  await signInByEmail(page, world)
  await openComputers(page)
  // A locator is looked up anew at each use, so this one serves the dialogs of both computers.
  const remove = page.getByRole('alertdialog').getByRole('button', { name: 'Remove computer' })
  await page.getByRole('button', { name: "Open Ada's Workstation" }).click()
  await page.getByTestId('deviceInformation.delete').click()
  await remove.click()
  // Confirming is not enough for an online computer: a second dialog refuses. Cancelling it leaves
  // the computer's own page open, hence the single step back to the list.
  const refusal = page.getByRole('alertdialog').filter({ hasText: 'The computer is online' })
  await refusal.getByRole('button', { name: 'Cancel' }).click()
  await page.getByTestId('deviceInformation.back').click()

  await page.getByRole('button', { name: 'Open Attic Server' }).click()
  await page.getByTestId('deviceInformation.delete').click()
  await remove.click()
  // After a removal the list comes back without a press on the back button. It has to be visible
  // first, or the count of zero could be met on another page.
  await expect(page.getByTestId('deviceManagement.list')).toBeVisible()
  await expect(page.getByRole('button', { name: 'Open Attic Server' })).toHaveCount(0)
})

test('a new tag stands on its task, and on no other after it was taken off', async ({ page, world }) => {
  await signInByEmail(page, world)
  // The pattern is tied to the start only, so whatever follows the title in the button's name may
  // change, as it does when tags are added.
  const row = page.getByRole('button', { name: /^Add a reminder for the basil/ })
  await row.click({ button: 'right' })
  await page.getByTestId('home.sessionActions.tags').click()
  await page.getByTestId('taskTags.add').click()
  await page.getByTestId('taskTags.nameInput').fill('Kitchen')
  await page.getByTestId('taskTags.color.orange').click()
  await page.getByTestId('taskTags.save').click()
  const tag = page.getByRole('button', { name: 'Kitchen', exact: true })
  await expect(tag).toHaveAttribute('aria-pressed', 'true')
  // A click aims at the middle of an element by default, where the sheet itself may lie; a point
  // near the corner hits the backdrop.
  await page.getByTestId('taskTags.sheet.backdrop').click({ position: { x: 20, y: 20 } })
  await expect(row.getByLabel('Tags: Kitchen')).toBeVisible()

  // Once the tags are known, the menu itself has them at hand.
  await row.click({ button: 'right' })
  await page.getByTestId('home.sessionActions').getByRole('button', { name: 'Urgent' }).click()
  await expect(page.getByTestId('home.sessionActions').getByRole('button', { name: 'Urgent' })).toHaveAttribute(
    'aria-pressed',
    'true',
  )
  await page.keyboard.press('Escape')
  // Kitchen was chosen first and yet stands last, so the label does not follow the order of
  // choosing.
  await expect(row.getByLabel('Tags: Urgent, Kitchen')).toBeVisible()

  await row.click()
  await page.getByTestId('session.controlsToggle').click()
  await expect(page.getByTestId('session.tagsAction')).toContainText('Kitchen')
  await page.getByTestId('session.tagsAction').click()
  // The same button that set the tag takes it off, and aria-pressed tells which of the two has
  // happened.
  await tag.click()
  await expect(tag).toHaveAttribute('aria-pressed', 'false')
  await page.getByTestId('taskTags.sheet.backdrop').click({ position: { x: 20, y: 20 } })
  await expect(page.getByTestId('session.tagsAction')).not.toContainText('Kitchen')
})

test('tags are put in another order by their handles', async ({ page, world }) => {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click({ button: 'right' })
  await page.getByTestId('home.sessionActions.tags').click()
  // Reads the labels in page order at the moment of the call, which is why it is handed to
  // expect.poll as a function: the list may still be loading or moving.
  const names = () => page.getByTestId(/^taskTags\.toggle\./).evaluateAll((tags) => tags.map((tag) => tag.ariaLabel))
  await expect.poll(names).toEqual(['Garden', 'Urgent'])
  const handle = page.getByLabel('Reorder “Garden”')
  await handle.hover()
  const box = await handle.boundingBox()
  if (!box) throw new Error('There is nothing to drag')
  // Measured before the press, while the row still lies at rest. The hover above has already put
  // the pointer on this centre, so the drag begins there.
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2]
  await page.mouse.down()
  // The hold that tells a drag from a scroll lifts the row.
  await expect(handle.locator('xpath=../..')).toHaveCSS('z-index', '1')
  // Moves straight down by 46 pixels in 8 steps of 5.75 each, so that the list sees a drag under
  // way and not one jump.
  await page.mouse.move(x, y + 46, { steps: 8 })
  await page.mouse.up()
  await expect.poll(names).toEqual(['Urgent', 'Garden'])
})

test('the tasks of one computer, and a conversation of another agent that becomes one', async ({ page, world }) => {
  await signInByEmail(page, world)
  await openComputers(page)
  await page.getByRole('button', { name: "Open Ada's Workstation" }).click()
  await page.getByTestId('deviceInformation.tasks').click()
  const list = page.getByTestId('deviceDetail.list')
  await expect(list).toContainText('Explain the watering rules')
  await page.getByTestId('deviceDetail.filter.archived').click()
  // The archived task must appear before the absence of the other one is checked; otherwise the
  // old list could still be on show.
  await expect(list).toContainText('Translate the seed labels')
  await expect(list).not.toContainText('Explain the watering rules')

  await page.getByTestId('deviceDetail.import').click()
  await page.getByRole('checkbox', { name: 'Warn before the first frost' }).click()
  await page.getByTestId('sessionImport.start').click()
  // The imported conversation is opened only once its name carries "Ready", so the click waits for
  // the import to get that far.
  await page.getByRole('button', { name: /^Warn before the first frost, Ready/ }).click()
  await expect(page.getByTestId('session.title')).toHaveText('Warn before the first frost')
  await page.getByTestId('session.backButton').click()
  await page.getByTestId('deviceDetail.backButton').click()
  await page.getByTestId('deviceInformation.back').click()
  await page.getByTestId('deviceManagement.back').click()
  // What one computer's list showed last must not thin out the home.
  await expect(page.getByRole('button', { name: /^Explain the watering rules/ })).toBeVisible()
})

test('a teammate is one tap away, in a conversation of its own', async ({ page, world }) => {
  await signInByEmail(page, world)
  await page.getByTestId('home.teammatesStrip').getByRole('button', { name: 'Fern' }).click()
  await expect(page.getByTestId('session.screen')).toBeVisible()
  await expect(page.getByTestId('message.agentBubble').first()).toBeVisible()

  // What it answers after the user has gone is marked until it was seen.
  await composerInput(page).fill('How are the beds?')
  await page.getByTestId('composer.send').click()
  await expect(page.getByTestId('message.userBubble').last()).toContainText('How are the beds?')
  await page.getByRole('button', { name: 'Back', exact: true }).click()
  // Matches the name with or without a mark behind it, so the locator goes on finding the button
  // when the mark comes and goes.
  const fern = page.getByTestId('home.teammatesStrip').getByRole('button', { name: /^Fern/ })
  // Either mark will do, but the bare name will not, so this waits until the answer has been
  // noticed on the home.
  await expect(fern).toHaveAccessibleName(/^Fern, (Finished|New message)$/)
  await fern.click()
  await expect(page.getByTestId('session.screen')).toBeVisible()
  await page.getByRole('button', { name: 'Back', exact: true }).click()
  // A plain string must equal the whole name here, so a mark that stayed behind would fail.
  await expect(fern).toHaveAccessibleName('Fern')
})

test('teammates leave the home with their computer', async ({ page, world }) => {
  await signInByEmail(page, world)
  const fern = page.getByTestId('home.teammatesStrip').getByRole('button', { name: 'Fern' })
  await expect(fern).toBeVisible()
  const { deviceId } = await world.control.computer("Ada's Workstation")
  await world.control.setPresence(deviceId, { remoteControlEnabled: false })
  await expect(fern).toHaveCount(0)
  // The first check covers the change arriving in an open page; the reload covers a start at which
  // the computer is already out of reach.
  await page.reload()
  await expect(page.getByTestId('devices.title')).toBeVisible()
  await expect(page.getByRole('button', { name: /^Explain the watering rules/ })).toHaveCount(0)
  await expect(fern).toHaveCount(0)
  await world.control.setPresence(deviceId, { remoteControlEnabled: true })
  await expect(fern).toBeVisible()
})

test('a task says when its computer has gone, the home when all have', async ({ page, world }) => {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await expect(page.getByTestId('message.agentBubble')).toContainText('Plants it does not know get three days.')
  const { deviceId } = await world.control.computer("Ada's Workstation")
  await world.control.stopComputer(deviceId)
  // Left screens stay in the page out of sight, so without the filter a hidden banner could be
  // matched as well.
  const banner = page.getByTestId('connection.banner').filter({ visible: true })
  await expect(banner).toContainText('The computer is not connected')
  // Goes over all computers, including the one stopped above. The inner deviceId hides the outer
  // one only within the loop, so the start further down still means Ada's Workstation.
  for (const { deviceId } of await world.control.computers()) await world.control.stopComputer(deviceId)
  await page.getByTestId('session.backButton').click()
  await expect(page.getByTestId('devices.title')).toBeVisible()
  await expect(banner).toContainText('The computer is not connected')
  await world.control.startComputer(deviceId)
  await expect(banner).toHaveCount(0)
})
