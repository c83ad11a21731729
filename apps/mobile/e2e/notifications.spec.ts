/*
 * Tests when the app puts up a system notification and where a click on it leads. No real desktop
 * is involved: the helpers read the list from the service worker's registration, send the worker a
 * click event of their own, and pretend that a tab is hidden. Tests that involve an agent hold it
 * until the tab looks away, so that its question comes at a moment when the user is not looking.
 * The last one repeats this with a computer behind a relay of its own.
 */
import type { BrowserContext, Page } from '@playwright/test'
import { composerInput } from './composer-input'
import { askToJoin, letIn, openRelaySettings } from './joined-relay'
import { signInByEmail } from './sign-in'
import { startWorld } from './start-world'
import { expect, test } from './world'

// Granted beforehand, so that no permission prompt of the browser stands in the way.
test.use({ permissions: ['notifications'] })

const GARDEN_CLUB = '5d2f7c18-3b64-4e0a-9c71-0f8e6a2d4b93'

/** What stands in the system's list, as this browser keeps it. */
const shownNotifications = (page: Page) =>
  page.evaluate(async () => {
    // Without a registration the result is an empty list, so a poll simply goes on until the
    // worker is there.
    const registration = await navigator.serviceWorker.getRegistration()
    const shown = (await registration?.getNotifications()) ?? []
    return shown.map(({ title, body }) => `${title}: ${body}`)
  })

/** As a click on the first one of the list does. */
async function clickNotification(context: BrowserContext): Promise<void> {
  // Another one of the same kind waits for shares.
  for (const worker of context.serviceWorkers())
    await worker.evaluate(async () => {
      // This function runs inside the service worker, whose globals the page's types do not
      // describe; the cast names just the three that are used.
      const scope = globalThis as unknown as {
        registration: { getNotifications(): Promise<unknown[]> }
        NotificationEvent: new (name: string, init: object) => Event
        dispatchEvent(event: Event): void
      }
      const [notification] = await scope.registration.getNotifications()
      // The event carries the real notification from the list, so the worker's handler sees what
      // it would get from a true click. A worker with an empty list is passed over.
      if (notification) scope.dispatchEvent(new scope.NotificationEvent('notificationclick', { notification }))
    })
}

/** The user turns to another tab, or comes back. */
const lookAway = (page: Page, isAway: boolean) =>
  page.evaluate((away) => {
    // `configurable` lets a later call replace the getter; without it, looking back after looking
    // away would throw.
    Object.defineProperty(document, 'visibilityState', { configurable: true, get: () => (away ? 'hidden' : 'visible') })
    document.dispatchEvent(new Event('visibilitychange'))
  }, isAway)

/**
 * Starts on home and returns there, so a test can go on to open a task directly.
 */
async function switchNotificationsOn(page: Page): Promise<void> {
  await page.getByTestId('home.chromeMenu').click()
  await page.getByTestId('menu.settings').click()
  await expect(page.getByTestId('settings.notifications')).toContainText('as long as a tab with the app is open')
  await page.getByTestId('settings.notifications.enabled').click()
  await expect(page.getByTestId('settings.notifications.preview')).toBeVisible()
  await page.getByTestId('settings.backButton').click()
}

async function ask(page: Page, text: string): Promise<void> {
  await composerInput(page).fill(text)
  await page.getByTestId('composer.send').click()
}

