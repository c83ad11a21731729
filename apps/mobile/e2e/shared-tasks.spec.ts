/*
 * Ada and Grace work with one shared task from separate browsers, and what one does is checked on
 * the other's page. Most tests begin with shareGracesTask, which gives the link, and with
 * passSignIn on the page the link opened. They follow the guest through joining, writing, leaving
 * and the end of sharing, also with the network or the owner's computer gone. The last test is
 * about a lent model provider instead and needs no link.
 */
import type { Browser, Page } from '@playwright/test'
import { composerInput } from './composer-input'
import { send, shownMessages } from './conversation'
import { pickPhotos } from './photos'
import { passSignIn, signInByEmail } from './sign-in'
import { expect, test, type World } from './world'

const TASK = 'Explain the watering rules'

/**
 * Gives back the computer as well as the link, as one test stops and starts it later.
 */
async function shareGracesTask({ control }: World) {
  const laptop = (await control.computers()).find(({ accountId }) => accountId === 'grace')
  const deviceId = laptop?.deviceId ?? ''
  return { deviceId, ...(await control.shareTask({ deviceId, title: TASK })) }
}
/**
 * A new context has its own storage, so Grace can be signed in beside Ada.
 */
const inAnotherBrowser = async (browser: Browser, world: World): Promise<Page> =>
  (await browser.newContext({ baseURL: world.origin })).newPage()

