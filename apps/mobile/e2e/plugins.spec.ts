/*
 * Plays conversations in which a plugin or the agent needs something from the person: a sign-in, a
 * login form, a card's buttons, a mail draft, a tap on a picture. Each test begins with askFor,
 * whose text decides what the sandbox brings up, and then works on what appears among the
 * messages. world.control takes the computer away or makes it refuse in mid-course. Where the
 * screen alone would not prove the result, the tests read the mails in the computer's sent-mail
 * folder.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from '@playwright/test'
import { send, shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { expect, test, type World } from './world'

/**
 * Signs in, opens the first conversation by the start of its title and sends `text` there. Callers
 * go straight on to what that text brings up, so they depend on this conversation staying open.
 */
async function askFor(page: Page, world: World, text: string) {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await send(page, text)
}
const alert = (page: Page) => page.getByRole('alertdialog')

test('a plugin’s sign-in outlives a minute in the browser', async ({ page, world, context }) => {
  await askFor(page, world, '$calendar')
  await page.getByRole('button', { name: 'Sign in to the calendar' }).click()
  await page.getByTestId('plugins.setup.submit').click()
  // Read before Open is tapped: the code stands in the app's dialog but is needed on the
  // provider's page.
  const code = (await alert(page).innerText()).match(/[A-Z0-9]{4}-[A-Z0-9]{4}/)?.[0] ?? ''
  const opening = context.waitForEvent('page')
  await alert(page).getByRole('button', { name: 'Open' }).click()
  const provider = await opening
  await provider.getByLabel('Code').fill(code)
  // Longer than the app keeps its connection while it is out of sight.
  await provider.waitForTimeout(6_000)
  await provider.getByRole('button', { name: 'Allow' }).click()
  await expect(provider.getByText('You are signed in')).toBeVisible()
  await provider.close()
  // The sign-in was finished while the app was out of sight, so this count shows that the app
  // learned of it after coming back.
  await expect(page.getByText('1 of 2 done').first()).toBeVisible()
  // The next step uses the same submit button, so the first form has to be gone before the second
  // is filled in.
  await expect(page.getByTestId('plugins.setup.form')).toBeHidden()

  await page.getByRole('button', { name: 'Say where the garden is' }).click()
  await page.getByTestId('plugins.setup.secret').fill('Lisbon')
  await page.getByTestId('plugins.setup.submit').click()
  await expect(shownMessages(page).getByText('The calendar is connected.')).toBeVisible()
})

test('a login form on the computer is filled in here, and keeps what was typed when its page has moved on', async ({
  page,
  world,
}) => {
  await askFor(page, world, 'Open the login form late')
  await page.getByTestId('interaction.inputHandoff.answer').click()
  await page.getByLabel('User name').fill('ada')
  await page.getByLabel('Password').fill('moss and fern')
  await page.getByTestId('interaction.inputHandoff.continue').click()
  await expect(page.getByTestId('interaction.inputHandoff.error')).toContainText('moved on')
  await expect(page.getByLabel('Password')).toHaveValue('moss and fern')
  // The same values go out again without being retyped, and this time the form moves on to the
  // code.
  await page.getByTestId('interaction.inputHandoff.continue').click()
  await page.getByLabel('Code from your e-mail').fill('204800')
  await page.getByTestId('interaction.inputHandoff.continue').click()
  await expect(shownMessages(page).getByText('I am signed in to the seed shop.')).toBeVisible()
})

test('the buttons of a plugin’s card work, say so while the computer is away, and work again', async ({
  page,
  world,
}) => {
  await askFor(page, world, 'Show me the valve')
  const card = page.getByTestId('message.pluginResultCard').filter({ visible: true })
  await card.getByLabel('Litres').fill('25')
  await card.getByRole('button', { name: 'Open the valve' }).click()
  await expect(card).toContainText('until 25 litres have run')
  await card.getByRole('button', { name: 'Leave a note' }).click()
  await card.getByTestId('plugins.card.prompt').fill('For the fern')
  await card.getByRole('button', { name: 'Send' }).click()
  await expect(card).toContainText('For the fern')

  const [{ deviceId = '' } = {}] = await world.control.computers()
  await world.control.stopComputer(deviceId)
  // The notice follows the computer's state by itself: nobody touches the card between stopping
  // and starting.
  await expect(card.getByTestId('plugins.card.notice')).toBeVisible()
  await world.control.startComputer(deviceId)
  await expect(card.getByTestId('plugins.card.notice')).toBeHidden()
  await world.control.refuseNextCall(deviceId, 'tamber:remote-resources:invoke', '"close"')
  const close = card.getByRole('button', { name: 'Close the valve' })
  await close.click()
  // The first tap meets the refusal. The button has to become usable again, with a notice beside
  // it, or the second tap below could not succeed.
  await expect(close).toBeEnabled()
  await expect(card.getByTestId('plugins.card.notice')).toBeVisible()
  await close.click()
  await expect(card).toContainText('The valve is closed.')
  await expect(card.getByTestId('plugins.card.notice')).toBeHidden()
})

test('a small app works in the conversation, and its hostile twin reaches nothing', async ({ page, world }) => {
  await askFor(page, world, 'Show the small app')
  await page.getByTestId('mcpApp.open').click()
  const app = page.frameLocator('[data-testid="mcpApp.frame"] iframe').frameLocator('iframe')
  await expect(app.locator('#shown')).toHaveText('40 litres an hour')
  await app.locator('#flow').fill('65')
  await expect(app.locator('#shown')).toHaveText('65 litres an hour')

  await send(page, 'Show the hostile small app')
  await page.getByTestId('mcpApp.open').click()
  // An earlier app was opened in this conversation too, so the twin's frame is taken as the last
  // one.
  const frame = page.getByTestId('mcpApp.frame').last().locator('iframe').contentFrame()
  const twin = frame.frameLocator('iframe').locator('#found')
  // All five attempts must be listed as out of reach, with nothing before, between or after them
  // but "done". One that got through, or one that never ran, breaks the match.
  await expect(twin.filter({ hasText: 'done' })).toHaveText(/^(?:[a-z ]+: out of reach){5}done$/)
})

