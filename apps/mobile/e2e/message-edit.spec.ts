/*
 * Two tests change a message that the agent has already answered and make the change fail partway:
 * once because its photo is gone, once because the computer hangs after taking the conversation
 * back. In both the conversation must end up whole, with either the old message or the new one.
 * The helpers open the same task and start the edit from the message's menu.
 */
import type { Page } from '@playwright/test'
import { composerInput } from './composer-input'
import { send, shownMessages } from './conversation'
import { pickPhotos } from './photos'
import { signInByEmail } from './sign-in'
import { expect, test, type World } from './world'

const sendButton = (page: Page) => page.getByRole('button', { name: 'Send', exact: true }).filter({ visible: true })
const said = (page: Page, text: string) =>
  shownMessages(page).getByTestId('message.userBubble').filter({ hasText: text })

async function openTask(page: Page, world: World) {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await expect(shownMessages(page).getByText('Plants it does not know get three days.')).toBeVisible()
}
/** Begins to change the last message, which the agent has answered. */
async function editLast(page: Page) {
  const menus = shownMessages(page).getByRole('button', { name: 'More' })
  // The position below is counted from the end, so all four menus must be there first: of 0 to 3
  // it takes number 2, the one before the agent's answer.
  await expect(menus).toHaveCount(4)
  await menus.nth(-2).click()
  await page.getByText('Edit', { exact: true }).click()
  await expect(page.getByTestId('composer.editStrip')).toBeVisible()
}

test('the conversation stays whole when a photo of the edited message cannot be sent again', async ({
  page,
  world,
}) => {
  // In a network that lets nothing past the relay, a photo lies in the object storage until its computer fetches it.
  await page.addInitScript(() => Reflect.deleteProperty(window, 'RTCPeerConnection'))
  await openTask(page, world)
  await pickPhotos(page, 1)
  // The photo must be stored, and no longer pending, before the storage is emptied; otherwise
  // there would be nothing to lose, or it could arrive afterwards.
  await expect.poll(async () => (await world.control.storedObjects()).length).toBe(1)
  await expect(page.getByTestId('session.attachmentPendingThumb')).toHaveCount(0)
  await world.control.loseStoredObjects()
  await send(page, 'Which plant?')
  await expect(said(page, 'Which plant?')).toBeVisible()
  await editLast(page)
  await send(page, 'Which fern?')
  // The failed edit must leave three things behind: a reason, the old message in its place, and
  // the new words in the composer.
  await expect(page.getByTestId('session.errorLine')).toContainText('could not be brought back')
  await expect(said(page, 'Which plant?')).toBeVisible()
  await expect(composerInput(page)).toHaveText('Which fern?')

  // Without the lost photo the same edit can go through. Its text is still in the composer, so
  // only the button is pressed.
  await page.getByRole('button', { name: 'Remove photo-1.jpg' }).click()
  await sendButton(page).click()
  await expect(said(page, 'Which fern?')).toBeVisible()
  await expect(said(page, 'Which plant?')).toHaveCount(0)
})

test('an edit goes on when its computer ends right after it has taken the conversation back', async ({
  page,
  world,
}) => {
  await openTask(page, world)
  await send(page, 'Say hello')
  await expect(said(page, 'Say hello')).toBeVisible()
  await editLast(page)
  // Set on every computer, so it does not matter which of them runs the task. The hang begins only
  // after the commit has been carried out.
  for (const { deviceId } of await world.control.computers())
    await world.control.hangAfterNextCall(deviceId, 'tamber:rewind:commit')
  await send(page, 'Say good morning')
  // That the old message is gone shows that the conversation was taken back; a restart before this
  // would test another moment.
  await expect(said(page, 'Say hello')).toHaveCount(0)
  for (const { deviceId } of await world.control.computers()) await world.control.restartComputer(deviceId)
  // The longer limit leaves time for the computer to restart and connect before the edit goes on.
  await expect(said(page, 'Say good morning')).toBeVisible({ timeout: 60_000 })
  await expect(page.getByTestId('session.errorLine')).toHaveCount(0)
})
