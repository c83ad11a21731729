/*
 * Checks the encrypted way to a relay's computer under two disturbances: the relay vanishing
 * during an answer, and datagrams getting lost during an upload. `openTaskInNetwork` brings the
 * phone to the same task in both tests. What a test puts into the page comes before that call,
 * because init scripts take effect only on the next page load.
 */
import type { Page } from '@playwright/test'
import { composerInput } from './composer-input'
import { send, shownMessages } from './conversation'
import { askToJoin, encryptConnections, letIn, test } from './joined-relay'
import { signInByEmail } from './sign-in'
import { expect, type World } from './world'

const DIRECT = 'a way past the relay'
const PHOTO_BYTES = 20_971_520

/** At a task of the relay's computer, which the phone reaches encrypted from end to end. */
async function openTaskInNetwork(page: Page, world: World, relay: World): Promise<void> {
  await signInByEmail(page, world)
  await askToJoin(page, relay)
  await letIn(page, relay)
  await page.goto('/')
  await encryptConnections(page)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
}

test('the relay goes away in mid-answer: the answer goes on, and the next message arrives once', async ({
  page,
  world,
  relay,
}) => {
  // The page that holds the phone's peer connections shows nothing of them.
  await page.addInitScript((found) => {
    const { prototype } = RTCDataChannel
    const onOpen = Object.getOwnPropertyDescriptor(prototype, 'onopen') as PropertyDescriptor
    // The app's own handler still goes to the original setter; the wrapper merely adds a listener
    // that writes to the console when a matching channel opens.
    Object.defineProperty(prototype, 'onopen', {
      ...onOpen,
      set(this: RTCDataChannel, listener) {
        if (this.label.startsWith('skein')) this.addEventListener('open', () => console.info(found))
        onOpen.set?.call(this, listener)
      },
    })
  }, DIRECT)
  const direct = page.waitForEvent('console', { predicate: (message) => message.text() === DIRECT })
  await openTaskInNetwork(page, world, relay)
  // The direct way has to stand before the relay is taken away, otherwise the answer would have
  // nothing to go on over.
  await direct

  await send(page, 'Water the basil')
  await expect(shownMessages(page)).toContainText('Water the basil')
  await relay.control.takeRelayAway(600_000)
  await expect(shownMessages(page)).toContainText('is mentioned in')
  await send(page, 'Then the mint')
  await expect(shownMessages(page).getByText('Then the mint')).toHaveCount(1)
  // The reload drops the page's connections, so the relay is brought back first for the phone to
  // connect again.
  await relay.control.takeRelayAway(0)
  await page.reload()
  await expect(shownMessages(page).getByText('Then the mint')).toHaveCount(1)
})

test('a fifth of all datagrams is lost: a photo of 20 MB arrives whole', async ({ page, world, relay }) => {
  // Without this constructor the page cannot open peer connections, so the photo cannot take the
  // direct way of the test above.
  await page.addInitScript(() => Reflect.deleteProperty(window, 'RTCPeerConnection'))
  await openTaskInNetwork(page, world, relay)
  await relay.control.loseDatagrams(0.2)
  const chooser = page.waitForEvent('filechooser')
  await page.getByTestId('composer.add').click()
  await page.getByTestId('composer.add.files').click()
  // 20 × 1024 × 1024 bytes, filled by repeating the word; divided by 1024 they give the 20480 KB
  // that the answer has to name.
  const buffer = Buffer.alloc(PHOTO_BYTES, 'fern')
  await (await chooser).setFiles([{ name: 'fern.png', mimeType: 'image/png', buffer }])
  await composerInput(page).fill('My fern')
  await page.getByTestId('composer.send').click()
  await expect(shownMessages(page)).toContainText('a picture of 20480 KB')
})
