/*
 * Checks what the app shows of things that begin on the computer's side: runs by the clock,
 * teammates that fail, move or leave, cards that block sending, and linked mails. Tests that
 * change a computer take its id from `firstComputer`, change it through `world.control`, and then
 * wait for the page to follow by itself. Order matters in them: a state is set before the screen
 * that should meet it opens, and an absence is checked after something else has proved that the
 * screen is filled.
 */
import type { Page } from '@playwright/test'
import { composerInput } from './composer-input'
import { send, shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { expect, test, type World } from './world'

/**
 * With an empty list both defaults apply: the missing entry becomes `{}` and its id becomes an
 * empty string, so the caller gets an empty id instead of an exception here.
 */
async function firstComputer(world: World): Promise<string> {
  const [{ deviceId = '' } = {}] = await world.control.computers()
  return deviceId
}
const strip = (page: Page) => page.getByTestId('home.teammatesStrip')
/**
 * The name becomes an unanchored pattern, so it is found anywhere in a button's label, and signs
 * such as `?` or `(` would act as regex syntax. `first()` settles on one button where several
 * match, which a click would otherwise refuse.
 */
const taskOf = (page: Page, name: string) => page.getByRole('button', { name: new RegExp(name) }).first()
/**
 * A hidden button of the same name would make the locator ambiguous, and Playwright's checks fail
 * on two matches.
 */
const sendButton = (page: Page) => page.getByRole('button', { name: 'Send', exact: true }).filter({ visible: true })

test('what ran by the clock shows by itself, and is read for good once it was opened', async ({ page, world }) => {
  const deviceId = await firstComputer(world)
  await signInByEmail(page, world)
  const { id } = await world.control.addAutomation(deviceId, { name: 'Dew point', prompt: 'What is thirsty?' })
  await world.control.runAutomation(deviceId, id)
  const task = taskOf(page, 'Dew point')
  // The agent's sign, and the mark of what nobody has seen.
  const signs = task.getByRole('img')
  await expect(task).toContainText('thirsty stands in')
  await expect(signs).toHaveCount(2)
  await task.click()
  await expect(shownMessages(page).getByText('What is thirsty?')).toBeVisible()
  await page.goBack()
  await expect(signs).toHaveCount(1)
  // That the run was read has to outlast both the computer's restart and the page's reload. If
  // either forgot it, the mark would be back and the count would be 2 again.
  await world.control.restartComputer(deviceId)
  await page.reload()
  await expect(signs).toHaveCount(1)
})

test('a run without its plugin says so in its task, until one succeeds', async ({ page, world }) => {
  const deviceId = await firstComputer(world)
  await signInByEmail(page, world)
  const round = { name: 'Weather round', prompt: 'Will it rain?' }
  const { id } = await world.control.addAutomation(deviceId, round)
  await world.control.runAutomation(deviceId, id)
  await taskOf(page, 'Weather round').click()
  await expect(shownMessages(page).getByText('Will it rain?')).toBeVisible()
  // Takes what follows `sessions/` up to a question mark: `/sessions/s1?a=b` gives `s1`.
  // `page.url()` does not wait, so the prompt has to be visible first; by then the address is that
  // of the conversation.
  const sessionId = /sessions\/([^?]+)/.exec(page.url())?.[1]
  // The same automation id, now tied to the conversation that is open, so that the outcome of the
  // next runs appears on this very page.
  const bound = { ...round, id, targetSessionId: sessionId }
  await world.control.addAutomation(deviceId, { ...bound, needsPlugin: 'weather' })
  await world.control.runAutomation(deviceId, id)
  const notice = page.getByTestId('session.failedScheduleNotice')
  await expect(notice).toContainText('Weather')
  // `bound` without `needsPlugin`: this run can succeed, and that success is what has to take the
  // notice away.
  await world.control.addAutomation(deviceId, bound)
  await world.control.runAutomation(deviceId, id)
  await expect(notice).toBeHidden()
})

test('a teammate is met once it is set up, and followed where its computer goes on with it', async ({
  page,
  world,
}) => {
  const deviceId = await firstComputer(world)
  await signInByEmail(page, world)
  // Set before Fern is opened, so that the tap leads to the unfinished setup and not into a
  // conversation.
  await world.control.changeTeammate(deviceId, 'fern', { stage: 'failed' })
  await strip(page).getByRole('button', { name: /^Fern/ }).click()
  await expect(page.getByTestId('remoteResource.stage')).toHaveText('The setup was not finished.')
  await page.getByTestId('remoteResource.retry').click()
  // Any text that ends in an ellipsis will do, so the check does not depend on which step of the
  // setup is caught.
  await expect(page.getByTestId('remoteResource.stage')).toHaveText(/…$/)
  await expect(shownMessages(page).getByText('It droops before anything else does.')).toBeVisible()
  // Kept before the move, because the page follows Fern into the new conversation and its address
  // changes with it.
  const before = new URL(page.url())
  await world.control.changeTeammate(deviceId, 'fern', { moves: true })
  await expect(shownMessages(page).getByText('Let us go on here.')).toBeVisible()
  const present = page.url()
  // The old address gets its own last path segment as the parameter: a path ending in `/s7` gets
  // `resourceHistorySessionId=s7`. Opened that way, the earlier conversation can be read but not
  // written in.
  before.searchParams.set('resourceHistorySessionId', before.pathname.split('/').at(-1) ?? '')
  await page.goto(before.href)
  await expect(shownMessages(page).getByText('It droops before anything else does.')).toBeVisible()
  await expect(composerInput(page)).toHaveAttribute('contenteditable', 'false')
  await page.goto(present)
  await world.control.changeTeammate(deviceId, 'fern', { leaves: true })
  await expect(page.getByText('Let us go on here.')).toBeHidden()
  await world.control.stopComputer(deviceId)
  await page.goto('/')
  // Moss comes first: once he is there the strip is filled, and the missing Fern means that she
  // has left. On a strip still loading, a count of 0 would prove nothing.
  await expect(strip(page).getByRole('button', { name: /^Moss/ })).toBeVisible()
  await expect(strip(page).getByRole('button', { name: /^Fern/ })).toHaveCount(0)
})

test('what was written to a companion goes along into its next conversation', async ({ page, world }) => {
  const deviceId = await firstComputer(world)
  await signInByEmail(page, world)
  await strip(page).getByRole('button', { name: /^Fern/ }).click()
  await expect(shownMessages(page)).toContainText('It droops before anything else does.')
  // With the computer stopped, the message has to wait on the phone and the draft stays in the
  // composer. Both are thus still open when Fern moves on.
  await world.control.stopComputer(deviceId)
  await send(page, 'Say good evening')
  await composerInput(page).fill('half a thought')
  await world.control.startComputer(deviceId)
  await world.control.changeTeammate(deviceId, 'fern', { moves: true })
  await expect(shownMessages(page).getByText('Let us go on here.')).toBeVisible()
  // A list as the expected value also fixes the number of bubbles: the check fails if the message
  // got lost on the way and also if it arrived twice.
  await expect(shownMessages(page).getByTestId('message.userBubble')).toHaveText(['Say good evening'])
  await expect(shownMessages(page).getByTestId('message.pendingSend')).toHaveCount(0)
  await expect(composerInput(page)).toHaveText('half a thought')
})

test('one record that nobody can read costs nothing but itself', async ({ page, world }) => {
  // Spoilt before the sign-in, so that the very first load already meets the unreadable record.
  await world.control.changeTeammate(await firstComputer(world), 'fern', { isSpoilt: true })
  await signInByEmail(page, world)
  await expect(strip(page).getByRole('button', { name: /^Moss/ })).toBeVisible()
  await expect(strip(page).getByRole('button', { name: /^Fern/ })).toHaveCount(0)
})

test('while the computer says that it is busy, nothing is sent', async ({ page, world }) => {
  await signInByEmail(page, world)
  await taskOf(page, 'Explain the watering rules').click()
  await send(page, 'Start the sprinkler')
  const card = page.getByTestId('session.resourceCard')
  await expect(card).toContainText('The sprinkler is at work.')
  // There is text in the composer, so an empty input cannot be the reason for the disabled button.
  await composerInput(page).fill('And the ferns?')
  await expect(sendButton(page)).toBeDisabled()
  await expect(card).toContainText('The sprinkler rests.')
  await expect(sendButton(page)).toBeEnabled()
  // Starts a second busy spell from the card itself; this one is ended by hand instead of being
  // waited out.
  await card.getByRole('button', { name: 'Water once more' }).click()
  await expect(sendButton(page)).toBeDisabled()
  await card.getByRole('button', { name: 'Stop the sprinkler' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Stop', exact: true }).click()
  await expect(sendButton(page)).toBeEnabled()
})

test('a linked mail opens among its others, and an answer to it begins with its quote', async ({ page, world }) => {
  // Listening starts before the sign-in, so the list covers the whole way to the opened mail.
  const asked: string[] = []
  page.on('request', (request) => asked.push(request.url()))
  await signInByEmail(page, world)
  await taskOf(page, 'Explain the watering rules').click()
  await send(page, 'Show the mail thread')
  const screen = page.getByTestId('mailPreview.screen')
  // A computer that is slow to answer gives the link to the browser.
  await expect(async () => {
    // The click is repeated along with the check. The inner limit of 5 seconds ends a vain
    // attempt, so that the next click can follow.
    await shownMessages(page).getByRole('link').last().click()
    await expect(screen).toBeVisible({ timeout: 5_000 })
  }).toPass()
  await expect(
    screen.frameLocator('[data-testid="mailPreview.text"] iframe').getByText('The bill is attached.'),
  ).toBeVisible()
  await expect(screen.getByRole('button', { name: 'Show more mails: 4' })).toBeVisible()
  await expect(screen.getByText('bill-48.pdf')).toBeVisible()
  await expect(screen.frameLocator('iframe[title="bed.png"]').getByRole('img')).toBeVisible()
  await screen.getByRole('button', { name: 'Reply', exact: true }).click()
  await expect(composerInput(page)).toContainText('Blue poppies')
  // Checked once text, picture and quote have been shown, so that requests caused by showing them
  // have had their chance to be listed.
  expect(asked.filter((url) => url.includes('seeds.example'))).toEqual([])

  // Asleep, the computer reads nothing: the link is one like any other.
  await world.control.stopComputer(await firstComputer(world))
  // Set on the context because the link opens a page of its own, which a route on `page` would not
  // cover.
  await page.context().route('https://mail.garden.example/**', (route) => route.fulfill({ body: 'A web page' }))
  // Waiting begins before the click and is awaited after it; begun later, it could miss the popup.
  const opened = page.waitForEvent('popup')
  await shownMessages(page).getByRole('link').last().click()
  await expect(await opened).toHaveURL('https://mail.garden.example/m/8')
})

test('what a computer lists that the app does not know opens with its task', async ({ page, world }) => {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /Choose computers$/ }).click()
  await page.getByRole('menuitem', { name: 'Beds' }).click()
  // This entry has no conversation and shows a notice instead. Going back returns to the list,
  // where the entry for Fern does lead into one.
  await page.getByTestId('remoteResources.item.new').click()
  await expect(page.getByTestId('remoteResource.notice')).toContainText('no conversation')
  await page.goBack()
  await page.getByTestId('remoteResources.item.fern').click()
  await expect(shownMessages(page).getByText('Plants it does not know get three days.')).toBeVisible()
})
