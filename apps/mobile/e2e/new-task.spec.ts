/*
 * Covers beginning a task when things go wrong on the way: lost answers, refusals, computers that
 * are off, and users who leave too early. The small helpers open the form, fill it and send; the
 * tests arm a fault through `world.control` before the step that is to meet it, then look at what
 * the user finds. Many checks are exact counts, because a draft or a task must neither vanish nor
 * appear twice. Where worktrees matter, git and the files on disk are asked directly instead of
 * the page.
 */
import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from '@playwright/test'
import { composerInput } from './composer-input'
import { shownMessages } from './conversation'
import { pickPhotos } from './photos'
import { signInByEmail } from './sign-in'
import { expect, test, type World } from './world'

/**
 * Several elements may carry the same test id while hidden; the filter keeps those in sight, as
 * Playwright refuses to click a locator that matches more than one.
 */
const shown = (page: Page, id: string) => page.getByTestId(id).filter({ visible: true })
const userMessages = (page: Page) => shownMessages(page).getByTestId('message.userBubble')
const sendButton = (page: Page) => shown(page, 'composer.send')

async function openNewTask(page: Page): Promise<void> {
  await page.getByTestId('home.newChatButton').click()
  await expect(composerInput(page)).toBeVisible()
}
async function chooseFolder(page: Page, name: string): Promise<void> {
  await shown(page, 'newSession.folder').click()
  await page.getByTestId('newSession.folderSheet.recent').filter({ hasText: name }).click()
  await expect(shown(page, 'newSession.folder')).toContainText(name)
}
async function chooseHaiku(page: Page): Promise<void> {
  await shown(page, 'newSession.modelPill').click()
  await page
    .getByTestId('newSession.modelSheet')
    .getByRole('button', { name: /^Haiku 5, / })
    .first()
    .click()
}
async function beginTask(page: Page, text: string): Promise<void> {
  await composerInput(page).fill(text)
  await sendButton(page).click()
}
/** The computer that the app offers first. */
async function desk({ control }: World) {
  const [computer] = await control.computers()
  if (!computer) throw new Error('This world has no computer')
  return computer
}
/**
 * Git lists the main working tree first, so `slice(1)` leaves just the added ones. A repository
 * without any gives one `worktree ` line and thus an empty list.
 */
const worktreesOf = (repo: string) =>
  execFileSync('git', ['worktree', 'list', '--porcelain'], { cwd: repo, encoding: 'utf8' })
    .split('\n')
    .filter((line) => line.startsWith('worktree '))
    .map((line) => line.slice('worktree '.length))
    .slice(1)

test('on an empty home, a suggestion is tapped and sent, and the agent answers', async ({ page, world }) => {
  await signInByEmail(page, world, 'lin@example.com')
  await page.getByTestId('home.taskSuggestions.computerStatus').click()
  await expect(composerInput(page)).toContainText('Check how this computer is doing')
  await sendButton(page).click()
  await expect(userMessages(page)).toHaveCount(1)
  await expect(userMessages(page)).toContainText('Check how this computer is doing')
  await expect(shown(page, 'message.pendingSend')).toHaveCount(0)
  await page.getByRole('button', { name: 'Allow once' }).click()
  await expect(shownMessages(page).getByTestId('message.agentBubble').first()).toBeVisible()
})

test('a task whose creation was never answered is there once, with its message once', async ({ page, world }) => {
  const { deviceId } = await desk(world)
  // Triples the time limit of this test, which further down may wait 90 seconds for a single step.
  test.slow()
  // Over the relay alone, which loses the answer when it closes.
  await page.addInitScript(() => Reflect.deleteProperty(window, 'RTCPeerConnection'))
  // An init script takes effect in documents loaded after it was added, so signing in has to
  // follow it.
  await signInByEmail(page, world)
  await openNewTask(page)
  // A whole day in milliseconds: within the test, this answer does not come.
  await world.control.delayNextAnswer(deviceId, 'tamber:create-session', 86_400_000)
  await beginTask(page, 'Fail just once')
  await expect(userMessages(page)).toHaveText(['Fail just once'])
  await world.control.closeConnections({})
  // The phone waits for the answer as long as for any other before it asks whether the task exists.
  await expect(shown(page, 'message.pendingSend')).toHaveCount(0, { timeout: 90_000 })
  await expect(userMessages(page)).toHaveText(['Fail just once'])
  await page.goto('/')
  // The phone sent a request and never heard back. One row on home shows that it found the task
  // that had been made instead of making a second.
  await expect(page.getByRole('button', { name: /^Fail just once/ })).toHaveCount(1)
})