/** The page itself still comes; everything behind it is out of reach. */
async function withoutNetwork(page: Page) {
  await page.context().route(/\/api\//, (route) => route.abort())
  // Routes catch sockets opened from now on, so the page has to be loaded again for the cut to be
  // complete.
  await page.context().routeWebSocket(/./, (socket) => void socket.close())
}

async function openSharing(page: Page) {
  await page.getByTestId('session.controlsToggle').filter({ visible: true }).click()
  await page.getByTestId('session.menu.sharing').click()
}

test('two people work in one task, until its owner ends that', async ({ page, world, browser }) => {
  const { path } = await shareGracesTask(world)
  await page.goto(path)
  await passSignIn(page, world, 'ada@example.com')
  await expect(shownMessages(page)).toBeVisible()
  // The invitation travels behind the # and must not stay in the address once Ada has joined.
  expect(page.url()).not.toContain('#')

  const graces = await inAnotherBrowser(browser, world)
  await graces.goto('/')
  await passSignIn(graces, world, 'grace@example.com')
  // Grace's task is looked for under her personal account, which has to be chosen first.
  await graces.getByRole('button', { name: 'Personal account' }).click()
  await graces.getByRole('button', { name: new RegExp(`^${TASK}`) }).click()

  await send(page, 'Ada asks about moss')
  await expect(shownMessages(graces).getByText('Ada asks about moss')).toBeVisible()
  await expect(shownMessages(graces).getByTestId('message.sharedAuthor')).toContainText('Ada Lovelace')
  await send(graces, 'Grace answers at once')
  await expect(shownMessages(page).getByText('Grace answers at once')).toBeVisible()
  await expect(shownMessages(page).getByTestId('message.sharedAuthor').last()).toContainText('Grace Hopper')
  // Others' messages are headed with their name, one's own are not: Ada's page has Grace's heading
  // once and none for Ada.
  await expect(shownMessages(page).getByRole('heading', { name: 'Grace Hopper said' })).toHaveCount(1)
  await expect(shownMessages(page).getByRole('heading', { name: 'Ada Lovelace said' })).toHaveCount(0)

  // A guest changes only what is their own, and nothing about how the agent works.
  await world.control.holdAgents()
  // The agents are held, so this message keeps the agent busy and the next two have to wait.
  await send(graces, 'The agent is at this')
  await expect(shownMessages(page).getByText('The agent is at this')).toBeVisible()
  await send(graces, 'Grace waits')
  await send(page, 'Ada waits')
  const waiting = (text: string) => shownMessages(page).getByTestId('message.pendingSend').filter({ hasText: text })
  await expect(waiting('Grace waits')).toContainText('Grace Hopper')
  // Both waiting messages stand on Ada's page, but the menu belongs to her own alone.
  const menuOf = (text: string) => waiting(text).getByRole('button', { name: 'Waiting its turn' })
  await expect(menuOf('Ada waits')).toBeVisible()
  await expect(menuOf('Grace waits')).toHaveCount(0)
  // As a guest Ada gets no choice of model, and a double click on the title opens no menu for her.
  await expect(page.getByTestId('session.modelPill').filter({ visible: true })).toHaveCount(0)
  await page.getByTestId('session.title').filter({ visible: true }).dblclick()
  await expect(page.getByTestId('session.menuSheet')).toHaveCount(0)

  await openSharing(graces)
  await expect(graces.getByTestId('sharedTask.people')).toContainText('Ada Lovelace')
  await graces.getByTestId('sharedTask.close').click()
  await graces.getByTestId('sharedTask.confirmAccept').click()
  await expect(graces.getByTestId('sharedTask.notShared')).toBeVisible()
  // Ada's page learns of the end without a reload or a click of hers.
  await expect(page.getByTestId('sharedTask.ended')).toBeVisible()
  await page.getByTestId('sharedTask.returnToTasks').click()
  await expect(page.getByTestId('devices.screen')).toBeVisible()
  // Ada has a task with the same title. One match means that her own is still listed and Grace's
  // is gone.
  const adasOwn = page.getByRole('button', { name: new RegExp(`^${TASK}`) })
  await expect(adasOwn).toHaveCount(1)
  await withoutNetwork(page)
  // With nothing reachable, the list comes from what the phone has kept, and the ended task must
  // not come back from there.
  await page.reload()
  await expect(adasOwn).toHaveCount(1)
})

test('a guest sends a photo, answers the agent, and reads on while the owner’s computer sleeps', async ({
  page,
  world,
  browser,
}) => {
  const { path, deviceId } = await shareGracesTask(world)
  await page.goto(path)
  await passSignIn(page, world, 'ada@example.com')
  await expect(shownMessages(page)).toBeVisible()
  await pickPhotos(page, 1)
  await send(page, 'Which plant?')
  await expect(shownMessages(page).getByText('I have what you sent')).toBeVisible()
  await send(page, 'Ask me something')
  // The agent waits for an answer, which the guest gives here in place of the owner.
  await page.getByTestId('interaction.ask.option.1').click()
  await page.getByTestId('interaction.ask.submit').click()
  const reply = /begins like this/
  await expect(shownMessages(page).getByText(reply)).toBeVisible()

  const graces = await inAnotherBrowser(browser, world)
  await graces.goto('/')
  await passSignIn(graces, world, 'grace@example.com')
  await graces.getByRole('button', { name: 'Personal account' }).click()
  await graces.getByRole('button', { name: new RegExp(`^${TASK}`) }).click()
  await expect(shownMessages(graces).getByText(reply)).toBeVisible()
  // The photo has to be loaded as a picture on both sides, not just named.
  for (const one of [page, graces])
    await expect(one.getByRole('button', { name: 'photo-1.jpg' }).locator('img[src^="blob:"]')).toBeVisible()

  // No number of times is given, so these requests fail until the faults are cleared. Together
  // with the stopped computer this puts the task out of reach.
  await world.control.faultHttp({ path: '/api/device-link/shared-tasks*', status: 504 })
  await world.control.stopComputer(deviceId)
  await page.reload()
  // After the reload the earlier answer must still be readable, though the computer that holds the
  // task is off.
  await expect(shownMessages(page).getByText(reply)).toBeVisible()
  await send(page, 'Written in the meantime')
  await world.control.clearFaults()
  await world.control.startComputer(deviceId)
  // The computer has to start and the kept message has to reach it before Grace can see it, hence
  // the longer wait.
  await expect(shownMessages(graces).getByText('Written in the meantime')).toBeVisible({ timeout: 30_000 })
})

test('who has left comes back with the same link; a link that leads nowhere says why', async ({ page, world }) => {
  const { path } = await shareGracesTask(world)
  await page.goto(path)
  await passSignIn(page, world, 'ada@example.com')
  await expect(shownMessages(page)).toBeVisible()
  await page.getByTestId('session.controlsToggle').filter({ visible: true }).click()
  await page.getByTestId('session.menu.leave').click()
  await page.getByTestId('sharedTask.confirmAccept').click()
  await expect(page.getByTestId('devices.screen')).toBeVisible()
  // Leaving does not use up the link: the same path lets Ada in again without a new invitation.
  await page.goto(path)
  await expect(shownMessages(page)).toBeVisible()

  const desk = (await world.control.computers()).find(({ accountId }) => accountId === 'ada')
  // Here Ada shares from her own computer and then follows her own link.
  const own = await world.control.shareTask({ deviceId: desk?.deviceId ?? '', title: TASK })
  await page.goto(own.path)
  await expect(page.getByText('This is your own task.')).toBeVisible()
  // Going to an address that differs only behind the # would not load the page anew, so the way
  // leads over the home page.
  await page.goto('/')
  // An invitation of 43 times the letter x, which no share has given out.
  await page.goto(`/shared-task/join#${'x'.repeat(43)}`)
  await expect(page.getByText('This invitation is no longer valid.')).toBeVisible()
})

test('a provider that Grace lends stands in Ada’s model list, and cannot be chosen while it is paused', async ({
  page,
  world,
}) => {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: new RegExp(`^${TASK}`) }).click()
  await composerInput(page).click()
  const openModels = () => page.getByTestId('session.modelPill').filter({ visible: true }).click()
  // Found by the beginning of its name, as more text follows the comma.
  const polar = page.getByTestId('session.modelSheet').getByRole('button', { name: /^Polar 3, / })
  await openModels()
  await page.getByPlaceholder(/Search/).fill('Polar')
  await expect(polar).toBeVisible()
  await expect(page.getByTestId('session.modelSheet')).toContainText('Grace')
  // The lender is shown by name, but her address stays hidden from Ada.
  await expect(page.getByTestId('session.modelSheet')).not.toContainText('grace@example.com')
  // The sheet stays open meanwhile, so the entry has to go, and later return, without being asked
  // for again.
  await world.control.pauseShares('grace', true)
  await expect(polar).toHaveCount(0)
  await world.control.pauseShares('grace', false)
  await expect(polar).toBeVisible()
})
