/*
 * Tries what can be done on the home screen: swiping, selecting, renaming, archiving and searching
 * tasks, and folding and moving folders. The rows are found by their accessible names, and the
 * gestures go through one drag helper that works with real mouse moves. Where something has to
 * last, the page is reloaded and checked again.
 */
import type { Locator, Page } from '@playwright/test'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

/**
 * The title becomes a regular expression tied to the start of the name, so the beginning of a
 * title is enough, but special characters in it would count as a pattern.
 */
const task = (page: Page, title: string) => page.getByRole('button', { name: new RegExp(`^${title}`) })
const folders = (page: Page) => page.getByTestId('home.projectHeader')
/**
 * Reads the names as they are at this moment without waiting, so a changed order has to be polled
 * for.
 */
const folderNames = (page: Page) =>
  folders(page).evaluateAll((headers) => headers.map((header) => header.getAttribute('aria-label')))

async function drag(page: Page, row: Locator, by: { x?: number; y?: number }, holdMs = 0) {
  // Waits until the row stands still.
  await row.hover()
  const box = await row.boundingBox()
  if (!box) throw new Error('There is nothing to drag')
  // A pull to the left starts near the right edge to have room. On a row 360 wide at x 0 it starts
  // at 306, and a pull of -280 ends at 26; started at 0.4, which is 144, it would leave the row.
  const from = { x: box.x + box.width * ((by.x ?? 0) < 0 ? 0.85 : 0.4), y: box.y + box.height / 2 }
  await page.mouse.move(from.x, from.y)
  await page.mouse.down()
  // The value is only compared with zero: above it, the button stays down until the overlay shows
  // that the folder has been picked up. Moving earlier could count as a swipe or a scroll.
  if (holdMs > 0) await expect(page.getByTestId('home.projectDragOverlay')).toBeVisible()
  await page.mouse.move(from.x + (by.x ?? 0), from.y + (by.y ?? 0), { steps: 12 })
  await page.mouse.up()
}

test('a swipe pins a task; archived, it returns with Undo and its pin', async ({ page, world }) => {
  await signInByEmail(page, world)
  const basil = task(page, 'Add a reminder for the basil')
  await drag(page, basil, { x: 130 })
  await page.getByRole('button', { name: 'Pin', exact: true }).click()
  // One task is pinned from the start, so this one makes two.
  await expect(page.getByTestId('home.pinnedHeader')).toContainText('2')

  await drag(page, basil, { x: -280 })
  await expect(basil).toHaveCount(0)
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect(basil).toBeVisible()
  // The reload shows that the pin came back with the task and is not just left over on the screen.
  await page.reload()
  await expect(page.getByTestId('home.pinnedRow').filter({ hasText: 'basil' })).toBeVisible()
})

test('a row that is let go too early goes back, and the next tap opens a task', async ({ page, world }) => {
  await signInByEmail(page, world)
  // Less than half of the 130 that reveals the Pin button above, so the row has to spring back.
  // Tapping another row afterwards shows that the gesture has really ended.
  await drag(page, task(page, 'Add a reminder for the basil'), { x: 60 })
  await expect(page.getByRole('button', { name: 'Pin', exact: true })).toHaveCount(0)
  await task(page, 'Sort the labels').click()
  await expect(page.getByTestId('session.controlsToggle')).toBeVisible()
})

test('a right click opens what can be done with a task, with others too', async ({ page, world }) => {
  await signInByEmail(page, world)
  await task(page, 'Walk through all beds').click({ button: 'right' })
  await page.getByTestId('home.sessionActions.rename').click()
  await page.getByTestId('home.renameSession.input').fill('Walk the beds')
  await page.getByTestId('home.renameSession.save').click()
  await expect(task(page, 'Walk the beds')).toBeVisible()

  await task(page, 'Walk the beds').click({ button: 'right' })
  await page.getByTestId('home.sessionActions.select').click()
  await task(page, 'Sort the labels').click()
  // The task whose menu was used is already ticked, and the tap on the second one ticks it instead
  // of opening it.
  await expect(page.getByText('Selected: 2')).toBeVisible()
  await page.getByTestId('home.selection.archive').click()
  // The selection bar can have a button of the same name, so the last match is the one that
  // confirms.
  await page.getByRole('button', { name: 'Archive', exact: true }).last().click()
  await expect(task(page, 'Sort the labels')).toHaveCount(0)
  await expect(task(page, 'Walk the beds')).toHaveCount(0)

  // Archived tasks are hidden by default; the status filter brings them back into the list, still
  // under the new name.
  await page.getByTestId('home.displaySettingsButton').click()
  await page.getByTestId('menu.status').click()
  await page.getByTestId('menu.status.archived').click()
  await page.keyboard.press('Escape')
  await expect(task(page, 'Walk the beds')).toBeVisible()
})

test('folders stay folded, and stand where they were carried', async ({ page, world }) => {
  await signInByEmail(page, world)
  await expect(folders(page)).toHaveCount(3)
  // The computer's own name for the project comes a little later.
  await expect(page.getByRole('button', { name: 'Seeds', exact: true })).toBeVisible()
  // Read only after all three folders and the late name are there, since this order is what the
  // later ones are compared with.
  const [first, second, ...others] = await folderNames(page)
  await folders(page).first().click()
  await expect(task(page, 'Add a reminder')).toHaveCount(0)
  await page.getByTestId('home.displaySettingsButton').click()
  // Folders are carried by hand only in the custom order, so it is chosen before the drag.
  await page.getByTestId('menu.projectOrder').click()
  await page.getByTestId('menu.projectOrder.custom').click()
  await page.keyboard.press('Escape')
  await drag(page, folders(page).first(), { y: 90 }, 600)
  // Only the first two change places, and the rest must stay as they were. The same holds after
  // the reload, where the first folder also has to be still folded.
  await expect.poll(() => folderNames(page)).toEqual([second, first, ...others])
  await page.reload()
  await expect.poll(() => folderNames(page)).toEqual([second, first, ...others])
  await expect(task(page, 'Add a reminder')).toHaveCount(0)
})

test('finds a task by what was said in it, and opens it there', async ({ page, world }) => {
  await signInByEmail(page, world)
  await page.getByTestId('home.searchButton').click()
  // These words are not in the title, so a match can only come from what was said in the task.
  await page.getByTestId('home.searchInput').fill('basil is checked')
  await page.getByTestId('home.searchSessionRow').click()
  await expect(page.getByTestId('session.title')).toHaveText('Add a reminder for the basil')
})

test('a new account is told how to connect a computer', async ({ page, world }) => {
  await signInByEmail(page, world, 'newcomer@example.com')
  await expect(page.getByTestId('home.empty')).toContainText('Connect a computer')
  await expect(page.getByTestId('home.empty')).toContainText('Turn on remote control')
  // There is nothing yet to search or to choose from.
  await expect(page.getByTestId('home.searchButton')).toHaveCount(0)
})