test('with the computer off, text, pictures and choices come back after the app was closed, and begin one task', async ({
  page,
  world,
}) => {
  await signInByEmail(page, world)
  await openNewTask(page)
  await chooseFolder(page, 'garden-diary')
  await pickPhotos(page, 2)
  await expect(page.getByTestId('session.attachmentThumb')).toHaveCount(2)
  // Each computer is stopped, not just the first, so that no other can take the task.
  for (const { deviceId } of await world.control.computers()) await world.control.stopComputer(deviceId)
  await beginTask(page, 'Fail with pictures')
  // A request that went out in the moment in which the computer did is waited for like any other.
  await expect(shown(page, 'newSession.notice')).toBeVisible({ timeout: 90_000 })
  // The reload discards what the page held in memory; text, pictures and folder have to come back
  // from what was stored.
  await page.reload()
  await page.goto('/')
  await openNewTask(page)
  await expect(composerInput(page)).toHaveText('Fail with pictures')
  await expect(page.getByTestId('session.attachmentThumb')).toHaveCount(2)
  await expect(shown(page, 'newSession.folder')).toContainText('garden-diary')
  // What is taken out stays out.
  await page.getByTestId('session.attachmentRemoveButton').first().click()
  await expect(page.getByTestId('session.attachmentThumb')).toHaveCount(1)
  await shown(page, 'newSession.back').click()
  // Opening the form once more shows that the removal was stored too: one picture of two is left.
  await openNewTask(page)
  await expect(composerInput(page)).toHaveText('Fail with pictures')
  await expect(page.getByTestId('session.attachmentThumb')).toHaveCount(1)
})

test('a worktree whose task was never made is taken back when the app starts again', async ({ page, world }) => {
  const { deviceId, workFolder } = await desk(world)
  const repo = join(workFolder, 'garden-diary')
  await signInByEmail(page, world)
  // The project's own row begins there.
  await page.getByTestId('home.projectNewTask').first().click()
  await expect(shown(page, 'newSession.folder')).toContainText('garden-diary')
  await shown(page, 'newSession.worktree').click()
  // The worktree is made while its answer is held back for a day, so the app cannot learn of it in
  // the ordinary way.
  await world.control.delayNextAnswer(deviceId, 'worktree:create', 86_400_000)
  await beginTask(page, 'Fail in a worktree')
  // Polled on disk, since the page shows nothing that tells when git is done. Leaving before this
  // point could mean that there is no worktree to take back.
  await expect.poll(() => worktreesOf(repo)).toHaveLength(1)
  await page.goto('/')
  // Nobody knows yet what became of it: the text comes once that is certain.
  await openNewTask(page)
  await expect(composerInput(page)).toHaveText('Fail in a worktree')
  // The folder goes some time after the text has returned, hence another poll.
  await expect.poll(() => worktreesOf(repo)).toHaveLength(0)
})

test('a model picked before the computer has named its own stays, and full access is asked about once for each account', async ({
  page,
  world,
}) => {
  const { deviceId } = await desk(world)
  const allow = page.getByRole('alertdialog').getByRole('button', { name: 'Allow everything' })
  // A locator is looked up anew at each use, so this one can be made before the form exists and
  // still serves after the change of account.
  const permission = shown(page, 'newSession.permissionPill')
  const choosePermission = async (name: string) => {
    await permission.click()
    await page.getByRole('button', { name: `Use “${name}”` }).click()
  }
  await signInByEmail(page, world)
  // Holds the computer's defaults back for 1.5 seconds, so that the model can be picked before
  // they arrive and must not be overwritten by them.
  await world.control.delayNextAnswer(deviceId, 'tamber:get-new-tamber-defaults', 1_500)
  await openNewTask(page)
  await chooseHaiku(page)
  await choosePermission('Do everything')
  await allow.click()
  await expect(permission).toContainText('Do everything')
  await choosePermission('Ask me')
  // This time nobody presses `allow`; the pill has to change without the question being answered
  // again.
  await choosePermission('Do everything')
  await expect(permission).toContainText('Do everything')
  await beginTask(page, 'Which model are you?')
  await expect(shownMessages(page)).toContainText('Model: haiku-5')

  // Remembered by the computer, it is the next task's as well, however soon that is sent.
  await page.goto('/')
  // Delayed again, and no model is picked now: the message goes out while the defaults may still
  // be on their way, and must get the remembered model nevertheless.
  await world.control.delayNextAnswer(deviceId, 'tamber:get-new-tamber-defaults', 1_500)
  await openNewTask(page)
  await beginTask(page, 'Which model are you?')
  await expect(shownMessages(page)).toContainText('Model: haiku-5')

  await page.goto('/')
  await page.getByTestId('home.chromeMenu').click()
  await page.getByTestId('menu.sign-out').click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Sign out' }).last().click()
  await expect(page.getByTestId('login.title')).toBeVisible()
  await signInByEmail(page, world, 'lin@example.com')
  await openNewTask(page)
  // The first account ended on “Do everything”. The second one starts from “Ask me” and has to be
  // asked for itself.
  await expect(permission).toContainText('Ask me')
  await choosePermission('Do everything')
  await expect(allow).toBeVisible()
})

