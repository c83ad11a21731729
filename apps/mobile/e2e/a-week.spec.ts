/*
 * Goes through a first week and an evening, each as one long story in which a step builds on what
 * the last one left behind. The first test moves from an empty account to a computer, a task, a
 * plugin, a group and a team, and returns to `/` between most of them. The second keeps one task
 * open while the window changes width during dictation and during remote control.
 */
import type { Page } from '@playwright/test'
import { recordWords } from 'sandbox/recordings'
import { composerInput } from './composer-input'
import { send, shownMessages } from './conversation'
import { goBack, openPlugins, pluginFrame } from './plugins-screen'
import { microphoneHears } from './recordings'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

// Set for the whole file, so both tests run with this recording as their microphone.
test.use(microphoneHears(recordWords('please water the tomatoes', { leadMs: 2_500 })))

const task = (page: Page, title: string) => page.getByRole('button', { name: new RegExp(`^${title}`) })
const shown = (page: Page, id: string) => page.getByTestId(id).filter({ visible: true })

test('a first week: an empty account, a computer, a first task, a plugin, a group, a team', async ({ page, world }) => {
  // Triples the time limit, as many features are used in one test.
  test.slow()
  const { control } = world
  const mary = await control.addPerson({ name: 'Mary', email: 'mary@example.com' })
  await signInByEmail(page, world, 'mary@example.com')
  await expect(page.getByTestId('home.empty')).toBeVisible()
  await control.addComputer({ accountId: mary.id, name: "Mary's Laptop" })
  await expect(task(page, 'Explain the watering rules')).toBeVisible()

  await page.getByTestId('home.newChatButton').click()
  await composerInput(page).fill('Say hello')
  await shown(page, 'composer.send').click()
  await expect(shownMessages(page).getByText('It holds:')).toBeVisible()
  // Loads the app anew instead of stepping back, so the next part starts at home whatever screen
  // this one ended on.
  await page.goto('/')

  await openPlugins(page)
  await page.getByTestId('plugins.offer.notes.install').click()
  await page.getByTestId('plugins.management.allow').click()
  await page.getByTestId('plugins.row.notes').click()
  // Any word character will do: this shows that the plugin has drawn something in its frame, not
  // what.
  await expect(pluginFrame(page).locator('body')).toContainText(/\w/)
  await goBack(page)
  await page.goto('/')

  const { groupId } = await control.addGroup({ name: 'Balcony', people: ['ada', mary.id] })
  await page.getByTestId(`home.teammatesStrip.group..${groupId}`).click()
  await send(page, 'Who waters on Sunday?')
  await expect(shownMessages(page).getByText('Who waters on Sunday?')).toBeVisible()
  await page.goto('/')

  // The task is found by its first message, which serves as its title.
  await task(page, 'Say hello').click()
  await shown(page, 'session.controlsToggle').click()
  await page.getByTestId('session.menu.team').click({ timeout: 30_000 })
  await page.getByTestId('collab.createWorkerRow').click()
  await page.getByTestId('collab.form.role.reviewer').click()
  await page.getByTestId('collab.form.task').fill('Look around')
  await page.getByTestId('collab.form.create').click()
  // The id of the worker is not known here, hence the pattern. It must match a single element, so
  // a second worker would fail the check.
  await expect(page.getByTestId(/^collab\.worker\./)).toContainText('Done')
})

test.describe('an evening on the sofa', () => {
  test.use({ viewport: { width: 840, height: 915 } })

  test('a foldable, words that are spoken, and the computer’s screen beside them', async ({ page, world }) => {
    await signInByEmail(page, world)
    await task(page, 'Explain the watering rules').click()
    await expect(shown(page, 'home.taskList')).toHaveCount(1)
    await page.getByTestId('session.voiceButton').click()
    // The first word on screen shows that dictation is running, and only then is the window
    // folded. `tomatoes`, the last word of the recording, can appear afterwards only if listening
    // went on through the change.
    await expect(composerInput(page)).toHaveText(/^please/, { timeout: 20_000 })
    // Folded in mid-sentence.
    await page.setViewportSize({ width: 412, height: 915 })
    await expect(composerInput(page)).toHaveText(/tomatoes/)
    await page.getByRole('button', { name: 'Send', exact: true }).click()
    await expect(page.getByTestId('message.userBubble').filter({ hasText: /^please water the tomatoes/ })).toBeVisible()

    await shown(page, 'session.controlsToggle').click()
    await page.getByTestId('session.menu.remoteDesktop').click()
    await expect(page.getByTestId('remoteDesktop.toolbar')).toBeVisible()
    // Unfolding with the remote screen open must not close it, and going back from there must lead
    // to the same task.
    await page.setViewportSize({ width: 840, height: 915 })
    await expect(page.getByTestId('remoteDesktop.viewer')).toBeVisible()
    await page.getByTestId('remoteDesktop.back').click()
    await expect(composerInput(page)).toBeVisible()
  })
})
