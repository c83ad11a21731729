/*
 * Plays groups from end to end: bots that ask, work and carry out plans, invitations, settings,
 * threads, pictures, and what survives a lost answer or a lost network. One person acts on the
 * given page; where a second one is needed, she gets a browser context of her own or speaks
 * through the world's control. Faults are also set up through that control or a route, ahead of
 * the action they are meant to hit. The checks then mostly count messages or groups, since a
 * repeated request must not leave a second one.
 */
import { readFile } from 'node:fs/promises'
import type { Browser, Page } from '@playwright/test'
import { composerInput } from './composer-input'
import { send } from './conversation'
import { passSignIn, signInByEmail } from './sign-in'
import { expect, test, type World } from './world'

const GARDEN_CLUB = '5d2f7c18-3b64-4e0a-9c71-0f8e6a2d4b93'
/**
 * Matches part of a message, so a short text can find several: "Row 15" would also match "Row
 * 150". Give enough of the text to mean one message.
 */
const said = (page: Page, text: string) => page.getByTestId(/^botGroup\.message\./).filter({ hasText: text })
const MESSAGES = `/v1/conversations/${GARDEN_CLUB}/messages`

async function openGardenClub(page: Page): Promise<void> {
  await page.getByTestId(`home.teammatesStrip.group..${GARDEN_CLUB}`).click()
  await expect(said(page, 'Who is here on Saturday?')).toBeVisible()
}

/** Grace in a browser of her own, at `path`. */
async function graceAt(browser: Browser, world: World, path: string): Promise<Page> {
  // A new context shares no cookies or storage with the first page, so two people can be signed in
  // at once. It does not take over the address of the given page either, hence the baseURL.
  const page = await (await browser.newContext({ baseURL: world.origin })).newPage()
  await page.goto('/')
  await passSignIn(page, world, 'grace@example.com')
  await page.getByText('Personal account').click()
  // Waits for the screen behind the sign-in, so that going to the path does not interrupt it.
  await expect(page.getByTestId('devices.screen')).toBeVisible()
  await page.goto(path)
  return page
}

async function mention(page: Page, name: string, text: string): Promise<void> {
  await composerInput(page).pressSequentially(`@${name.slice(0, 2)}`)
  await page.getByTestId('botGroup.mentionRow').filter({ hasText: name }).click()
  // Typed key by key, because fill would replace the whole content and with it the mention just
  // chosen.
  await composerInput(page).pressSequentially(text)
  await page.getByRole('button', { name: 'Send', exact: true }).filter({ visible: true }).click()
}

test('a bot asks its owner alone and then answers everybody', async ({ page, world, browser }) => {
  await signInByEmail(page, world)
  await openGardenClub(page)
  const graces = await graceAt(browser, world, `/companions/groups/${GARDEN_CLUB}`)

  await mention(page, 'Fern', 'ask me what is thirsty')
  await expect(page.getByTestId('botGroup.speaking.status')).toHaveText('is waiting for you')
  await expect(graces.getByTestId('botGroup.speaking.status')).toHaveText('is waiting for their owner')
  // Checked after her status has changed, so the bot is known to have asked; an earlier zero could
  // just mean that the question was still on its way.
  await expect(graces.getByText('Which of these shall I look at?')).toHaveCount(0)
  await page.getByText('README.md', { exact: true }).click()
  await page.getByRole('button', { name: 'Send answer' }).click()
  for (const screen of [page, graces]) {
    // The work has to be gone first; only then is the last message the finished answer, on both
    // screens.
    await expect(screen.getByTestId('botGroup.work')).toHaveCount(0)
    await expect(screen.getByTestId(/^botGroup\.message\./).last()).toContainText('Fern')
  }
})

test('stopping one’s own work leaves the bots of others at theirs', async ({ page, world }) => {
  const { control } = world
  await signInByEmail(page, world)
  await openGardenClub(page)
  // Held agents cannot finish, so both bots are still at work when the count of two is checked and
  // the stop is pressed.
  await control.holdAgents()
  await control.sayInGroup({ groupId: GARDEN_CLUB, from: 'grace', text: '@Basil how are the seeds?' })
  await mention(page, 'Fern', 'and the beans?')
  await expect(page.getByTestId('botGroup.speaking')).toHaveCount(2)
  await page.getByTestId('botGroup.work.stop').click()
  await page.getByText('Only what I asked for').click()
  await expect(page.getByTestId('botGroup.speaking')).toHaveCount(1)
  await expect(page.getByTestId('botGroup.speaking')).toContainText('Basil')
  // The remaining bot can only finish after this, and the work area goes away with it.
  await control.letAgentsGoOn()
  await expect(page.getByTestId('botGroup.work')).toHaveCount(0)
})