test('two tasks in worktrees change the same file without meeting', async ({ page, world }) => {
  const { workFolder } = await desk(world)
  const repo = join(workFolder, 'garden-diary')
  const readme = (folder: string) => readFileSync(join(folder, 'README.md'), 'utf8')
  // Read before either task begins, for the comparison with the main folder at the end.
  const before = readme(repo)
  const texts = ['Add tulips', 'Add roses']
  await signInByEmail(page, world)
  for (const text of texts) {
    await openNewTask(page)
    await chooseFolder(page, 'garden-diary')
    // Remembered for the next one.
    if (text === texts[0]) await shown(page, 'newSession.worktree').click()
    await beginTask(page, text)
    await page.getByRole('button', { name: 'Allow once' }).click()
    await expect(shownMessages(page).getByText('now ends with')).toBeVisible()
    await page.getByRole('button', { name: 'Back', exact: true }).click()
  }
  // Lists for each worktree which of the two texts its README holds. Had the second task started
  // from the first one's change, its entry would hold both and the comparison would fail.
  const written = worktreesOf(repo).map((folder) => texts.filter((text) => readme(folder).includes(text)))
  // Sorted, because the order in which git lists the folders is not what is tested.
  expect(written.sort()).toEqual([['Add roses'], ['Add tulips']])
  expect(readme(repo)).toBe(before)
})

test('a task that failed to begin is worded anew and begins on another computer only', async ({ page, world }) => {
  const { deviceId } = await desk(world)
  await signInByEmail(page, world)
  await openNewTask(page)
  // Refused for the first computer alone, so the later attempt on the other one can succeed.
  await world.control.refuseNextCall(deviceId, 'tamber:create-session')
  await beginTask(page, 'Fail wrogn')
  await expect(composerInput(page)).toHaveText('Fail wrogn')
  await expect(shown(page, 'newSession.notice')).toBeVisible()
  await shown(page, 'newSession.computer').click()
  await page.getByTestId('newSession.computerSheet.row').filter({ hasText: 'Studio Mini' }).click()
  // Looked at again later, the choice stands.
  await page.getByTestId('newSession.back').click()
  await openNewTask(page)
  await expect(shown(page, 'newSession.computer')).toContainText('Studio Mini')
  await beginTask(page, 'Fail right')
  await expect(userMessages(page)).toHaveText(['Fail right'])
  await expect(shown(page, 'message.pendingSend')).toHaveCount(0)
  await page.goto('/')
  await expect(page.getByRole('button', { name: /^Fail right/ })).toHaveCount(1)
  // The refused attempt must not leave a row behind under its old wording.
  await expect(page.getByRole('button', { name: /^Fail wrogn/ })).toHaveCount(0)
})

test('a task that could not begin while the user was elsewhere is sent anew, and nothing is left of the first', async ({
  page,
  world,
}) => {
  const { deviceId } = await desk(world)
  await signInByEmail(page, world)
  await openNewTask(page)
  await chooseHaiku(page)
  await world.control.refuseNextCall(deviceId, 'tamber:create-session')
  // Three seconds of silence before the refusal give the user time to see the message and go back
  // to home.
  await world.control.hangComputer(deviceId, 3_000)
  await beginTask(page, 'Fail unseen')
  await expect(userMessages(page)).toHaveText(['Fail unseen'])
  await page.getByRole('button', { name: 'Back', exact: true }).click()
  // Kept as a locator, not as a found element: it matches one row now and none at the end.
  const first = page.getByRole('button', { name: /^Fail unseen/ })
  await expect(first).toHaveCount(1)
  // The draft returns at some unknown moment after the refusal, so the form is opened until it is
  // there. An attempt that finds other text goes back to home first, as the next one starts from
  // there; the failing `expect` then makes `toPass` try again.
  await expect(async () => {
    await openNewTask(page)
    const isBack = (await composerInput(page).textContent()) === 'Fail unseen'
    if (!isBack) await shown(page, 'newSession.back').click()
    expect(isBack).toBe(true)
  }).toPass()
  await shown(page, 'newSession.computer').click()
  await page.getByTestId('newSession.computerSheet.row').filter({ hasText: 'Studio Mini' }).click()
  await beginTask(page, 'Fail in sight')
  await expect(userMessages(page)).toHaveText(['Fail in sight'])
  await page.getByRole('button', { name: 'Back', exact: true }).click()
  await expect(page.getByRole('button', { name: /^Fail in sight/ })).toHaveCount(1)
  await expect(first).toHaveCount(0)
})