test('a task that waits calls the user from another tab, once, and a click leads to it', async ({
  page,
  context,
  world,
}) => {
  await signInByEmail(page, world)
  await switchNotificationsOn(page)
  // A second tab of the same context shares its service worker and storage. Two tabs that each
  // raised a notification would show up as a longer list below.
  const second = await context.newPage()
  await second.goto('/')
  await expect(second.getByTestId('devices.screen')).toBeVisible()
  await lookAway(second, true)

  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  // Whoever looks at the task needs no notification.
  await ask(page, 'Please run the tests')
  await expect(page.getByTestId('interaction.panel')).toBeVisible()
  await page.getByRole('button', { name: /^Allow once/ }).click()
  await expect(page.getByTestId('message.agentBubble').last()).toContainText('All tests pass.')
  expect(await shownNotifications(page)).toEqual([])

  // Without the hold, the agent could ask its question before the tab has looked away, and no
  // notification would be due.
  await world.control.holdAgents()
  await ask(page, 'Please run the tests')
  // Shows that the message has arrived and the agent is at work before the user turns away.
  await expect(page.getByText('Thinking').last()).toBeVisible({ timeout: 30_000 })
  await lookAway(page, true)
  await world.control.letAgentsGoOn()
  // An exact comparison: a second entry would fail it as much as a missing one.
  await expect.poll(() => shownNotifications(page)).toEqual(['Explain the watering rules: Waits for you'])
  await page.getByTestId('session.backButton').click()
  await lookAway(page, false)
  await clickNotification(context)
  // Either tab may be the one that the click brings to the task, so both are searched.
  const reached = async () =>
    (await Promise.all([page, second].map((tab) => tab.getByTestId('interaction.panel').count()))).some(Boolean)
  await expect.poll(reached).toBe(true)
  expect(await shownNotifications(page)).toEqual([])
})

test('a group calls the user who looks elsewhere, and a click leads to the message', async ({
  page,
  context,
  world,
}) => {
  await signInByEmail(page, world)
  await switchNotificationsOn(page)
  await lookAway(page, true)
  await world.control.sayInGroup({ groupId: GARDEN_CLUB, from: 'grace', text: 'Frost tonight!' })
  await expect.poll(() => shownNotifications(page)).toEqual(['Garden Club: Grace Hopper: Frost tonight!'])
  await lookAway(page, false)
  await clickNotification(context)
  const message = page.getByTestId(/^botGroup\.message\./).filter({ hasText: 'Frost tonight!' })
  await expect(message).toBeVisible()
  // Whoever reads along needs no notification.
  await world.control.sayInGroup({ groupId: GARDEN_CLUB, from: 'grace', text: 'Cover the beans' })
  await expect(page.getByText('Cover the beans')).toBeVisible()
  // Read after the message is visible, so the empty list is not merely a message that has yet to
  // arrive.
  expect(await shownNotifications(page)).toEqual([])
})

test('a computer of Ada’s own network calls her when she looks elsewhere', async ({ page, context, world }) => {
  const relay = await startWorld({}, ['--relay-for', 'ada'])
  try {
    await signInByEmail(page, world)
    await switchNotificationsOn(page)
    await expect(page.getByTestId('devices.screen')).toBeVisible()
    await askToJoin(page, relay)
    await letIn(page, relay)
    await page.goto('/')
    await openRelaySettings(page)
    // Waiting begins before the switch is pressed, since a quick response could otherwise pass
    // unnoticed.
    const registered = page.waitForResponse(
      (response) => response.request().method() === 'PUT' && response.url().endsWith('/api/skein/push-token'),
    )
    await page.getByTestId('settings.skein.enabled.switch').click()
    // The agent must not ask before the relay has answered the registration, or there might be
    // nobody to notify.
    await registered
    await page.getByTestId('settings.backButton').click()
    await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
    // Goes to the relay's own control, because the task opened here runs there and not in the
    // test's world.
    await relay.control.holdAgents()
    await ask(page, 'Please run the tests')
    await expect(page.getByText('Thinking').last()).toBeVisible({ timeout: 30_000 })
    await lookAway(page, true)
    await relay.control.letAgentsGoOn()
    await expect.poll(() => shownNotifications(page)).toEqual(['Explain the watering rules: Waits for you'])
    await lookAway(page, false)
    await clickNotification(context)
    await expect(page.getByTestId('interaction.panel')).toBeVisible()
  } finally {
    await relay.end()
  }
})