test('killed between a post and its answer, the app has it once; without network it is read and written', async ({
  page,
  context,
  world,
}) => {
  const { control } = world
  await signInByEmail(page, world)
  await openGardenClub(page)
  // The service takes the message, but the app never hears so. This happens once, so a second
  // attempt gets its answer.
  await control.faultHttp({ path: MESSAGES, method: 'POST', losesAnswer: true, times: 1 })
  await send(page, 'The shed key hangs by the door')
  await expect(said(page, 'The shed key')).toBeVisible()
  // Leaving for an empty page ends the app while its post is still without an answer.
  await page.goto('about:blank')
  // With 150 newer messages the key message lies far above what the group shows on opening, so it
  // has to be found by scrolling back.
  await control.sayInGroup({ groupId: GARDEN_CLUB, from: 'grace', text: 'Row', times: 150 })
  await page.goto(`/companions/groups/${GARDEN_CLUB}`)
  await expect(said(page, 'Row 150')).toBeVisible()
  await expect(page.getByText('Sending…')).toHaveCount(0)
  // The wheel acts on what is under the pointer, so the pointer has to be over the messages first.
  await said(page, 'Row 150').hover()
  // How many turns of the wheel are needed depends on how older messages load, so scrolling and
  // looking repeat together. The short timeout makes a miss scroll again soon. Exactly one match
  // is wanted: none means lost, two means posted twice.
  await expect(async () => {
    await page.mouse.wheel(0, -3_000)
    await expect(said(page, 'The shed key')).toHaveCount(1, { timeout: 300 })
  }).toPass()

  await context.setOffline(true)
  await send(page, 'Written in the cellar')
  await expect(page.getByText('Goes out once you’re online')).toBeVisible()
  await context.setOffline(false)
  // The notice goes away once the message is out, and the count after it shows that it went out
  // once.
  await expect(page.getByText('Goes out once you’re online')).toHaveCount(0)
  await expect(said(page, 'Written in the cellar')).toHaveCount(1)
})

test('a plan is started, a step goes to another bot, and a failed one is tried again', async ({ page, world }) => {
  await signInByEmail(page, world)
  await openGardenClub(page)
  await mention(page, 'Fern', 'make a risky plan for Saturday')
  await expect(page.getByTestId('botGroup.plan.proposed')).toBeVisible()
  const steps = page.getByTestId('botGroup.plan.step')
  await expect(steps.first()).toContainText('Fern')
  // A step is handed over while the plan is only proposed: the click opens the choice of bots, and
  // the same step then carries the new name.
  await steps.first().click()
  await page.getByRole('dialog').getByText('Basil', { exact: true }).click()
  await expect(steps.first()).toContainText('Basil')
  await page.getByTestId('botGroup.plan.start').click()
  // The first Continue leads to the step that fails; after the second try another Continue brings
  // the plan to its end.
  await page.getByRole('button', { name: 'Continue' }).click()
  await page.getByRole('button', { name: 'Try this step again' }).click()
  await page.getByRole('button', { name: 'Continue' }).click()
  await expect(page.getByTestId('botGroup.plan')).toContainText('All done')
})

test('Grace joins once by a link whose first answer was lost, and a revoked link says so', async ({
  page,
  world,
  browser,
}) => {
  const { control } = world
  const laptop = (await control.computers()).find(({ accountId }) => accountId === 'ada')
  const bots = [{ name: 'Fern', owner: 'ada', deviceId: laptop?.deviceId ?? '' }]
  const { groupId } = await control.addGroup({ name: 'Balcony', people: ['ada'], bots })
  await signInByEmail(page, world)
  await page.goto(`/companions/groups/${groupId}`)
  // Needs the settings to be open, and returns the text of the link as shown.
  const invite = async () => {
    await page.getByText('Invite people with a link').click()
    return page.getByTestId('botGroup.settings.inviteLink').innerText()
  }
  await page.getByTestId('botGroup.settingsButton').click()
  const link = await invite()

  // Only the path is used, and it is opened at the origin of this world, whatever host the link
  // names.
  const graces = await graceAt(browser, world, new URL(link).pathname)
  await expect(graces.getByTestId('groupInvite.name')).toHaveText('Balcony')
  // The service has let her in, and its answer is lost.
  await graces.route(
    '**/invite-links/accept',
    async (route) => {
      // Fetching first lets the service carry out the request; aborting afterwards looks like a
      // network failure to the app. Aborting alone would test a request that never arrived. With
      // times set to 1, the second try passes untouched.
      await route.fetch()
      await route.abort()
    },
    { times: 1 },
  )
  await graces.getByTestId('groupInvite.primary').click()
  await graces.getByRole('button', { name: 'Join again' }).click()
  await expect(graces.getByTestId('botGroup.settingsButton')).toBeVisible()
  // Her joining may be told as a message or as a notice, so both are counted together; joining
  // twice would make two.
  await expect(said(graces, 'joined the group').or(graces.getByTestId('botGroup.notice'))).toHaveCount(1)

  await page.getByTestId('botGroup.settings.revokeInvite').click()
  await expect(page.getByText('The link no longer works.')).toBeVisible()
  await graces.goto(new URL(link).pathname)
  await expect(graces.getByTestId('groupInvite.state')).toHaveText('The invitation no longer works')
})

