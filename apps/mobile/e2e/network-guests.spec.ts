/*
 * Plays two people in one shared task, from the invitation to its end. A second world is started
 * as a relay beside the test's own, and its computer shares the task. The owner's page joins that
 * relay, turns on encryption, opens the task and copies an invitation to the clipboard; its text
 * is then typed into the guest's page. From there both pages look at the same conversation, so
 * what one sends is awaited on the other.
 */
import type { Page } from '@playwright/test'
import { send, shownMessages } from './conversation'
import { askToJoin, encryptConnections, letIn } from './joined-relay'
import { pickPhotos } from './photos'
import { passSignIn, signInByEmail } from './sign-in'
import { startWorld } from './start-world'
import { expect, test } from './world'

const TASK = 'Explain the watering rules'

async function openSharing(page: Page): Promise<void> {
  await page.getByTestId('session.controlsToggle').filter({ visible: true }).click()
  await page.getByTestId('session.menu.sharing').click()
}

test('Grace joins a task in Ada’s own network, works in it with her, and is out when Ada ends that', async ({
  page,
  world,
  browser,
}) => {
  // Started here rather than by a fixture, so the `finally` below has to end it, also when a step
  // fails.
  const relay = await startWorld({}, ['--relay-for', 'ada', '--cloud', world.origin])
  // A browser context of its own keeps cookies and storage apart, so both accounts stay signed in
  // at the same time.
  const graces = await (await browser.newContext({ baseURL: world.origin })).newPage()
  try {
    // Needed before `readText` further down, which reads the invitation from the clipboard.
    await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
    const [computer] = await relay.control.computers()
    await relay.control.shareTask({ deviceId: computer?.deviceId ?? '', title: TASK })
    await signInByEmail(page, world)
    await askToJoin(page, relay)
    await letIn(page, relay)
    await page.goto('/')
    await encryptConnections(page)
    await page.getByRole('button', { name: new RegExp(`^${TASK}`) }).click()
    await openSharing(page)
    await page.getByTestId('sharedTask.invite').click()
    await expect(page.getByTestId('sharedTask.notice')).toBeVisible()
    const invitation = await page.evaluate(() => navigator.clipboard.readText())
    await page.goBack()

    await graces.goto('/')
    await passSignIn(graces, world, 'grace@example.com')
    await graces.getByRole('button', { name: 'Personal account' }).click()
    await expect(graces.getByTestId('devices.screen')).toBeVisible()
    await graces.goto('/shared-session')
    await graces.getByTestId('sharedTask.join').click()
    await graces.getByTestId('sharedTask.invitationInput').fill(invitation)
    await graces.getByTestId('sharedTask.joinAction').click()
    await graces.getByTestId('sharedTask.joinedList').getByRole('button').first().click()
    await send(graces, 'Grace asks about moss')
    await expect(shownMessages(graces).getByText('Grace asks about moss')).toBeVisible()
    await pickPhotos(graces, 1)
    await send(graces, 'Which plant?')
    await expect(shownMessages(graces).getByText('I have what you sent')).toBeVisible()

    await expect(shownMessages(page).getByTestId('message.sharedAuthor').first()).toContainText('Grace Hopper')
    await send(page, 'Ada answers at once')
    await expect(shownMessages(graces).getByText('Ada answers at once')).toBeVisible()
    await openSharing(page)
    await expect(page.getByTestId('sharedTask.people')).toContainText('Grace Hopper')
    // A guest who reloads lands in the same task and can send without the invitation being entered
    // again.
    await graces.reload()
    await send(graces, 'Grace is back')
    await page.goto('/shared-session?mode=manage')
    await expect(page.getByTestId('sharedTask.ownedList')).toContainText('1')
    await page.screenshot({ path: '/tmp/guests-owned.png' })
    await page.getByTestId('sharedTask.closeAll').click()
    await page.getByTestId('sharedTask.confirmAccept').click()
    // Grace's page is not reloaded after the sharing is closed: the end has to reach the page she
    // has open.
    await expect(graces.getByTestId('sharedTask.ended')).toBeVisible()
  } finally {
    await relay.end()
  }
})
