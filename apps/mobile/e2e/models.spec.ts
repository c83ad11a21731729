/*
 * These tests choose, configure and star models in the sheet of a task, and then ask the agent
 * what it really runs with. The sheet, the pill at the composer and the agent's answer must agree,
 * also when a computer refuses a change, dies during it, or lacks some of the channels. A starred
 * model has two rows, so the number of rows with its name tells whether the star has arrived.
 * Failures are set up through the world's control before the tap that they are meant to hit.
 */
import type { Page } from '@playwright/test'
import { composerInput } from './composer-input'
import { send, shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { expect, test, type World } from './world'

/**
 * The name must be at the start and followed by a comma, so "Grok 4" does not match a label that
 * begins with "Grok 4 Mini, ".
 */
const model = (page: Page, name: string) =>
  page.getByTestId('session.modelSheet').getByRole('button', { name: new RegExp(`^${name}, `) })
const sheet = (page: Page) => page.getByTestId('session.modelSheet')
const pill = (page: Page) => page.getByTestId('session.modelPill').filter({ visible: true })

async function openModels(page: Page): Promise<void> {
  // The composer is tapped first, because the pill is looked for only among the visible ones.
  await composerInput(page).click()
  await pill(page).click()
  await expect(sheet(page)).toBeVisible()
}
async function openTask(page: Page, world: World): Promise<void> {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await expect(shownMessages(page).getByText('Plants it does not know get three days.')).toBeVisible()
}
/**
 * A starred model can offer this button in two rows, and a click on two matches would fail, so the
 * first is taken.
 */
const configure = (page: Page, name: string) =>
  sheet(page)
    .getByRole('button', { name: `Configure ${name}` })
    .first()
    .click()
/**
 * A click would go to the middle by default; it has to hit a spot that the sheet leaves free, here
 * 20 pixels from the top.
 */
const close = (page: Page) => page.getByTestId('session.modelSheet.backdrop').click({ position: { x: 200, y: 20 } })

/** The agent says with what it runs. */
async function expectAgentSays(page: Page, ...facts: string[]): Promise<void> {
  // The facts are looked for in the whole conversation shown, so a test that asks twice needs
  // answers that differ, such as sonnet-5 and then haiku-5.
  await send(page, 'Which model are you?')
  for (const fact of facts) await expect(shownMessages(page)).toContainText(fact)
}

test('a model starred with its effort is on the other phone at once, and runs exactly so', async ({
  page,
  browser,
  world,
}) => {
  await openTask(page, world)
  await openModels(page)

  // A new context shares no storage with the first, so it signs in by itself like a second phone
  // and learns of the star only through the world.
  const otherPhone = await browser.newContext({ baseURL: world.origin, viewport: page.viewportSize() })
  const other = await otherPhone.newPage()
  await openTask(other, world)
  await openModels(other)
  // One row now and two after the star: the count further down means something only because of
  // this one.
  await expect(model(other, 'Grok 4')).toHaveCount(1)

  await configure(page, 'Grok 4')
  await page.getByText('High', { exact: true }).click()
  await expect(page.getByText('Settings saved')).toBeVisible()
  await page.getByText('Save this configuration as a favorite').click()
  await expect(page.getByText('Saved · tap to remove')).toBeVisible()

  await expect(model(other, 'Grok 4')).toHaveCount(2)
  await model(other, 'Grok 4').first().click()
  await other.getByText('Continue', { exact: true }).click()
  await expect(sheet(other)).toHaveCount(0)
  // The effort was chosen on the first phone alone, so "high" in this answer shows that the star
  // carried it over.
  await expectAgentSays(other, 'Model: grok-4', 'From: xAI', 'Agent: Pi', 'Effort: high')
  await otherPhone.close()
})

test('one row for a model that agents name differently: switching its agent sends the other name, and lasts', async ({
  page,
  world,
}) => {
  await openTask(page, world)
  await openModels(page)
  await expect(model(page, 'Grok 4')).toHaveAccessibleName(/Pi/)
  await configure(page, 'Grok 4')
  await page.getByRole('radio', { name: 'Codex' }).click()
  await expect(page.getByText('Settings saved')).toBeVisible()
  // Closing the sheet and reloading shows that the chosen agent was kept, and not just held by the
  // open sheet.
  await close(page)
  await page.reload()
  await openModels(page)
  await expect(model(page, 'Grok 4')).toHaveAccessibleName(/Codex/)
  await model(page, 'Grok 4').click()
  await page.getByText('Continue', { exact: true }).click()
  // The same row now sends xai/grok-4, where Pi was given grok-4 in the test above.
  await expectAgentSays(page, 'Model: xai/grok-4', 'Agent: Codex')
})

test('a change that the computer refuses leaves everything as it was, and says why', async ({ page, world }) => {
  const { control } = world
  const [desk] = await control.computers()
  const deviceId = desk?.deviceId as string
  await openTask(page, world)
  await openModels(page)
  await expect(model(page, 'Sonnet 5')).toHaveAttribute('aria-selected', 'true')
  // Only the next call is refused, which is why the second tap on the same model further down
  // succeeds.
  await control.refuseNextCall(deviceId, 'tamber:set-model')
  // This favorite is added on the computer while the sheet is open. Undoing the refused model
  // change must not undo it too, so its two rows are checked after the error.
  await control.changeFavorite(deviceId, {
    kind: 'add',
    item: { providerId: 'deepseek', modelId: 'deepseek-v5', agent: 'pi' },
  })
  await model(page, 'Haiku 5').click()
  await expect(sheet(page).getByText('That did not work. Try again.')).toBeVisible()
  await expect(model(page, 'Sonnet 5')).toHaveAttribute('aria-selected', 'true')
  await expect(model(page, 'DeepSeek V5')).toHaveCount(2)
  await model(page, 'Haiku 5').click()
  await expect(sheet(page)).toHaveCount(0)
  await composerInput(page).click()
  await expect(pill(page)).toHaveText('Haiku 5')
  await expectAgentSays(page, 'Model: haiku-5')
})

test('a computer that dies in the middle of a change: a sentence says so, and on its return all say the same', async ({
  page,
  browser,
  world,
}) => {
  const { control } = world
  const [desk] = await control.computers()
  const deviceId = desk?.deviceId as string
  await openTask(page, world)
  await openModels(page)
  await expect(model(page, 'Sonnet 5')).toHaveAttribute('aria-selected', 'true')
  // Expects the sheet to be open with a change under way, since the sentence is looked for there.
  // The computer is started again before returning, so that the next steps can ask it.
  const expectDeath = async () => {
    await control.stopComputer(deviceId)
    await expect(sheet(page).getByText('The computer is offline. Try again once it is connected.')).toBeVisible()
    await control.startComputer(deviceId)
  }
  // Closes the sheet to reach the composer, so the sheet has to be opened again before the next
  // change.
  const expectEverywhere = async (name: string, id: string) => {
    await expect(model(page, name)).toHaveAttribute('aria-selected', 'true')
    await close(page)
    await expectAgentSays(page, `Model: ${id}`)
    await composerInput(page).click()
    await expect(pill(page)).toHaveText(name)
  }
  // It never heard of the change, and must not hear of it later.
  await control.hangComputer(deviceId, 60_000)
  await model(page, 'Haiku 5').click()
  await expectDeath()
  await expectEverywhere('Sonnet 5', 'sonnet-5')

  // It made the change, as another phone sees, and could not say so any more.
  const otherPhone = await browser.newContext({ baseURL: world.origin, viewport: page.viewportSize() })
  const other = await otherPhone.newPage()
  await openTask(other, world)
  // The other phone's pill has to be in view already, as it is the witness for the change below.
  await composerInput(other).click()
  await openModels(page)
  await control.hangAfterNextCall(deviceId, 'tamber:set-model')
  await model(page, 'Haiku 5').click()
  // Stopping the computer before this would leave open whether the change had been made at all.
  await expect(pill(other)).toHaveText('Haiku 5')
  await otherPhone.close()
  await expectDeath()
  await expectEverywhere('Haiku 5', 'haiku-5')
})

test('a model of the other computer runs there; switched off its rows go, switched on they return with their star', async ({
  page,
  world,
}) => {
  const { control } = world
  // Found by its name, because this test needs the computer that offers Qwen Coder 4 and not
  // simply the first in the list.
  const { deviceId: studio } = await control.computer('Studio Mini')
  await openTask(page, world)
  await openModels(page)
  await configure(page, 'Qwen Coder 4')
  await page.getByText('Save this configuration as a favorite').click()
  await expect(page.getByText('Saved · tap to remove')).toBeVisible()
  await page.getByTestId('session.modelSheet.back').click()
  await expect(model(page, 'Qwen Coder 4')).toHaveCount(2)
  await control.stopComputer(studio)
  // Both rows must go, the starred one too, and the two that return below show that the star
  // outlasted the stop.
  await expect(model(page, 'Qwen Coder 4')).toHaveCount(0)
  await control.startComputer(studio)
  await expect(model(page, 'Qwen Coder 4')).toHaveCount(2)

  await model(page, 'Qwen Coder 4').last().click()
  // The model belongs to another computer than the task, so the move has to be confirmed before
  // the sheet closes.
  await expect(page.getByText('Run the agent on “Studio Mini” instead?')).toBeVisible()
  await page.getByText('Run it there', { exact: true }).click()
  await expect(sheet(page)).toHaveCount(0)
  await expectAgentSays(page, 'Model: qwen-coder-4', 'On: Studio Mini')
})

test('an older computer tells of neither providers nor favorites, and its model can be changed all the same', async ({
  page,
  world,
}) => {
  const { control } = world
  const [desk] = await control.computers()
  const deviceId = desk?.deviceId as string
  // The channels are closed before the task is opened, so the app gets no answer from them from
  // the start.
  await control.closeChannels(deviceId, [
    ...['tamber:provider:list', 'tamber:model-favorites:get', 'tamber:model-favorites:apply'],
  ])
  await openTask(page, world)
  await openModels(page)
  // Looks for the name anywhere in the label, whereas model() would insist on a comma right after
  // it.
  await sheet(page)
    .getByRole('button', { name: /Haiku 5/ })
    .click()
  await expect(sheet(page)).toHaveCount(0)
  await expectAgentSays(page, 'Model: haiku-5')
})