test('two people change the settings at once; who is removed keeps only what they had not sent', async ({
  page,
  world,
  browser,
}) => {
  const { control } = world
  const { groupId } = await control.addGroup({ name: 'Balcony', people: ['ada', 'grace'] })
  await signInByEmail(page, world)
  await page.goto(`/companions/groups/${groupId}`)
  await page.getByTestId('botGroup.settingsButton').click()
  await page.getByRole('button', { name: 'Options for Grace Hopper' }).click()
  await page.getByText('Make admin').click()
  await expect(page.getByText('Admin', { exact: true })).toBeVisible()
  const graces = await graceAt(browser, world, `/companions/groups/${groupId}`)
  await graces.getByTestId('botGroup.settingsButton').click()
  // Opens the form and fills one field without saving, so that two forms can be open at the same
  // time.
  const edit = async (screen: Page, field: string, text: string) => {
    await screen.getByTestId('botGroup.settings.editAbout').click()
    await screen.getByTestId(`botGroup.settings.${field}`).fill(text)
  }
  // Both forms are open before either is saved, so each still holds the old value of the other's
  // field. If a save sent the whole form, the later one would put "Balcony" back; the name and
  // topic are therefore checked together at the end.
  await edit(graces, 'name', 'Roof garden')
  await edit(page, 'topic', 'What grows up there')
  await graces.getByRole('button', { name: 'Save' }).click()
  // Attached is enough here, as the open form may cover the name. Waiting for it makes sure that
  // the first save has arrived before the second goes out.
  await expect(page.getByText('Roof garden').first()).toBeAttached()
  await page.getByRole('button', { name: 'Save' }).click()
  await expect(graces.getByTestId('botGroup.settings.about')).toContainText('What grows up there')
  await page.keyboard.press('Escape')
  await expect(page.getByRole('button', { name: /^Roof garden, What grows up there/ })).toBeVisible()
  // Left as a draft on purpose: after the removal it is the one thing that must still be readable.
  await composerInput(page).fill('Not sent yet')
  await control.removeFromGroup(groupId, 'ada')
  await expect(page.getByTestId('botGroup.missing')).toContainText('Not sent yet')
  await page.goto('/')
  await expect(page.getByTestId(`home.teammatesStrip.group..${groupId}`)).toHaveCount(0)
})

test('a group whose creation lost its answer exists once, and opens', async ({ page, world }) => {
  const { control } = world
  await signInByEmail(page, world)
  await page.getByTestId('home.teammates.menu').click()
  const [laptop] = (await control.computers()).filter(({ accountId }) => accountId === 'ada')
  await page.getByTestId(`menu.group:${laptop?.deviceId}`).click()
  await page.getByTestId('botGroup.create.name').fill('Compost')
  for (const bot of ['Fern', 'Moss']) await page.getByTestId('botGroup.create.bots').getByText(bot).click()
  // Dragged away with something written in it, the sheet asks, and is back in its place when the user stays.
  const sheet = page.getByTestId('botGroup.create')
  const heightOf = async () => (await sheet.boundingBox())?.height
  const { y = 0, height } = (await sheet.boundingBox()) ?? {}
  // Takes hold 20 pixels below the top edge of the sheet and pulls it down in small steps, so the
  // page sees a drag and not a jump.
  await page.mouse.move(200, y + 20)
  await page.mouse.down()
  await page.mouse.move(200, 900, { steps: 20 })
  await page.mouse.up()
  await page.getByRole('button', { name: 'Cancel' }).click()
  // Polled, because the sheet may still be moving back when the question closes.
  await expect.poll(heightOf).toBe(height)
  // Set before the submit: the computer carries out the call that makes the group and then hangs,
  // so the group exists while the app gets no answer.
  await control.hangAfterNextCall(laptop?.deviceId ?? '', 'tamber:remote-resources:invoke')
  await page.getByTestId('botGroup.create.submit').click()
  // The message comes only when the app gives up waiting, hence the long timeout.
  await expect(page.getByTestId('botGroup.create').getByText(/Try again\.$/)).toBeVisible({ timeout: 60_000 })
  await control.restartComputer(laptop?.deviceId ?? '')
  // The same filled form is submitted again after the restart; the group from the first attempt
  // has to be opened, not doubled, as the count of one below shows.
  await page.getByTestId('botGroup.create.submit').click()
  await expect(page.getByTestId('botGroup.settingsButton')).toBeVisible()
  await page.getByTestId('botGroup.back').click()
  const compost = page.getByTestId(/^home\.teammatesStrip\.group/).filter({ hasText: 'Compost' })
  await expect(compost).toHaveCount(1)

  // Deleted, it takes its screen along.
  await compost.click()
  await page.getByTestId('botGroup.settingsButton').click()
  await page.getByTestId('botGroup.settings.delete').click()
  // The button that opens the question may carry the same name, so the last match is taken.
  await page.getByRole('button', { name: 'Delete group' }).last().click()
  await expect(page.getByTestId('botGroup.screen')).toHaveCount(0)
  await expect(compost).toHaveCount(0)
})

