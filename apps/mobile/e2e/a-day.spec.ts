/*
 * Plays longer stretches of use in a browser: a first start, a computer that falls silent, a
 * locked phone, a change of account, a folded tablet and a lost network. The tests act on `page`
 * as the user does, while `world.control` changes accounts, computers and the relay behind the
 * app's back. Messages are followed in two places: `onTheirWay` finds those still pending, `said`
 * the bubbles of the conversation. A message that got through has left the first and stands once,
 * in its order, in the second.
 */
import type { Page } from '@playwright/test'
import { composerInput } from './composer-input'
import { send, shownMessages } from './conversation'
import { untilKept } from './kept-on-device'
import { expectTopAt, restingTop } from './place-on-screen'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

/**
 * The title is anchored at the start only, so `Which photos` also finds a row whose name goes on
 * after it. It becomes part of a pattern: characters such as `?` or `(` in a title would need
 * escaping.
 */
const task = (page: Page, title: string) => page.getByRole('button', { name: new RegExp(`^${title}`) })
const said = (page: Page) => shownMessages(page).getByTestId('message.userBubble')
const onTheirWay = (page: Page) => page.getByTestId('message.pendingSend').filter({ visible: true })
const back = (page: Page) => page.getByRole('button', { name: 'Back', exact: true }).click()

test('from the first start to the first answer, with a computer that is connected meanwhile', async ({
  page,
  world,
}) => {
  const { control } = world
  const mary = await control.addPerson({ name: 'Mary', email: 'mary@example.com' })
  await signInByEmail(page, world, 'mary@example.com')
  await expect(page.getByTestId('home.empty')).toContainText('Turn on remote control')
  const { deviceId } = await control.addComputer({ accountId: mary.id, name: "Mary's Laptop" })
  // The computer is known now but may not be controlled, so home stays empty and gives another
  // reason.
  await control.setPresence(deviceId, { remoteControlEnabled: false })
  await expect(page.getByTestId('home.empty')).toContainText('Remote control is off')
  await control.setPresence(deviceId, { remoteControlEnabled: true })
  await task(page, 'Explain the watering rules').click()
  await send(page, 'Say hello')
  await expect(shownMessages(page).getByText('It holds:')).toBeVisible()
})

test('a computer that no longer answers holds up no other, and gets everything in order when it is back', async ({
  page,
  world,
}) => {
  const { control } = world
  // Past the relay it would still be heard.
  await page.addInitScript(() => Reflect.deleteProperty(window, 'RTCPeerConnection'))
  const names = ['Attic', 'Desk', 'Laptop']
  const { computers } = await control.addPerson({ name: 'Mary', email: 'mary@example.com', computers: names })
  // The first computer returned is taken for the attic, so `addPerson` has to keep the order of
  // `names`.
  const attic = computers[0]?.deviceId as string
  await signInByEmail(page, world, 'mary@example.com')
  // Two of the three computers have this task. The watering task must exist once, on the attic
  // computer, because a click on a locator with two matches fails.
  await expect(task(page, 'Which photos')).toHaveCount(2)
  await task(page, 'Explain the watering rules').click()
  await expect(said(page)).toHaveCount(1)

  // Only the attic computer falls silent. `clearFaults` ends that below; the minute is not meant
  // to run out first.
  await control.silenceRelay(60_000, attic)
  await send(page, 'Say one')
  await send(page, 'Say two')
  await expect(page.getByTestId('pendingSend.status.sending')).toHaveCount(2)
  await back(page)
  await task(page, 'Which photos').first().click()
  await send(page, 'Say hello')
  await expect(shownMessages(page).getByText('It holds:')).toBeVisible()
  await back(page)

  await task(page, 'Explain the watering rules').click()
  // Both messages must have outlived leaving the task and working in another one.
  await expect(onTheirWay(page)).toHaveCount(2)
  await control.clearFaults()
  await control.restartComputer(attic)
  await expect(onTheirWay(page)).toHaveCount(0)
  // A list compares number and order as well, so a message that was delivered twice fails here
  // too.
  await expect(said(page)).toHaveText([/^How does/, 'Say one', 'Say two'])
})

test('what the computer refused can be sent again, and the next one waits for that', async ({ page, world }) => {
  await signInByEmail(page, world)
  await task(page, 'Explain the watering rules').click()
  await expect(said(page)).toHaveCount(1)
  // Each computer refuses one such call, so the test need not know which of them holds the task.
  for (const { deviceId } of await world.control.computers())
    await world.control.refuseNextCall(deviceId, 'tamber:input:enqueue')
  await send(page, 'Say one')
  await send(page, 'Say two')
  // The first message was refused and offers another try. The second must not overtake it, though
  // nothing refused the second itself.
  await expect(onTheirWay(page)).toContainText(['Send again', 'Waiting its turn'])
  await page.getByTestId('pendingSend.retry').click()
  await expect(onTheirWay(page)).toHaveCount(0)
  await expect(said(page)).toHaveText([/^How does/, 'Say one', 'Say two'])
})

