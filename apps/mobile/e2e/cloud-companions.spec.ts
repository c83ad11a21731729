/*
 * Follows companions through their computer going off and through a move to another computer, with
 * failures placed in the middle of that move. The tests first bring a talk to the point where a
 * target can be chosen, then install the failure, and only then choose the target. Whether the
 * move worked is read from the page: its address, the companion's test id under the new device,
 * and the messages that came along. Two tests leave the app halfway by loading a blank page and
 * look at what it makes of this at its next start.
 */
import type { Page } from '@playwright/test'
import { composerInput } from './composer-input'
import { send, shownMessages } from './conversation'
import { pickPhotos } from './photos'
import { signInByEmail } from './sign-in'
import { expect, test, type World } from './world'

/** The service moves the companion, and says so to nobody. Resolves once that has happened. */
async function loseAnswerToMove(page: Page): Promise<() => Promise<void>> {
  // The empty function is a placeholder. A promise runs its executor at once, so the real resolver
  // is in place before the route below can be hit.
  let lost = () => {}
  const isLost = new Promise<void>((resolve) => {
    lost = resolve
  })
  await page.route(/\/v1\/actors\/[^/]+$/, async (route) => {
    // Reads and other requests to the same address go on as usual; the PATCH alone loses its
    // answer.
    if (route.request().method() !== 'PATCH') return route.fallback()
    // The order matters: the request is first carried out by the service, and then the page gets a
    // broken connection instead of the result. Aborting without the fetch would test a move that
    // did not happen.
    await route.fetch()
    await route.abort('connectionreset')
    lost()
  })
  // Gives a function and not the promise itself. An async function that returned the promise would
  // wait for it, and the caller would hang here, since it starts the move only after this has
  // returned.
  return () => isLost
}

/** Moss, whose home is off, with a message on its way there. */
async function writeToMossWhoseHomeIsOff(page: Page, { control }: World, text: string, photos = 0) {
  const { deviceId: home } = await control.computer("Ada's Workstation")
  const { deviceId: studio } = await control.computer('Studio Mini')
  await page.getByTestId(`home.teammatesStrip.bot.${home}.moss`).click()
  await expect(shownMessages(page).getByText('Everything from before last spring.')).toBeVisible()
  // The home stops only after the old message is on screen, so the phone already holds the talk
  // that is later expected at the new home.
  await control.stopComputer(home)
  if (photos > 0) await pickPhotos(page, photos)
  await send(page, text)
  // The offer comes after the message has waited a while, hence the longer timeout.
  await page.getByTestId('cloudHome.unreachable.switch').click({ timeout: 30_000 })
  await expect(page.getByText('They lie in the tin on the upper shelf.')).toBeVisible()
  await page.getByTestId('cloudCompanion.switch').click()
  // Choosing the target is handed back undone, so that a test can put its route, fault or hanging
  // computer in place first.
  return { home, studio, moveThere: () => page.getByTestId(`cloudCompanion.target.${studio}`).click() }
}

test('a computer goes off: its companions are away, the one of the cloud is not', async ({ page, world }) => {
  await signInByEmail(page, world)
  const [{ deviceId = '' } = {}] = await world.control.computers()
  const teammate = (id: string) => page.getByTestId(`home.teammatesStrip.bot.${deviceId}.${id}`)
  await expect(teammate('moss')).toBeVisible()
  await world.control.stopComputer(deviceId)
  // Fern's change shows that the phone has heard of the stop. Checked before that, Moss's plain
  // name would prove nothing. The string 'Moss' must match the whole name, so an added "offline"
  // would fail.
  await expect(teammate('fern')).toHaveAccessibleName(/offline/)
  await expect(teammate('moss')).toHaveAccessibleName('Moss')
})

test('a home is off: after a while the waiting message offers the move, and goes along although its answer is lost', async ({
  page,
  world,
}) => {
  await signInByEmail(page, world)
  const { studio, moveThere } = await writeToMossWhoseHomeIsOff(page, world, 'Which ones do we sow first?')
  await loseAnswerToMove(page)
  await moveThere()
  await expect(page).toHaveURL(new RegExp(`/sessions/.*deviceId=${studio}`), { timeout: 30_000 })
  await expect(shownMessages(page).getByText('Everything from before last spring.')).toBeVisible()
  // Exactly one: a message sent again after the lost answer must not stand there twice.
  await expect(shownMessages(page).getByText('Which ones do we sow first?')).toHaveCount(1)
  await expect(page.getByText('Which ones do we sow first?').last()).toBeVisible()
})

