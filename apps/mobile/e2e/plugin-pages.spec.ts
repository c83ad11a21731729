/*
 * Walks through the pages plugins bring along, their settings, and the pages they show from
 * elsewhere. Each test signs in with one computer and opens the plugin list, and from there every
 * step relies on the screen the step before it left behind. What happens inside a plugin is
 * reached through pluginFrame, while Back, questions and folders belong to the app's own page. The
 * settings test also reads the computer's work folder, to see that a save arrived on disk.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { goBack, openPlugins, pluginFrame, signInWithOneComputer } from './plugins-screen'
import { expect, test } from './world'

test('a mail is read on its plugin’s page: the dot goes, and Back leads out step by step', async ({ page, world }) => {
  await signInWithOneComputer(page, world)
  await openPlugins(page)
  // The dot has to be seen first, or its absence later would prove nothing.
  await expect(page.getByTestId('plugins.unread')).toBeVisible()
  await page.getByTestId('plugins.row.mail').click()
  const plugin = pluginFrame(page)
  const first = plugin.getByRole('button').first()
  const answer = plugin.getByRole('textbox', { name: 'Answer' })
  await first.click()
  await answer.fill('Thank you, on Friday then.')
  // This Back leaves the mail but not the plugin: the same button is tapped again without opening
  // a row, and the unsent answer is still there.
  await goBack(page)
  await first.click()
  await expect(answer).toHaveValue('Thank you, on Friday then.')
  await goBack(page)
  await expect(first).toBeVisible()
  // A second Back from the plugin's first view is what leads out to the list.
  await goBack(page)
  await expect(page.getByTestId('plugins.row.mail')).toBeVisible()
  await expect(page.getByTestId('plugins.unread')).toBeHidden()
  await goBack(page)
  await page.getByRole('button', { name: 'Open menu' }).click()
  // The entry must be in sight before the dot is checked, because toBeHidden also passes for
  // something that is not there at all.
  await expect(page.getByTestId('menu.plugins')).toBeVisible()
  await expect(page.getByTestId('menu.plugins.unread')).toBeHidden()
})

test('settings keep what is typed while the computer is away, and connect an account and a folder', async ({
  page,
  world,
  context,
}) => {
  const { deviceId, workFolder } = await signInWithOneComputer(page, world)
  await openPlugins(page)
  await page.getByTestId('plugins.details.mail').click()
  await page.getByTestId('plugins.detail.settings').click()
  const settings = pluginFrame(page, 'plugins.settings.page')
  await settings.getByLabel('Signature').fill('Ada, from the garden')
  // Longer than a glance at another app: the connection ends, and whatever was sealed for it.
  await world.control.closeConnections({})
  await world.control.hangComputer(deviceId, 2_000)
  await world.control.closeConnections({ deviceId })
  // Nothing has been saved yet, so the text can only have survived in the page itself, which must
  // not have been loaded anew.
  await expect(settings.getByLabel('Signature')).toHaveValue('Ada, from the garden')
  await settings.getByRole('button', { name: 'Save' }).click()
  await expect(settings.getByText('Saved')).toBeVisible({ timeout: 30_000 })
  const kept = join(workFolder, '.zephyn/plugin-settings/mail.json')
  // A missing file makes the left side false, which fails the comparison instead of throwing from
  // the read.
  expect(existsSync(kept) && JSON.parse(readFileSync(kept, 'utf8'))).toEqual({ signature: 'Ada, from the garden' })

  await goBack(page)
  await goBack(page)
  await page.getByTestId('plugins.details.calendar').click()
  await page.getByTestId('plugins.detail.settings').click()
  // A locator is looked up anew at each use, so `settings`, made for the mail plugin, now finds
  // the calendar's page.
  await settings.getByRole('button', { name: 'Choose a folder' }).click()
  await page.getByTestId('plugins.directory.folder').first().click()
  // The way up shows that the tap went into a folder; only then is the current one selected.
  await expect(page.getByTestId('plugins.directory.parent')).toBeVisible()
  await page.getByTestId('plugins.directory.select').click()
  await expect(settings.getByText(`kept in ${workFolder}/`)).toBeVisible()
  await settings.getByRole('button', { name: 'Connect an account' }).click()
  const question = page.getByTestId('plugins.question')
  // The code, two groups of four such as AB12-CD34, is read while the question still stands, since
  // confirming it opens the provider's page where it is typed in.
  const code = (await question.innerText()).match(/[A-Z0-9]{4}-[A-Z0-9]{4}/)?.[0] ?? ''
  const opening = context.waitForEvent('page')
  await page.getByTestId('plugins.question.confirm').click()
  const provider = await opening
  await provider.getByLabel('Code').fill(code)
  await provider.getByRole('button', { name: 'Allow' }).click()
  await provider.close()
  await expect(settings.getByText('Connected: ada@')).toBeVisible()
})

test('a page of the computer’s own localhost opens with its scripts; a hostile page reaches nothing', async ({
  page,
  world,
  context,
}) => {
  await signInWithOneComputer(page, world)
  await openPlugins(page)
  await page.getByTestId('plugins.row.meter').click()
  await pluginFrame(page).getByRole('button', { name: 'Show the pump’s own page' }).click()
  const pump = pluginFrame(page, 'plugins.preview.page')
  await expect(pump.getByText('The pump runs.')).toBeVisible()
  // naturalWidth stays 0 until a picture has loaded, so a value above it proves that the image
  // itself came through and not merely its element.
  const width = () => pump.getByRole('img', { name: 'Dial' }).evaluate((image: HTMLImageElement) => image.naturalWidth)
  await expect.poll(width).toBeGreaterThan(0)
  await page.getByTestId('plugins.preview.close').click()
  await expect(pluginFrame(page).getByText('Back from there')).toBeVisible()
  // A website would refuse the app's frame.
  await pluginFrame(page).getByRole('button', { name: 'Show the maker’s website' }).click()
  // The website comes up as a page of its own in the browser context, beside the app, and is
  // closed before the test goes on.
  const opening = context.waitForEvent('page')
  await page.getByTestId('plugins.preview.open').click()
  await (await opening).close()
  await page.getByTestId('plugins.preview.close').click()
  await goBack(page)

  await page.getByTestId('plugins.row.twin').click()
  const found = pluginFrame(page).locator('#found')
  // Waiting for "done" comes first: the check below reads the text just once and would pass on a
  // report that is still empty.
  await expect(found).toContainText('done')
  expect(await found.innerText()).not.toContain('REACHED')
  // It has steps of its own without end, and asks to open links on and on.
  await page.getByTestId('plugins.question.cancel').click()
  // Back undoes one step at a time and would not get out of a page that keeps adding steps; this
  // button leaves in one go.
  await page.getByTestId('plugins.closePage').click()
  await expect(page.getByTestId('plugins.row.twin')).toBeVisible()
})
