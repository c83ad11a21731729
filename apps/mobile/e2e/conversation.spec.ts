/*
 * Walks through what a reader does in a conversation: following an answer, opening the work behind
 * it, deciding, enlarging pictures and finding a place again. Most tests sign in, let `openTask`
 * wait for the conversation, and then send a phrase to which the agent gives a matching answer.
 * Tests about scrolling note where a row rests and compare it after the list has changed. The list
 * is a locator that is resolved at each use, so it stays good after switching tasks or reloading.
 */
import type { Locator, Page } from '@playwright/test'
import { composerInput } from './composer-input'
import { send, shownMessages } from './conversation'
import { watchListEnd } from './list-end'
import { expectTopAt, restingTop } from './place-on-screen'
import { signInByEmail } from './sign-in'
import { expect, test, type World } from './world'

async function openTask(page: Page, title: RegExp): Promise<Locator> {
  await page.getByRole('button', { name: title }).click()
  // An editable field is the sign that the task is open. The list is handed out only after that,
  // so callers can send a message at once.
  await expect(composerInput(page)).toBeEditable()
  return shownMessages(page)
}

/**
 * A short sample over several frames. A single look could fall on a moment when the list happens
 * to be right although it lags while growing.
 */
const farthestFromEnd = async (list: Locator) => (await watchListEnd(list, { frames: 40, ms: 2_000 })).farthest

test.describe('with an agent that takes its time', () => {
  // However slow the browser: the answer must not be over before it has been looked at.
  test.use({ agentPace: '5' })
  test('a streaming answer is followed until the reader scrolls away', async ({ page, world }) => {
    await signInByEmail(page, world)
    const list = await openTask(page, /^Explain the watering rules/)
    await send(page, 'A slow answer, please')
    const question = list.getByText('How does the diary decide that a plant is thirsty?')
    // The older question leaves the view only if the list moved along with the growing answer.
    await expect(question).not.toBeInViewport()
    expect(await farthestFromEnd(list)).toBeLessThanOrEqual(1)

    // The answer stands still while the reader scrolls and the place is taken. Otherwise growth
    // from before the measurement could be confused with growth after it.
    await world.control.holdAgents()
    await list.hover()
    await page.mouse.wheel(0, -5_000)
    await expect(question).toBeInViewport()
    await expect(page.getByTestId('message.jumpToBottom')).toBeVisible()
    const place = await restingTop(question)
    const length = () => list.evaluate((area) => area.scrollHeight)
    // Read while the agents are held, so a greater length further down proves that the answer
    // really went on before the place is compared.
    const before = await length()
    await world.control.letAgentsGoOn()
    await expect.poll(length).toBeGreaterThan(before)
    await expectTopAt(question, place)

    await page.getByTestId('message.jumpToBottom').click()
    await expect(page.getByTestId('message.jumpToBottom')).toBeHidden()
    // Repeated until it holds, since the list may still be on its way down when the button
    // disappears.
    await expect.poll(() => farthestFromEnd(list)).toBeLessThanOrEqual(1)
  })
})

test('the work behind an answer can be opened: the change of a file and what a command printed', async ({
  page,
  world,
}) => {
  await signInByEmail(page, world)
  const list = await openTask(page, /^Sort the labels by name/)
  // The headings are compared as a whole list, so a further or missing one fails as well.
  await expect(list.getByRole('heading')).toHaveText(['You said', 'The agent said'])
  // The steps lie within each other: the group has to be opened before the command and the edit in
  // it can be reached.
  await list.getByRole('button', { name: /^Worked for/ }).click()
  await list.getByRole('button', { name: 'Run the tests', exact: true }).click()
  await list.getByRole('button', { name: 'Open Edited export.js' }).click()
  await list.getByTestId('message.diffPreviewButton').click()
  await expect(page.getByTestId('message.payloadViewer')).toContainText('.sort()')
  await page.getByTestId('message.payloadCloseButton').click()
  await list.getByRole('button', { name: 'Open Run the tests' }).click()
  await expect(list.getByText('# pass 1')).toBeVisible()
})

