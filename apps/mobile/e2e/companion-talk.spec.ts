/*
 * Talks with a companion and checks that what belongs to a message stays with it: quotes,
 * handed-over tasks and their files, the plugins used, and threads. The tests begin in Fern's talk
 * and reuse locators, which are looked up anew at each use and therefore still hold after a
 * reload. Several of them cut the network, stop computers or restart the app between sending and
 * checking. The last one looks for the opposite, words that must not be shown at all.
 */
import type { Page } from '@playwright/test'
import { send, shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { expect, test, type World } from './world'

const homeTeammates = (page: Page) => page.getByTestId('home.teammatesStrip')

async function openFern(page: Page, world: World): Promise<void> {
  await signInByEmail(page, world)
  await homeTeammates(page).getByRole('button', { name: /^Fern/ }).click()
  await expect(shownMessages(page)).toContainText('It droops before anything else does.')
}

test('an answer quoted without a network arrives with its quote, also after the app was killed', async ({
  page,
  world,
  context,
}) => {
  const { control } = world
  const talk = shownMessages(page)
  await openFern(page, world)
  // What it did lies folded beside what it said.
  await expect(talk.getByTestId('message.teammateProcess')).toHaveAttribute('aria-expanded', 'false')
  await expect(talk.getByText('vain')).toHaveCount(0)
  // Offline before the reply is begun, so the quote has to come from what the phone already holds.
  await context.setOffline(true)
  await talk.getByTestId('companion.messageReply').last().click()
  await expect(page.getByTestId('companion.replyStrip')).toContainText('It droops')
  await send(page, 'And after that?')
  await expect(page.getByTestId('companion.replyStrip')).toBeHidden()
  const sent = talk.getByTestId('message.userBubble').filter({ hasText: 'And after that?' })
  await expect(sent.getByTestId('botGroup.quote')).toContainText('It droops')

  const computers = await control.computers()
  // The computers go off before the network returns. Otherwise the message could be delivered
  // during the reload, and the pending one with its quote would not be there to check.
  for (const { deviceId } of computers) await control.stopComputer(deviceId)
  await context.setOffline(false)
  await page.reload()
  await expect(talk.getByTestId('message.pendingSend').getByTestId('botGroup.quote')).toContainText('It droops')
  for (const { deviceId } of computers) await control.startComputer(deviceId)
  // Once nothing is pending, the quote is looked for again on the delivered message, so it has
  // survived both the restart and the sending.
  await expect(talk.getByTestId('message.pendingSend')).toHaveCount(0)
  await expect(sent.getByTestId('botGroup.quote')).toContainText('It droops')
  await expect(talk).toContainText('Everybody else can wait until tomorrow.')
})

test('a task handed to another companion runs, ends and brings a file; what the two wrote can be read', async ({
  page,
  world,
}) => {
  const talk = shownMessages(page)
  await openFern(page, world)
  await send(page, 'Hand the sowing list to Moss')
  const card = talk.getByTestId('companion.taskCard')
  // The same card is read twice, first while the task runs and again after the result has come, so
  // it has to update in place.
  await expect(card).toContainText('In progress')
  const result = talk.getByTestId('companion.taskResult')
  await expect(result).toContainText('Moss · Done')
  await expect(card).toContainText('Done')
  await result.getByRole('button').first().click()
  await result.getByTestId('companion.taskResult.file').click()
  await expect(page.getByRole('heading', { name: 'sowing-list.md' })).toBeVisible()
  // The preview draws the file inside an iframe, which the page's own locators do not reach into.
  await expect(page.getByTestId('filePreview.markdown').frameLocator('iframe').getByText('Radish')).toBeVisible()
  await page.goBack()
  await talk.getByTestId('companion.privateTrace').last().click()
  const letters = page.getByTestId('companionDirect.screen')
  await expect(letters.getByTestId('companionDirect.own')).toContainText('Write down which seeds to sow next')
  await expect(letters.getByTestId('companionDirect.peer')).toContainText('The list is in sowing-list.md')
})

test('beside its work a companion names the plugins that it asked, also when the work is folded away', async ({
  page,
  world,
}) => {
  const talk = shownMessages(page)
  await openFern(page, world)
  await send(page, 'How much water was it?')
  await expect(talk).toContainText('Twelve litres since this morning')
  // The last one belongs to the answer just given; earlier answers have folded work of their own.
  // The plugin's name is checked while this is folded.
  await expect(talk.getByTestId('message.teammateProcess').last()).toHaveAttribute('aria-expanded', 'false')
  await expect(talk.getByTestId('companion.pluginsUsed')).toHaveText('Water meter · read flow')
})

test('a thread begun at a message shows its replies there, also after a restart', async ({ page, world }) => {
  const talk = shownMessages(page)
  await openFern(page, world)
  await talk.getByTestId('companion.messageMore').last().click()
  await page.getByRole('menuitem', { name: 'Reply in a thread' }).click()
  await expect(page.getByTestId('companion.thread.root').filter({ visible: true })).toContainText('It droops')
  await send(page, 'Even in winter?')
  await expect(talk).toContainText('Everybody else can wait until tomorrow.')
  await page.getByTestId('companion.thread.back').click()
  const summary = talk.getByTestId(/^companion\.thread\./)
  // Two replies: the question sent in the thread and the companion's answer to it, which is why
  // that answer is awaited before going back.
  await expect(summary).toContainText('2 replies')
  await page.reload()
  await summary.click()
  await expect(talk).toContainText('Even in winter?')
})

test('what a companion says to itself is shown nowhere, not even while it says it', async ({ page, world }) => {
  await openFern(page, world)
  // Looks at the whole page on every frame from before the message is sent. A check at the end
  // would miss words that stood there briefly and were then taken away. The mark is kept on the
  // window, so the page must not be reloaded before it is read.
  await page.evaluate(() => {
    const look = () => {
      if (document.body.textContent.includes('Between you')) Object.assign(window, { leaked: true })
      requestAnimationFrame(look)
    }
    look()
  })
  await send(page, 'Please remember that Rosa likes moss')
  await expect(page.getByTestId('message.learningFooter')).toContainText('Remembered: Rosa likes moss')
  // Read after the footer has appeared, when the companion has finished remembering and has had
  // its chance to show the words.
  expect(await page.evaluate(() => 'leaked' in window)).toBe(false)
  await page.getByTestId('companion.search').click()
  await page.getByPlaceholder('Search messages').fill('complains')
  // The search has to come up empty as well, so that hidden words do not surface there.
  await expect(page.getByTestId('session.searchCounter')).toHaveText('0 / 0')
})
