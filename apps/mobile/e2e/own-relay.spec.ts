/*
 * Takes a phone through its life with a relay: joining by link or by offer, working there, being
 * put out, and leaving. The `relay` fixture is a second world beside the one that Ada signs in to,
 * and `letIn` completes a join from the relay's side. Computers tell where the phone is connected:
 * `Home Computer` stands for the relay, `Workstation` for the time after it. Checks that something
 * did not happen follow a sign that the page or the other phone has got that far.
 */
import type { Page } from '@playwright/test'
import { send, shownMessages } from './conversation'
import { askToJoin, letIn, openRelaySettings, test } from './joined-relay'
import { passSignIn, signInByEmail } from './sign-in'
import { startWorld } from './start-world'
import { expect } from './world'

/** What is said of the connection; the screens behind the one in front stay in the page. */
const noticeOf = (page: Page) => page.getByTestId('connection.title').filter({ visible: true }).first()

test('Ada joins her relay, works there after a restart, and leaves it for her other computers', async ({
  page,
  world,
  relay,
}) => {
  await signInByEmail(page, world)
  await openRelaySettings(page)
  await page.getByTestId('settings.ownRelay.join').click()
  await page.getByTestId('relayJoin.linkInput').fill(await relay.control.createJoinLink())
  await page.getByTestId('relayJoin.continue').click()
  await expect(page.getByRole('heading', { name: 'Home relay' })).toBeVisible()
  await expect(page.getByTestId('relayJoin.address')).toHaveText(relay.origin)
  await page.getByTestId('relayJoin.join').click()
  await letIn(page, relay)

  // From here on the phone has to find the relay again from what it kept, without the link.
  await page.reload()
  await expect(page.getByText('Home Computer').first()).toBeVisible()
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await send(page, 'Water the basil')
  await expect(shownMessages(page)).toContainText('Water the basil')

  await page.goto('/')
  await openRelaySettings(page)
  await page.getByTestId('settings.ownRelay.leave').click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Leave relay' }).click()
  await expect(page.getByTestId('settings.ownRelay.active')).toBeHidden()
  await page.getByTestId('settings.backButton').click()
  // The other computer is awaited first, so that the list is known to be filled when `Home
  // Computer` is counted as gone.
  await expect(page.getByText('Workstation').first()).toBeVisible()
  await expect(page.getByText('Home Computer')).toHaveCount(0)
})

test('a web page that opens a relay’s link learns nothing of Ada until she taps, and waits for her sign-in', async ({
  page,
  world,
  relay,
}) => {
  // Gathers what the page sends to the relay from before the link is opened. A repeated request is
  // kept once, while one that differs in method, address, body or authorization is an entry of its
  // own.
  const heard = new Set<string>()
  const { host } = new URL(relay.origin)
  page.on('websocket', (socket) => socket.url().includes(host) && heard.add(socket.url()))
  page.on('request', (request) => {
    if (!request.url().startsWith(relay.origin)) return
    const said = [request.method(), request.url(), request.postData(), request.headers().authorization]
    // Empty parts are dropped, so a bare request reads `GET` and its address. A body or an
    // authorization header would lengthen the line and break the comparison further down.
    heard.add(said.filter(Boolean).join(' '))
  })
  const link = await relay.control.createJoinLink()
  await page.goto(link.replace('zephyn:/', ''))
  await expect(page.getByRole('heading', { name: 'Home relay' })).toBeVisible()
  // A plain string has to match the whole address, so nothing that followed the path in the link
  // may still stand there.
  await expect(page).toHaveURL('/relay-join')
  await page.getByRole('button', { name: 'Sign in to join' }).click()
  await passSignIn(page, world, 'ada@example.com')
  await expect(page.getByTestId('relayJoin.join')).toBeVisible()
  // Signed in but not yet joined: up to this point the relay may have seen one anonymous question
  // about itself and no pairing.
  expect([...heard]).toEqual([`GET ${relay.origin}/api/device-link/relay/info`])
  expect(await relay.control.pairings()).toEqual([])

  await page.getByTestId('relayJoin.join').click()
  await letIn(page, relay)
})