test('an answer shows the picture that was made for it, and its buttons write back', async ({ page, world }) => {
  await signInByEmail(page, world)
  const list = await openTask(page, /^Explain the watering rules/)
  await send(page, 'Draw me a chart')
  const picture = list.getByTestId('message.markdownPicture')
  await expect(picture.getByRole('img')).toBeVisible()
  await picture.click()
  await expect(page.getByTestId('message.imageLightboxPicture').locator('img')).toBeVisible()
  await page.getByTestId('message.imageLightboxClose').click()

  await page.getByRole('button', { name: 'Back', exact: true }).click()
  await openTask(page, /^Plan the spring beds/)
  // `list` comes from the task before, but it is looked up again here and finds the conversation
  // that is open now.
  await list.getByRole('button', { name: 'Plan for this size' }).click()
  await expect(list.getByTestId('message.userBubble').getByText('Plan for 6 square metres')).toBeVisible()
})

test('a plan that was sent back says so, and the folder that came of it can be looked into', async ({
  page,
  world,
}) => {
  await signInByEmail(page, world)
  const list = await openTask(page, /^Explain the watering rules/)
  // The plan goes round twice: the first is sent back with a remark, and the one that answers it
  // is approved. The folder is opened from what follows.
  await send(page, 'Make a plan')
  await page.getByRole('button', { name: 'Ask for changes' }).click()
  await page.getByPlaceholder('What should be different?').fill('Begin with the ferns')
  await page.getByRole('button', { name: 'Send feedback' }).click()
  await expect(list.getByTestId('message.planHeading')).toHaveText('You asked for changes to the plan')
  await page.getByRole('button', { name: 'Approve plan' }).click()
  await list.getByText('data/', { exact: true }).click()
  await expect(page.getByTestId('files.cell.plants.json')).toBeVisible()
})

test('who scrolls with the pointer over a formula leaves the end and comes back to it', async ({ page, world }) => {
  await signInByEmail(page, world)
  const list = await openTask(page, /^Plan the spring beds/)
  const formula = list.locator('iframe[title*="frac"]')
  // The formula sits in a frame of its own, which would receive the wheel. The list around it has
  // to move all the same.
  await formula.hover()
  await page.mouse.wheel(0, -200)
  await expect(page.getByTestId('message.jumpToBottom')).toBeVisible()
  // The formula moved with the list, so the pointer has to be put over it again.
  await formula.hover()
  // Much farther down than the 200 px up before, so the end is reached even if the list grew a
  // little in between.
  await page.mouse.wheel(0, 900)
  await expect(page.getByTestId('message.jumpToBottom')).toBeHidden()
})

test('a diagram is enlarged, and taken along as a picture', async ({ page, world }) => {
  await signInByEmail(page, world)
  const list = await openTask(page, /^Plan the spring beds/)
  const diagram = list.getByTestId('message.diagram')
  await list.hover()
  // Rows far from the view may not be drawn yet, so the list is scrolled in steps until the
  // diagram exists. Looking before each step avoids scrolling past one that is already there.
  await expect(async () => {
    if (!(await diagram.isVisible())) await page.mouse.wheel(0, -500)
    await expect(diagram).toBeVisible({ timeout: 300 })
  }).toPass()
  await diagram.click()
  const drawing = page.getByTestId('message.diagramPayloadBody').locator('iframe').contentFrame().locator('#root svg')
  // Without a drawing there is no box, and 0 lets the polling go on until there is one.
  const width = async () => (await drawing.boundingBox())?.width ?? 0
  await expect.poll(width).toBeGreaterThan(0)
  const before = await width()
  await page.getByRole('button', { name: 'Enlarge' }).click()
  await expect.poll(width).toBeGreaterThan(before)
  await page.getByRole('button', { name: 'Show all of it' }).click()
  // Showing all of it has to make the drawing narrower than the screen, whatever width enlarging
  // had given it.
  await expect.poll(width).toBeLessThan(page.viewportSize()?.width ?? 0)
  // Waiting begins before the press. A download that starts at once would otherwise be missed.
  const download = page.waitForEvent('download')
  await page.getByTestId('message.diagram.share').click()
  expect((await download).suggestedFilename()).toBe('Diagram.png')
})