test('an earlier message is answered in a thread, and the way to its copy leads back into the group', async ({
  page,
  world,
}) => {
  const { groupId } = await world.control.addGroup({ name: 'Balcony', people: ['ada', 'grace'] })
  await signInByEmail(page, world)
  await page.getByTestId(`home.teammatesStrip.group..${groupId}`).click()
  for (const text of ['Who waters?', 'And who weeds?']) {
    await send(page, text)
    await expect(said(page, text)).toBeVisible()
  }
  // Both messages have to be accepted by the service before one of them can be answered.
  await expect(page.getByTestId('botGroup.pending')).toHaveCount(0)
  // The older of the two, so the thread does not start from the newest message.
  const question = said(page, 'Who waters?')
  await question.getByText('Who waters?').click()
  await question.getByRole('button', { name: 'More actions' }).click()
  await page.getByText('Reply in a thread').click()
  await expect(page.getByTestId('botGroup.thread.replies')).toBeVisible()
  await composerInput(page).fill('I do')
  // The reply goes to the thread and to the group as well; the link clicked next leads to that
  // copy.
  await page.getByTestId('botGroup.composer.alsoSendToMain').click()
  await send(page, 'I do, with @Grace Hopper')
  await page.getByTestId(/^botGroup\.thread\.shared\./).click()
  // The screen underneath can stay in the document, so only the visible copy counts.
  const copy = page.getByTestId('botGroup.thread.share').filter({ visible: true })
  await expect(copy).toContainText('I do')
  await copy.getByRole('link', { name: '@Grace Hopper' }).click()
  await expect(page.getByTestId('botGroup.mention.identity')).toContainText('Grace Hopper')
  await page.keyboard.press('Escape')
  await page.getByTestId('botGroup.back').filter({ visible: true }).click()
  // One step back from the copy has to leave the group altogether, with no thread or second group
  // screen in between.
  await expect(page.getByTestId('botGroup.screen')).toHaveCount(0)
})

test('ticked messages of a group are sent on as one picture', async ({ page, world }) => {
  const { groupId } = await world.control.addGroup({ name: 'Balcony', people: ['ada', 'grace'] })
  await signInByEmail(page, world)
  await page.getByTestId(`home.teammatesStrip.group..${groupId}`).click()
  for (const text of ['Who waters?', 'And who weeds?']) {
    await send(page, text)
    await expect(said(page, text)).toBeVisible()
  }
  await expect(page.getByTestId('botGroup.pending')).toHaveCount(0)
  await said(page, 'And who weeds?').getByRole('button', { name: 'More actions' }).click()
  await page.getByText('Share as image').click()
  const bar = page.getByTestId('session.shareImage.bar')
  await expect(bar).toContainText('Selected: 1')
  await page.getByRole('checkbox', { name: 'Select all' }).click()
  // Starts listening before the click and is awaited only after it; awaiting it here would wait
  // for a download nobody has asked for yet.
  const download = page.waitForEvent('download')
  await bar.getByRole('button', { name: 'Share' }).click()
  const png = await readFile(await (await download).path())
  // A PNG file begins with one byte that is not text, followed by the letters PNG, so bytes 1 to 3
  // are compared.
  expect(png.subarray(1, 4).toString()).toBe('PNG')
  await expect(bar).toBeHidden()
  await expect(composerInput(page)).toBeVisible()
})