test.describe('over lunch', () => {
  test.use({ agentPace: '2' })
  test('a task goes on while the phone is locked, and is all there where reading stopped', async ({ page, world }) => {
    // Freezing a page is a DevTools command, and Playwright opens such a session only in Chromium.
    const phone = await page.context().newCDPSession(page)
    /** A locked phone runs nothing and is out of reach. */
    const lockFor = async (ms: number) => {
      // Redefining the property fires no event, so the event is sent by hand. Without
      // `configurable` the second call, which sets another value, would throw.
      const look = (state: string) =>
        page.evaluate((visibility) => {
          Object.defineProperty(document, 'visibilityState', { configurable: true, value: visibility })
          document.dispatchEvent(new Event('visibilitychange'))
        }, state)
      // The page has to hear that it is hidden before it freezes, since it runs no handlers
      // afterwards. On the way back it must be active again before `look` can run in it.
      await look('hidden')
      await phone.send('Page.setWebLifecycleState', { state: 'frozen' })
      await world.control.takeRelayAway(ms)
      // This wait runs in the test, because timers in the frozen page stand still.
      await new Promise((resolve) => setTimeout(resolve, ms))
      await phone.send('Page.setWebLifecycleState', { state: 'active' })
      await look('visible')
    }
    await signInByEmail(page, world)
    await task(page, 'Explain the watering rules').click()
    await send(page, 'A slow answer, please')
    await send(page, 'Say hello')
    await expect(shownMessages(page).getByText(/^2 of/)).toBeVisible()
    const question = shownMessages(page).getByText('How does the diary decide')
    await expect(question).not.toBeInViewport()
    // With the agents held, the conversation does not grow while the reading place is found and
    // measured.
    await world.control.holdAgents()
    await shownMessages(page).hover()
    await page.mouse.wheel(0, -5_000)
    await expect(question).toBeInViewport()
    const place = await restingTop(question)
    await expect(page.getByRole('button', { name: 'Go to the end' })).toBeVisible()
    await world.control.letAgentsGoOn()

    // Two absences in a row: the second begins without waiting for what the first return has set
    // going.
    await lockFor(1_500)
    await lockFor(3_000)
    await expect(page.getByRole('button', { name: 'New messages: go to the end' })).toBeVisible()
    await expectTopAt(question, place)
    // Attached is enough: the answer lies below, and scrolling to it would lose the place that is
    // checked.
    await expect(shownMessages(page).getByText('It holds:')).toBeAttached()
    // Comparing the whole list shows a missing part, a doubled one and a wrong order alike.
    const parts = (await shownMessages(page).innerText()).match(/\d of 6/g)
    expect(parts).toEqual(['1 of 6', '2 of 6', '3 of 6', '4 of 6', '5 of 6', '6 of 6'])
    // Checked once more, because the first check could pass before the last parts had arrived
    // above or below the question.
    await expectTopAt(question, place)
    // The computer came back later than the phone: that is no trouble any more.
    await expect(page.getByTestId('connection.banner')).toHaveCount(0)
  })
})

test('each account has drafts and messages on their way of its own', async ({ page, world }) => {
  const { control } = world
  const mary = { name: 'Mary', email: 'mary@example.com', computers: ["Mary's Laptop"] }
  await control.addPerson(mary)
  const leave = page.getByRole('button', { name: 'Leave account' })
  // Playwright runs this handler when the button turns up in the way of a step, so the steps below
  // need not know whether the app asks.
  await page.addLocatorHandler(leave, () => leave.click())
  const openAccounts = async () => {
    await page.getByTestId('home.chromeMenu').click()
    await page.getByTestId('menu.accounts').click()
  }
  await signInByEmail(page, world)
  await task(page, 'Explain the watering rules').click()
  await expect(said(page)).toHaveCount(1)
  const { deviceId: computer } = await control.computer("Ada's Workstation")
  // With its computer stopped, the message stays on the phone as `waiting`; in the test with the
  // silent relay it was `sending`.
  await control.stopComputer(computer)
  await send(page, 'Say one')
  await expect(page.getByTestId('pendingSend.status.waiting')).toBeVisible()
  // Typed but not sent: Ada leaves a draft behind as well as a pending message.
  await composerInput(page).fill('Not for Mary')
  await back(page)

  await openAccounts()
  await page.getByTestId('accountSwitcher.addAccount').click()
  await page.getByRole('button', { name: 'Use a password' }).click()
  await page.getByTestId('login.usernameInput').fill(mary.email)
  await page.getByRole('button', { name: 'Continue' }).click()
  await page.getByTestId('login.passwordInput').fill('sandbox')
  await page.getByTestId('login.submitButton').click()
  await page.getByTestId('login.consentAgree').click()
  await expect(page.getByTestId('home.taskList')).toContainText("Mary's Laptop")
  // Ada's message could be delivered from now on, while Mary is the one signed in. Both have a
  // task with this title, so a mix-up would show in Mary's bubbles or in her composer.
  await control.startComputer(computer)
  await task(page, 'Explain the watering rules').click()
  await expect(said(page)).toHaveText([/^How does/])
  await expect(composerInput(page)).toHaveText('')
  await back(page)

  await openAccounts()
  await page.getByRole('button', { name: 'Ada Lovelace, ada@example.com' }).click()
  await expect(page.getByTestId('home.taskList')).toContainText("Ada's Workstation")
  await task(page, 'Explain the watering rules').click()
  await expect(composerInput(page)).toHaveText('Not for Mary')
  // Back in Ada's account the message goes out without another tap, and the draft is still unsent.
  await expect(onTheirWay(page)).toHaveCount(0)
  await expect(said(page)).toHaveText([/^How does/, 'Say one'])
})