test('two phones follow one answer; the one that is put out says so and hears no more', async ({
  page,
  browser,
  world,
  relay,
}) => {
  // A context of its own shares no storage with the first page, so it acts as a second phone with
  // its own sign-in and pairing.
  const other = await (await browser.newContext({ baseURL: world.origin })).newPage()
  const ids: string[] = []
  for (const phone of [page, other]) {
    await signInByEmail(phone, world)
    await askToJoin(phone, relay)
    // Kept in the order of the loop: `ids[0]` belongs to `page` and `ids[1]` to `other`, which is
    // the one removed below.
    ids.push(await letIn(phone, relay))
    await phone.getByRole('button', { name: /^Explain the watering rules/ }).click()
  }
  await send(page, 'Water the basil')
  await expect(shownMessages(other)).toContainText('Water the basil')

  await relay.control.removeMember(ids[1] as string)
  await expect(noticeOf(other)).toContainText('The relay no longer accepts this phone')
  await send(page, 'Water the thyme')
  await expect(shownMessages(page)).toContainText('Water the thyme')
  // Asked once the first phone shows the message, so the other one would have had the chance to
  // get it too.
  await expect(shownMessages(other)).not.toContainText('Water the thyme')
  await other.reload()
  await expect(noticeOf(other)).toContainText('The relay no longer accepts this phone')
  await expect(shownMessages(other)).not.toContainText('Water the thyme')
})

test.describe('an older relay', () => {
  test.use({ relayOptions: ['--old-relay'] })

  test('with only encrypted connections allowed, a plain relay connects nothing until Ada switches that off', async ({
    page,
    world,
    relay,
  }) => {
    await signInByEmail(page, world)
    await askToJoin(page, relay)
    await letIn(page, relay)
    await expect(page.getByText('Home Computer').first()).toBeVisible()
    await page.evaluate(async () => {
      // Opened without a version, so an existing database keeps its own. The app has to have run
      // before, as it has here: a database newly made by this call would lack the `records` store,
      // and the transaction would fail.
      const opening = indexedDB.open('zephyn.key-value')
      await new Promise((resolve) => {
        opening.onsuccess = resolve
      })
      const writing = opening.result.transaction('records', 'readwrite')
      const choice = JSON.stringify({ version: 1, enabled: true, onlyEncrypted: true })
      writing.objectStore('records').put(choice, 'zephyn.mobile.skein.preferences.v1')
      await new Promise((resolve) => {
        // Waits for the whole transaction and not just for the `put`, so that the choice is stored
        // before the reload reads it.
        writing.oncomplete = resolve
      })
      opening.result.close()
    })
    await page.reload()
    // The locator looks anew on each use, so the same one serves for the notice here and for its
    // absence after the change in the settings.
    const notice = noticeOf(page)
    await expect(notice).toContainText('No encrypted connection')
    await openRelaySettings(page)
    // Switching the encrypted connections off also takes away the choice to allow nothing else,
    // and so the plain relay may connect.
    await page.getByTestId('settings.skein.enabled.switch').click()
    await expect(page.getByTestId('settings.skein.onlyEncrypted')).toBeHidden()
    await page.getByTestId('settings.backButton').click()
    await expect(notice).toBeHidden()
    await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
    await send(page, 'Water the basil')
    await expect(shownMessages(page)).toContainText('Water the basil')
  })
})

test('Ada’s phone finds the relay that her computer offers, and asks it for an invitation', async ({ page, world }) => {
  // Started by hand because it needs the origin of this test's own world on its command line;
  // `finally` ends it even when a check fails.
  const relay = await startWorld({}, ['--relay-for', 'ada', '--cloud', world.origin])
  try {
    await signInByEmail(page, world)
    await page.goto('/relay-join')
    await page.getByRole('button', { name: /^Home relay/ }).click()
    await expect(page.getByText('Offered by Home Computer')).toBeVisible()
    await page.getByTestId('relayJoin.join').click()
    await letIn(page, relay)
    await expect(page.getByText('Home Computer').first()).toBeVisible()
  } finally {
    await relay.end()
  }
})