test('a painted picture that got lost on its way is there after one press', async ({ page, world }) => {
  await signInByEmail(page, world)
  const list = await openTask(page, /^Explain the watering rules/)
  await send(page, 'Paint the garden')
  await expect(list.getByText('The picture is painted')).toBeVisible()
  const turns = list.getByRole('button', { name: /^Worked for/ })
  // `last()` takes whatever is last at that moment. With both turns present it is the new one and
  // not the older answer.
  await expect(turns).toHaveCount(2)
  await turns.last().click()
  await list.getByRole('button', { name: 'Used image_generation', exact: true }).click()
  await list.getByRole('button', { name: 'Open Used image_generation' }).click()
  const lost = list.getByTestId('message.imageDelivery')
  await lost.getByRole('button').click()
  // One press must be enough: the notice goes away and the picture takes its place.
  await expect(lost).toBeHidden()
  await expect(list.getByRole('img').last()).toBeVisible()
})

test('a refused answer comes back with what was written, and everything asked is answered in the end', async ({
  page,
  world,
}) => {
  await signInByEmail(page, world)
  const list = await openTask(page, /^Explain the watering rules/)
  await send(page, 'Ask me something')
  await page.getByRole('button', { name: 'Answer: Write your own answer' }).click()
  await page.getByTestId('interaction.ask.input').fill('None of these')
  // Set just before the answer is sent, so that the refusal hits this decision. It holds for one,
  // which is why the second press gets through.
  await refuseOnce(world)
  await page.getByRole('button', { name: 'Send answer' }).click()
  await expect(page.getByText('Your computer did not accept the answer.')).toBeVisible()
  // The written answer must survive the refusal, so that it can be sent again without typing.
  await expect(page.getByTestId('interaction.ask.input')).toHaveValue('None of these')
  await page.getByRole('button', { name: 'Send answer' }).click()
  await expect(list.getByText('You said: None of these.')).toBeVisible()

  // What cannot be undone takes a second press, and the command is there to be read before the first.
  await send(page, 'Publish the commits')
  await expect(page.getByTestId('interaction.permission.code')).toHaveText('git push')
  // For a command like this a lasting permission is not offered, only the single one that is
  // confirmed below.
  await expect(page.getByRole('button', { name: 'Always allow' })).toBeHidden()
  await page.getByRole('button', { name: 'Allow once' }).click()
  await page.getByRole('button', { name: 'Allow anyway' }).click()
  await expect(list.getByText('No configured push destination')).toBeVisible()
})
/**
 * Prepares each computer, so the test need not know which one runs the task. Being defined below
 * its use does no harm, because the test body runs after the module has been loaded.
 */
const refuseOnce = async ({ control }: World) => {
  for (const { deviceId } of await control.computers()) await control.refuseNextDecision(deviceId)
}

test('the reader finds the place again, after another task and after the app was closed', async ({ page, world }) => {
  await signInByEmail(page, world)
  const list = await openTask(page, /^Walk through all beds/)
  await expect(list.getByText('Bed 90 is fine.')).toBeVisible()
  await list.hover()
  await page.mouse.wheel(0, -2_500)
  await expect(page.getByTestId('message.jumpToBottom')).toBeVisible()
  // Waits until scrolling has come to rest. A row chosen while the list still moves could be far
  // from the middle afterwards.
  await restingTop(list.getByTestId('message.userBubble').last())
  const read = await list.evaluate((area) => {
    const middle = area.getBoundingClientRect().top + area.clientHeight / 2
    const texts = [...area.querySelectorAll('[data-testid="message.userBubble"]')]
    // Picks the message whose top is nearest to the middle of the list. With the middle at 400 px
    // and tops at 120, 380 and 610 px the distances are 280, 20 and 210, so the second is taken.
    const nearest = texts.sort(
      (a, b) => Math.abs(a.getBoundingClientRect().top - middle) - Math.abs(b.getBoundingClientRect().top - middle),
    )[0]
    return nearest?.textContent ?? ''
  })
  // The row is found again by its words, since the element itself is gone after a change of task.
  // This needs a text that occurs once in the list.
  const row = list.getByText(read, { exact: true })
  const place = await restingTop(row)

  await page.getByRole('button', { name: 'Back', exact: true }).click()
  // A different conversation in between makes sure that the place is remembered for each task and
  // not just left on the screen.
  await openTask(page, /^Explain the watering rules/)
  await page.getByRole('button', { name: 'Back', exact: true }).click()
  await openTask(page, /^Walk through all beds/)
  await expectTopAt(row, place)

  // The reload stands for closing the app: the place now has to come from what was stored.
  await page.reload()
  await expectTopAt(row, place)
})

