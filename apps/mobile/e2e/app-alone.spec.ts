/*
 * Tests the web app as it runs from disk with its own tasks, computers and plugins, so no world is
 * set up and nobody signs in. The page fixture depends on the one that serves the files, which is
 * why a test can go to an address at once. Most tests start at the address of one task, group or
 * preview and check what a user would see there. Locators are looked up anew at each use, so those
 * made early still serve after a screen was closed and opened again.
 */
import { expect, groupOf, taskOf, test } from './app-alone'
import { send, shownMessages } from './conversation'
import { pluginFrame } from './plugins-screen'
import { expectReadingDirections } from './reading-directions'

test('without network, account or computer, tasks are listed and answered', async ({ page, strayRequests }) => {
  await page.goto('/')
  await page.getByRole('button', { name: /^Show the playtest at a glance/ }).click()
  await expect(shownMessages(page).getByText('Completion rose by')).toBeVisible()
  await send(page, 'Please look around.')
  await expect(shownMessages(page).getByText('A small game about exploring')).toBeVisible()
  await page.goto('/devices/manage')
  await expect(page.getByText('Showcase').first()).toBeVisible()
  await expect(page.getByText('Attic').first()).toBeVisible()
  // Checked last, so that it covers the list, the answer and the page of devices together.
  expect(strayRequests).toEqual([])
})

test('Persian, Arabic and Hebrew stand where they are read from, in every form', async ({ page }) => {
  await page.goto(taskOf('ui-mock-bidi'))
  await expectReadingDirections(page)
})

test('an answered form stays answered', async ({ page }) => {
  await page.goto('/')
  // Used twice: to reach the form, and to come back to the conversation after leaving it.
  const open = () => page.getByRole('button', { name: /^Codex 表单验收/ }).click()
  await open()
  const answer = page.getByTestId('interaction.ask.input')
  await answer.fill('Wren')
  await page.getByRole('button', { name: 'Next' }).click()
  await page.getByText('Personal', { exact: true }).click()
  await page.getByRole('button', { name: 'Send answer' }).click()
  await expect(shownMessages(page).getByText('Thank you, I have your answer.')).toBeVisible()
  // A screen that is covered may keep its own Back button in the document, and Playwright refuses
  // to click when several elements match. The filter leaves the one on top.
  await page.getByRole('button', { name: 'Back' }).filter({ visible: true }).click()
  await open()
  await expect(shownMessages(page).getByText('Thank you, I have your answer.')).toBeVisible()
  // An absent field counts as hidden too, so this means something only after the thanks have shown
  // that the conversation is drawn.
  await expect(answer).toBeHidden()
})

test('what arrives while the app is busy appears without a touch', async ({ page }) => {
  await page.goto(taskOf('visual-entry-replay-26'))
  // Nothing is clicked or scrolled before this: the expectation just waits, and the result has to
  // turn up by itself.
  await expect(shownMessages(page).getByText('Completed replay 26. This result must be visible.')).toBeVisible()
})

test('a plugin keeps what is set on its own page', async ({ page }) => {
  await page.goto('/plugin-management-preview')
  const settings = pluginFrame(page, 'plugins.settings.page')
  const openSettings = () => page.getByRole('button', { name: 'Settings', exact: true }).click()
  await openSettings()
  // Until the computer has said how it stands, the box is empty and nobody can tick it.
  const notifications = settings.getByLabel('Notifications')
  // Waiting for the tick matters: uncheck does nothing to a box that is already empty, so without
  // this the step could pass without changing the setting.
  await expect(notifications).toBeChecked()
  await notifications.uncheck()
  await settings.getByLabel('Key').fill('a-key')
  await settings.getByLabel('Test account two').check()
  await expect(settings.getByText('A key is saved')).toBeVisible()
  await page.getByRole('button', { name: 'Back' }).filter({ visible: true }).click()
  await openSettings()
  // The box must be usable before its emptiness is checked. While the state is still unknown it is
  // empty as well, and the next line would pass without proof that the setting was kept.
  await expect(notifications).toBeEnabled()
  await expect(notifications).not.toBeChecked()
  await expect(settings.getByText('A key is saved')).toBeVisible()
  await expect(settings.getByLabel('Test account two')).toBeChecked()
})