test('one word of a mail is corrected and sent at once; nothing else in it changes', async ({ page, world }) => {
  await askFor(page, world, 'Draft a mail to Fern')
  const card = page.getByTestId('message.pluginResultCard').filter({ visible: true })
  const word = page.frameLocator('[data-testid="plugins.mail.body"] iframe').getByText('Monday')
  // getByText picks the smallest element around the word, so only its content is replaced. The
  // locator searches for "Monday" and finds nothing there afterwards.
  await word.fill('Friday')
  await card.getByRole('button', { name: 'Send mail' }).click()
  await card.getByRole('button', { name: 'Send now' }).click()
  // The status is awaited before the folder is read, because reading files does not retry the way
  // expect on a locator does.
  await expect(card.getByTestId('plugins.mail.status')).toHaveText('The mail is sent.')
  const [computer] = await world.control.computers()
  const folder = join(computer?.workFolder ?? '', 'sent-mail')
  const sent = readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8'))
  // One file means the mail went out once.
  expect(sent).toHaveLength(1)
  // The raw markup is compared, with its entity, line break and indentation, so a mail that looks
  // the same but was written out anew would fail.
  expect(sent[0]).toContain(
    '<b>Dear&nbsp;Fern,</b></td></tr>\n  <tr><td>the seeds come on <i>Friday</i>.</td></tr></table>',
  )
})

test('a tap on the picture of a code lands where it was made', async ({ page, world }) => {
  await askFor(page, world, 'Show me the code picture')
  await page.getByTestId('interaction.inputHandoff.answer').click()
  const code = page.getByTestId('interaction.inputHandoff.qr.code')
  await expect(page.getByRole('button', { name: 'Open seeds.example' })).toBeEnabled()
  // The position counts in pixels from the picture's top left corner. On a square of 280, 70 is 25
  // % across and 210 is 75 % down, which is what the agent has to report.
  await code.click({ position: { x: 70, y: 210 } })
  await expect(shownMessages(page).getByText('25 % from the left and 75 % from the top')).toBeVisible()
})

test('a plugin asks back before it floods the beds, and hears the answer', async ({ page, world }) => {
  await askFor(page, world, 'Show me the valve')
  const card = page.getByTestId('message.pluginResultCard').filter({ visible: true })
  // 25 litres open the valve without a question in the test of the card's buttons; 600 make the
  // plugin ask first.
  await card.getByLabel('Litres').fill('600')
  await card.getByRole('button', { name: 'Open the valve' }).click()
  await expect(card.getByTestId('plugins.card.question')).toContainText('600 litres flood two beds.')
  await card.getByRole('button', { name: 'Leave it closed' }).click()
  await expect(card.getByTestId('plugins.card.question')).toBeHidden()
  await expect(card).toContainText('The valve is closed.')
})

test('a mail takes a file along, and its recipients and pictures show before it leaves', async ({ page, world }) => {
  await askFor(page, world, 'Draft a mail to Fern')
  const card = page.getByTestId('message.pluginResultCard').filter({ visible: true })
  await expect(card.getByRole('button', { name: /^To: Fern Green/ })).toBeVisible()
  await expect(page.frameLocator('[data-testid="plugins.mail.body"] iframe').getByRole('img')).toHaveJSProperty(
    'complete',
    true,
  )
  // The wait is set up before the tap, since the chooser's event is not repeated for a late
  // listener.
  const choosing = page.waitForEvent('filechooser')
  await card.getByTestId('plugins.mail.attach').click()
  await (await choosing).setFiles({ name: 'seeds.txt', mimeType: 'text/plain', buffer: Buffer.from('48 bags') })
  await expect(card.getByTestId('plugins.mail.attachment')).toContainText('seeds.txt')
  // Removing the file again leaves the mail without an attachment for the rest of the test.
  await card.getByRole('button', { name: /^Remove: seeds/ }).click()
  await expect(card.getByTestId('plugins.mail.attachment')).toHaveCount(0)

  // What is written while the computer is away goes along once it is back.
  const [computer] = await world.control.computers()
  await world.control.stopComputer(computer?.deviceId ?? '')
  await expect(card.getByTestId('plugins.card.notice')).toBeVisible()
  // Typed while the computer is stopped, so it can learn of the new subject only after the start
  // below.
  await card.getByTestId('plugins.card.field.subject').fill('Six bags of seeds')
  await world.control.startComputer(computer?.deviceId ?? '')
  await card.getByRole('button', { name: 'Send mail' }).click()
  await card.getByRole('button', { name: 'Send now' }).click()
  await expect(card.getByTestId('plugins.mail.status')).toHaveText('The mail is sent.')
  // The subject must be in the mail on disk: the card would show it even if the computer had never
  // received it.
  const [sent = ''] = readdirSync(join(computer?.workFolder ?? '', 'sent-mail'))
  expect(readFileSync(join(computer?.workFolder ?? '', 'sent-mail', sent), 'utf8')).toContain('Six bags of seeds')

  // The card asks for it: whoever has seen it and leaves is done with the task.
  await page.goBack()
  await expect(page.getByText('Archived “')).toBeVisible()
})