test('history comes in above without moving what is being read, also at its very top', async ({ page, world }) => {
  await signInByEmail(page, world)
  const list = await openTask(page, /^Walk through all beds/)
  await expect(list.getByText('Bed 90 is fine.')).toBeVisible()
  const farthest = await list.evaluate(async (area) => {
    const frame = () => new Promise(requestAnimationFrame)
    const topRow = () => {
      const edge = area.getBoundingClientRect().top
      // The first stands for the rows that are not drawn.
      const rows = [...(area.firstElementChild?.children ?? [])].slice(1)
      // The first row that reaches more than 1 px below the upper edge, so one that merely touches
      // the edge from above is passed over.
      return rows.find((row) => row.getBoundingClientRect().bottom > edge + 1)
    }
    let moved = 0
    for (let page = 0; page < 2; page++) {
      const length = area.scrollHeight
      // The event scrolls nothing itself; the next line does. Going straight to 0 tests the very
      // top, where no space is left above the row to balance what comes in.
      area.dispatchEvent(new WheelEvent('wheel', { deltaY: -1 }))
      area.scrollTop = 0
      // The element is kept, not its position in the list, so the same row is measured after
      // others have been put above it.
      const row = topRow()
      // With no row the place is not a number. `Math.max` passes that on, and the comparison at
      // the end fails instead of reporting 0.
      const place = row?.getBoundingClientRect().top ?? Number.NaN
      // Waits for a page of history, taken as growth of at least 300 px. There is no limit here,
      // so if none comes the test runs into its timeout.
      while (area.scrollHeight < length + 300) await frame()
      // Ten more frames are watched, because rows may be measured and shifted only after they were
      // put in.
      for (let after = 0; after < 10; after++) {
        moved = Math.max(moved, Math.abs((row?.getBoundingClientRect().top ?? Number.NaN) - place))
        await frame()
      }
    }
    return moved
  })
  expect(farthest).toBeLessThanOrEqual(1)
})

test('a Codex task that broke off goes on in a new one', async ({ page, world }) => {
  // Signs in with an account named here instead of the default one, as the broken-off task is
  // opened from its list.
  await signInByEmail(page, world, 'iris@example.com')
  await openTask(page, /^Codex 链接确认验收/)
  await send(page, 'Please break off')
  await page.getByTestId('session.readableHistoryRecovery').click()
  // The new task opens with a message already written. It is checked before sending, so the button
  // is not pressed on an empty field.
  await expect(composerInput(page)).toContainText('Go on where')
  // More than one such button may be in the page once a second conversation has been opened. The
  // filter keeps to the one on the screen.
  await page.getByRole('button', { name: 'Send', exact: true }).filter({ visible: true }).click()
  const message = shownMessages(page).getByTestId('message.userBubble')
  // The message has to end with the title of the old task, which ties the new one to it.
  await expect(message).toHaveText(/^Go on where .* Codex 链接确认验收$/)
})

test.describe('with an agent that takes its time', () => {
  // The notice about trying again is there only for a while. A slower agent leaves enough time to
  // see it before the answer goes on.
  test.use({ agentPace: '2' })
  test('a turn that breaks off says that it will be tried again, and then how that ended', async ({ page, world }) => {
    await signInByEmail(page, world)
    const list = await openTask(page, /^Explain the watering rules/)
    await send(page, 'Have a hiccup')
    await expect(list.getByRole('button', { name: /^Trying again \(1 of 3\)/ })).toBeVisible()
    await expect(list.getByText('Here I am again')).toBeVisible()
    // Once the turn has recovered, the notice gives way to a line about the outcome. Opening that
    // line shows the error that caused the break.
    const outcome = list.getByRole('button', { name: 'Continued after an interruption' })
    await outcome.click()
    await expect(list.getByText('Try again later.')).toBeVisible()
  })
})