test('the app dies during a move: at its next start it says where the companion lives', async ({ page, world }) => {
  await signInByEmail(page, world)
  const { studio, moveThere } = await writeToMossWhoseHomeIsOff(page, world, 'Are you there?')
  await world.control.faultHttp({ path: '/v1/actors', status: 503 })
  const isLost = await loseAnswerToMove(page)
  await moveThere()
  // Without this wait the app could be gone before the service has carried out the move, and the
  // next start would have nothing to report.
  await isLost()
  await expect(page.getByTestId('cloudCompanion.news')).toContainText('Moss is moving to Studio Mini')
  await page.goto('about:blank')
  // Cleared while the app is away, so the fault lasts through the whole first run and the next
  // start meets a service that answers.
  await world.control.clearFaults()
  await page.goto('/')
  const told = page.getByRole('alertdialog', { name: 'Moss' })
  await expect(told).toContainText('Moss lives on Studio Mini now.', { timeout: 20_000 })
  await told.getByRole('button').click()
  await expect(page.getByTestId(`home.teammatesStrip.bot.${studio}.moss`)).toBeVisible()
})

test('a photo for a companion follows it to its new home, also when the app dies before that has answered', async ({
  page,
  world,
}) => {
  const { control } = world
  await signInByEmail(page, world)
  const { studio, moveThere } = await writeToMossWhoseHomeIsOff(page, world, 'What grows here?', 1)
  // The new home hangs from before the move until the app has gone, so it cannot answer the first
  // run. The 0 further down lets it go on before the second start.
  await control.hangComputer(studio, 86_400_000)
  // Listening begins before the click, because an answer that came earlier would be missed.
  // Waiting for its body to finish then makes sure that the move is settled before the app is
  // left.
  const answer = page.waitForResponse((response) => response.request().method() === 'PATCH')
  await moveThere()
  await (await answer).finished()
  await expect(page.getByTestId('cloudCompanion.news')).toContainText('Moss is moving to Studio Mini')
  await page.goto('about:blank')
  await control.hangComputer(studio, 0)
  await page.goto('/')
  await page.getByTestId(`home.teammatesStrip.bot.${studio}.moss`).click()
  await expect(shownMessages(page)).toContainText('What grows here?')
  await expect(shownMessages(page)).toContainText('photo-1.jpg: a picture')
})

test('a companion at work is asked about, and moves once it has finished; an old home says what it lacks', async ({
  page,
  world,
}) => {
  const { control } = world
  const { deviceId: home } = await control.computer("Ada's Workstation")
  const { deviceId: studio } = await control.computer('Studio Mini')
  const openMove = async () => {
    await page.getByTestId('companion.identity').click()
    await page.getByTestId('companion.glance.computer.switch').click()
  }
  await signInByEmail(page, world)
  await page.getByTestId(`home.teammatesStrip.bot.${home}.moss`).click()
  await expect(shownMessages(page).getByText('Everything from before last spring.')).toBeVisible()
  // With level 1 the sheet says that the home is too old. Level 4 is set again before the real
  // move, which needs a home that can take part.
  await control.setCompanionLevel(home, 1)
  await openMove()
  await expect(page.getByTestId('cloudHome.sheet')).toContainText('too old')
  await page.keyboard.press('Escape')
  await control.setCompanionLevel(home, 4)

  // Agents are held before the message goes out, so Moss is still at work when the move is asked
  // for. They are let go only after the waiting move has been announced.
  await control.holdAgents()
  await send(page, 'Count the beans')
  // Filled in but not sent: this draft has to turn up in the composer at the new home.
  await composerInput(page).fill('And the peas')
  await openMove()
  await page.getByTestId(`cloudHome.target.${studio}`).click()
  await page.getByRole('button', { name: 'Move', exact: true }).click()
  await page.getByRole('button', { name: 'Wait, then move' }).click()
  await expect(page.getByText('Moss is moving to Studio Mini…')).toBeVisible()
  await control.letAgentsGoOn()
  await expect(page).toHaveURL(new RegExp(`/sessions/.*deviceId=${studio}`), { timeout: 30_000 })
  await expect(shownMessages(page).getByText('Count the beans')).toBeVisible()
  await expect(composerInput(page)).toHaveText('And the peas')
})