test('what others asked somebody who was away is read, and a group loses a member', async ({ page }) => {
  await page.goto(groupOf('mask-qa'))
  await page.getByTestId('botGroup.mask.status').click()
  await page.getByTestId('botGroup.mask.markAll').click()
  await expect(page.getByTestId('botGroup.mask.mention.mask-question')).toBeHidden()
  await page.goto(groupOf('settings-qa'))
  await page.getByTestId('botGroup.settingsButton').click()
  await page.getByTestId('botGroup.settings.memberMenu.qa-mina').click()
  await page.getByText('Remove from group', { exact: true }).click()
  // The dialog repeats the words of the menu entry, so the search is kept within it. The first
  // click only asks, this one removes.
  await page.getByRole('alertdialog').getByText('Remove from group').click()
  // The count is the one after the removal and depends on the group that the app brings along. A
  // change to that group changes this number.
  await expect(page.getByText('Members (6)')).toBeVisible()
})

test('a button of a plugin’s card opens a page that only its computer reaches', async ({ page }) => {
  await page.goto('/plugin-preview-regression')
  // Both cards show their page in the same frame, so one locator serves for both. The first
  // preview is closed before the second card is clicked.
  const shown = pluginFrame(page, 'plugins.preview')
  await page.getByText('Local editor').click()
  await shown.getByRole('button', { name: 'Test interaction' }).click()
  await expect(shown.getByText('Interaction passed')).toBeVisible()
  await page.getByTestId('plugins.preview.close').click()
  await page.getByText('Local canvas').click()
  await expect(shown.getByText('Canvas loaded')).toBeVisible()
})

test('a scene of a plugin is answered, played again and left for the next', async ({ page }) => {
  await page.goto('/plugin-notice-preview?scenario=confirmation')
  const question = page.getByTestId('plugins.managementConfirmation')
  const allow = () => page.getByTestId('plugins.management.allow').click()
  await allow()
  await expect(question).toBeHidden()
  // The reset has to bring the question back without loading the page anew, and it must then take
  // an answer a second time before the next scene is chosen.
  await page.getByRole('button', { name: 'QA Reset' }).click()
  await expect(question).toBeVisible()
  await allow()
  await page.getByRole('button', { name: 'QA Next' }).click()
  await expect(page.getByText('QA 1/35')).toBeVisible()
})

test('a drawing on the computer is shown', async ({ page }) => {
  // Turns the address of a task into that of a file: /sessions/ui-mock-bidi?deviceId=… becomes
  // /files/preview/ui-mock-bidi?deviceId=…&relPath=samples/sample.svg, with the slash in the path
  // encoded. The ampersand is right only because taskOf already ends in a query.
  await page.goto(`${taskOf('ui-mock-bidi').replace('/sessions/', '/files/preview/')}&relPath=samples%2Fsample.svg`)
  // The picture may be found under either of two markups, and under both at once, hence first()
  // below. Its natural width is 0 until it has loaded and stays 0 if it cannot be, so visibility
  // alone would prove less.
  const drawing = page.getByTestId('filePreview.image').getByRole('img').or(page.locator('[data-expoimage] img'))
  await expect.poll(() => drawing.first().evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeGreaterThan(0)
})

test('a sweep through a long conversation ends in one line of figures', async ({ page }) => {
  await page.goto('/listperf?auto=1&turns=80')
  await expect(page.getByTestId('listperf.status')).toHaveText('done')
  // The figures exist only once the status says done. The turns in the line must agree with those
  // asked for in the address; the speed itself is not judged, only that it is reported.
  await expect(page.getByTestId('listperf.line').first()).toHaveText(/^\[PERF\] list=\S+ turns=80 .* frames=150 .*fps=/)
})