test('a tablet is unfolded and folded over a task: text, reading place and open sheet stay', async ({
  page,
  world,
}) => {
  const widths = [840, 1280, 412]
  const turnTo = (width: number) => page.setViewportSize({ width, height: 915 })
  await signInByEmail(page, world)
  await task(page, 'Walk through all beds').click()
  await expect(shownMessages(page).getByText('Bed 90 is fine.')).toBeVisible()
  await shownMessages(page).hover()
  await page.mouse.wheel(0, -1_500)
  await expect(shownMessages(page).getByText('Bed 90 is fine.')).not.toBeInViewport()
  // The composer is focused once, and `keyboard.type` writes wherever the focus is. Text typed
  // after a change of width therefore arrives only if focus and caret have survived it; `fill`
  // would hide their loss.
  await composerInput(page).click()
  await page.keyboard.type('What about')
  const question = shownMessages(page).getByText('What about bed 84?')
  await expect(question).toBeInViewport()
  const place = await restingTop(question)
  for (const width of widths) {
    await turnTo(width)
    // At 840 and 1280 the list stands beside the task, so one is visible; at 412 the task has the
    // window to itself and the count is 0.
    await expect(page.getByTestId('home.taskList').filter({ visible: true })).toHaveCount(width > 800 ? 1 : 0)
    await page.keyboard.type(` ${width}`)
    await expectTopAt(question, place)
  }
  await expect(composerInput(page)).toHaveText('What about 840 1280 412')

  await page.getByTestId('session.controlsToggle').click()
  await page.getByTestId('session.menu.model').click()
  for (const width of widths) {
    await turnTo(width)
    // A ratio of 1 asks for the whole entry inside the window, so a sheet that is cut off after
    // folding fails.
    await expect(page.getByText('Haiku 5')).toBeInViewport({ ratio: 1 })
  }
})

test('without a network tasks can be read, found and answered', async ({ page, context, world }) => {
  await signInByEmail(page, world)
  await task(page, 'Explain the watering rules').click()
  const answer = shownMessages(page).getByText('Plants it does not know get three days.')
  await expect(answer).toBeVisible()
  await back(page)
  // The answer must be stored before the network goes, since after the reload the device is the
  // only source for it.
  await untilKept(page, 'files', 'Plants it does not know')
  // By its list, home finds the task again.
  await untilKept(page, 'key-value', 'three days')
  // Both routes read this flag at each new request or socket, so one assignment below opens the
  // way again.
  let isOffline = true
  await context.route(/\/api\//, (route) => (isOffline ? route.abort() : route.continue()))
  await context.routeWebSocket(/./, (socket) => void (isOffline ? socket.close() : socket.connectToServer()))
  // Playwright routes only sockets that are opened after the call, so the reload is what brings
  // the app's socket under the flag.
  await page.reload()
  await page.getByTestId('home.searchButton').click()
  await page.getByTestId('home.searchInput').fill('three days')
  await page.getByTestId('home.searchSessionRow').click()
  await expect(answer).toBeVisible()
  // The browser itself says so only now: the page came from the network too.
  await context.setOffline(true)
  await send(page, 'Say hello')
  await expect(onTheirWay(page)).toContainText('Goes out when you are back online')
  // The notice stays as long as this lasts: it must not lie over what was said first.
  const notice = page.getByTestId('connection.banner').filter({ visible: true })
  // Gives the gap in pixels between the notice and the first bubble: a notice at 60 with a height
  // of 40 and a bubble at 112 leave 12. If either is missing the result is `NaN`, which is not
  // above 0, so the poll goes on.
  const room = async () => {
    const [above, first] = await Promise.all([notice.boundingBox(), said(page).first().boundingBox()])
    return above && first ? first.y - above.y - above.height : Number.NaN
  }
  await expect.poll(room).toBeGreaterThan(0)
  // The flag changes first: an app that reconnects as soon as the browser is online would
  // otherwise still be turned away.
  isOffline = false
  await context.setOffline(false)
  await expect(shownMessages(page).getByText('It holds:')).toBeVisible()
})
