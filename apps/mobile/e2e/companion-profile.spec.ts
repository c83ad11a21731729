/*
 * Changes a teammate through its settings and checks what is kept, what is dropped and what the
 * user is asked about. The settings are a sheet of nested pages: one helper opens a page by its
 * id, another goes one step back, and the tests depend on knowing which page is in front. Changes
 * from elsewhere are made through the world's control and meet those typed on the phone.
 */
import type { Page } from '@playwright/test'
import { send, shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { expect, test, type World } from './world'

const sheet = (page: Page) => page.getByTestId('companion.profile')
const open = (page: Page, id: string) => page.getByTestId(`companion.profile.open.${id}`).click()
const back = (page: Page) => page.getByTestId('companion.profile.back').click()

/** Opens Fern's settings; gives its computer. */
async function openFern(page: Page, world: World): Promise<string> {
  // With no computer in the world the id would be empty, and the click on Fern below would find
  // nothing.
  const [{ deviceId = '' } = {}] = await world.control.computers()
  await signInByEmail(page, world)
  await page.getByTestId(`home.teammatesStrip.bot.${deviceId}.fern`).click()
  await page.getByRole('button', { name: 'Settings of this teammate' }).click()
  await expect(sheet(page).getByText('Looks after the plants')).toBeVisible()
  return deviceId
}

test('two texts for one memory, and the user says which one stays', async ({ page, world }) => {
  const deviceId = await openFern(page, world)
  await open(page, 'memory')
  await open(page, 'memoryEntries')
  await page.getByTestId('companionMemory.search').fill('basil is picked')
  const memory = page.getByRole('button', { name: 'Basil is picked on Sundays' })
  // Proves that the search has narrowed the list to one entry before that entry is opened.
  await expect(page.getByRole('button', { name: /^Basil/ })).toHaveCount(1)
  await memory.click()
  const body = page.getByTestId('companionMemory.body')
  await expect(body).toHaveValue('Remind her on Saturday evening.')

  const conflict = page.getByTestId('companion.conflict')
  // Writes to the same memory past the phone, as another device would.
  const changeThere = (text: string) =>
    world.control.changeTeammate(deviceId, 'fern', { edits: { 'memory:fern/10': { body: text } } })
  // Both sides move away from the loaded text before the page is left: "Friday" here, "Never on
  // Sundays" there. Leaving the page is what brings up the conflict, and it keeps the page open
  // with the user's own text in the field.
  await body.fill('Remind her on Friday.')
  await changeThere('Never on Sundays.')
  await back(page)
  await expect(conflict).toContainText('Never on Sundays.')
  await expect(body).toHaveValue('Remind her on Friday.')
  await page.getByTestId('companion.conflict.mine').click()
  await expect(conflict).toBeHidden()
  // The first step back was held up by the conflict, so a second one is needed to reach the list,
  // which then shows the text that won.
  await back(page)
  await expect(memory.getByText('Remind her on Friday.')).toBeVisible()

  await memory.click()
  await body.fill('Remind her at noon.')
  await changeThere('She knows it by herself.')
  await back(page)
  // The other choice: the field takes over the text from there, and "Remind her at noon." is given
  // up.
  await page.getByTestId('companion.conflict.take').click()
  await expect(body).toHaveValue('She knows it by herself.')
})

test('whoever types a name to delete it and thinks again has deleted nothing', async ({ page, world }) => {
  await openFern(page, world)
  await open(page, 'delete')
  await page.getByTestId('companion.field.confirmName').fill('Fern')
  // The right name has been typed but not confirmed. That Fern can be renamed afterwards shows
  // that it still exists.
  await back(page)
  await open(page, 'settings')
  await page.getByTestId('companion.field.name').fill('Frond')
  await back(page)
  await expect(sheet(page).getByRole('heading', { name: 'Frond' })).toBeVisible()
  await expect(page.getByTestId('companion.identity')).toContainText('Frond')

  await open(page, 'delete')
  // The name to type is the new one, since the rename has gone through.
  await page.getByTestId('companion.field.confirmName').fill('Frond')
  await page.getByTestId('companion.profile.save').click()
  await expect(page.getByTestId('home.teammatesStrip')).toBeVisible()
  // The strip is awaited first; while it is missing, a count of zero buttons would pass without
  // meaning anything.
  await expect(page.getByTestId('home.teammatesStrip').getByRole('button', { name: /^Frond/ })).toHaveCount(0)
})

test('models that this phone doesn’t know stay as they are', async ({ page, world }) => {
  const deviceId = await openFern(page, world)
  await open(page, 'models')
  await page.getByTestId('companionModels.route.2.remove').click()
  await page.getByTestId('companionModels.add').click()
  await page
    .getByTestId('companionModels.picker')
    .getByRole('button', { name: /^Grok 4, / })
    .first()
    .click()
  // The picked model takes the index that the removal has freed.
  await expect(page.getByTestId('companionModels.route.2')).toContainText('Grok 4')
  await back(page)
  await expect(page.getByTestId('companion.profile.open.models')).toBeVisible()

  // A route with a harness and model that the phone does not know. The chain is stored as a JSON
  // string inside the edits, hence the separate stringify.
  const route = { harness: 'gardener', model: 'spade-2', providerId: null, effort: '', fastMode: false }
  await world.control.changeTeammate(deviceId, 'fern', { edits: { fern: { modelChain: JSON.stringify([route]) } } })
  await open(page, 'models')
  await expect(page.getByTestId('companionModels.unreadable')).toBeVisible()
  // With a chain it cannot read, the phone offers no way to add to it, so the stored routes are
  // not overwritten from here. The notice is awaited first, so the page is known to be drawn.
  await expect(page.getByTestId('companionModels.add')).toHaveCount(0)
})

test('the files of its work and its chats elsewhere open from the settings', async ({ page, world }) => {
  await openFern(page, world)
  await page.keyboard.press('Escape')
  await expect(sheet(page)).toBeHidden()
  await send(page, 'Hand the sowing list to Moss')
  // The result has to be there before the settings open, because the file looked for below comes
  // from this task.
  await expect(shownMessages(page).getByTestId('companion.taskResult')).toBeVisible()
  const settings = page.getByRole('button', { name: 'Settings of this teammate' }).filter({ visible: true })
  await settings.click()
  await open(page, 'artifacts')
  await page.getByTestId('companion.artifact').filter({ hasText: 'sowing-list.md' }).click()
  await expect(page.getByRole('heading', { name: 'sowing-list.md' })).toBeVisible()
  // The file is a screen of its own, left through the browser's history. The settings are still
  // open beneath it, so the sheet's own back button works next.
  await page.goBack()
  await back(page)
  await open(page, 'channelTasks')
  await page.getByTestId(/^companion\.channel\./).click()
  await page.getByTestId('companion.channelTask').click()
  await expect(page.getByTestId('session.title').filter({ visible: true })).toHaveText('Rosa of the garden club')
})
