/*
 * Checks how the task list and a conversation share the window at three widths: side by side, one
 * at a time, and with the list as a drawer over the conversation. Places are compared as distances
 * from the top of the window: `restingTop` gives one to start from, and `expectTopAt` asks for it
 * again after moving about. `scrolledHome` scrolls the list first, so that a list which jumped
 * back to its start would be noticed.
 */
import type { Locator, Page } from '@playwright/test'
import { shownMessages } from './conversation'
import { touchScreen } from './finger'
import { expectTopAt, restingTop } from './place-on-screen'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

const task = (page: Page, title: string) => page.getByRole('button', { name: new RegExp(`^${title}`) })
const title = (page: Page) => page.getByTestId('session.title')
const message = (page: Page, text: string) => shownMessages(page).getByText(text)

async function scrollAt(page: Page, place: Locator, by: number) {
  // The wheel acts on whatever lies under the pointer, so hovering decides whether the list or the
  // conversation scrolls.
  await place.hover()
  await page.mouse.wheel(0, by)
}

/** Scrolls the home list, and tells where a task stands then. */
async function scrolledHome(page: Page) {
  const row = task(page, 'Sort the labels by name')
  // The last to come above the list.
  await expect(page.getByTestId('home.teammatesStrip')).toBeVisible()
  // Scrolling down by 200 lifts the row by as much: a row resting at 520 is expected at 320.
  const top = (await restingTop(row)) - 200
  await scrollAt(page, task(page, 'Add a reminder'), 200)
  await expectTopAt(row, top)
  return { row, top }
}

test.describe('in a wide window', () => {
  test.use({ viewport: { width: 1280, height: 600 }, isMobile: false })

  test('the list stays beside the conversations, and each is found again as it was left', async ({ page, world }) => {
    await signInByEmail(page, world)
    const { row, top } = await scrolledHome(page)
    await task(page, 'Walk through all beds').click()
    await expect(message(page, 'What about bed 90?')).toBeInViewport()
    // Opening a conversation beside the list must not move the list.
    await expectTopAt(row, top)

    // A negative distance scrolls back to earlier messages, away from the end where the
    // conversation opened.
    await scrollAt(page, message(page, 'What about bed 90?'), -300)
    await expect(message(page, 'What about bed 90?')).not.toBeInViewport()
    // Measured after the scrolling has come to rest; this is the place that has to be found again
    // after the visit to another conversation.
    const reading = await restingTop(message(page, 'What about bed 89?'))
    await task(page, 'Sort the labels by name').click()
    await expect(title(page)).toHaveText('Sort the labels by name')
    await expect(message(page, 'They are sorted by name now')).toBeInViewport()
    await task(page, 'Walk through all beds').click()
    await expect(title(page)).toHaveText('Walk through all beds')
    await expectTopAt(message(page, 'What about bed 89?'), reading)

    // The divider follows the pointer as far as the list can be read.
    await page.mouse.move(405, 300)
    await page.mouse.down()
    // The pointer goes to 250, but the divider stops earlier: the conversation begins at 300 and
    // the list keeps a width of 299. The steps produce the moves in between that a drag consists
    // of.
    await page.mouse.move(250, 302, { steps: 8 })
    await page.mouse.up()
    await expect.poll(async () => (await page.getByTestId('session.screen').boundingBox())?.x).toBe(300)
    expect((await page.getByTestId('home.taskList').boundingBox())?.width).toBe(299)

    // Three picks from the list are one step away from where they began.
    await page.getByRole('button', { name: 'Back', exact: true }).click()
    await expect(title(page)).toHaveCount(0)
    await expect(page).toHaveURL('/')

    // Opened from a link, a conversation has no home screen behind it, and yet the list beside it.
    await task(page, 'Walk through all beds').click()
    await expect(title(page)).toHaveText('Walk through all beds')
    await page.reload()
    await task(page, 'Add a reminder').click()
    await expect(title(page)).toHaveText('Add a reminder for the basil')
    await expect(message(page, 'the basil is checked first')).toBeInViewport()
  })
})

test.describe('on a phone', () => {
  test.use({ viewport: { width: 412, height: 600 } })

  test('coming back from a conversation finds the list at its place', async ({ page, world }) => {
    await signInByEmail(page, world)
    const { row, top } = await scrolledHome(page)
    await row.click()
    await expect(title(page)).toHaveText('Sort the labels by name')
    // Here the list makes room for the conversation, so its place has to be restored on the way
    // back and not merely kept.
    await expect(row).toHaveCount(0)
    await page.getByRole('button', { name: 'Back', exact: true }).click()
    await expectTopAt(row, top)
  })
})

test.describe('where a list has room only over the conversation', () => {
  test.use({ viewport: { width: 700, height: 900 }, isMobile: false })

  test('a pull brings it in with the finger, and a choice sends it away', async ({ page, world }) => {
    await signInByEmail(page, world)
    await task(page, 'Explain the watering rules').click()
    await expect(message(page, 'Plants it does not know get three days.')).toBeVisible()

    const drawer = page.getByTestId('sessionListDrawer')
    const list = drawer.getByTestId('home.taskList')
    // The right edge of the list tells how far the drawer has come in; without a box to measure it
    // counts as 0.
    const right = async () => {
      const box = await list.boundingBox()
      return box ? box.x + box.width : 0
    }
    const finger = await touchScreen(page)
    await finger.down(100, 500)
    await finger.moveTo(200, 502)
    // The finger has gone 100 to the right, and the edge has to be near that. The upper bound
    // shows that the drawer follows the finger instead of springing open.
    await expect.poll(right).toBeGreaterThan(60)
    expect(await right()).toBeLessThan(110)
    await finger.moveTo(350, 503)
    // Now 250 from where the finger came down. Letting go there has to carry the drawer the rest
    // of the way, beyond 395.
    await expect.poll(right).toBeGreaterThan(220)
    await finger.up()
    await expect.poll(right).toBeGreaterThan(395)

    await drawer.getByRole('button', { name: /^Sort the labels by name/ }).click()
    await expect(drawer).toHaveCount(0)
    await expect(title(page)).toHaveText('Sort the labels by name')
    await page.getByRole('button', { name: 'Open session list' }).click()
    await expect.poll(right).toBeGreaterThan(395)
    // Rows answer to a drag themselves; beside them it sends the list away.
    await finger.down(650, 400)
    // A pull of 180 to the left: from an edge at 400 that leaves about 220, below the bound of
    // 260. Letting go then has to close the drawer.
    await finger.moveTo(470, 402)
    await expect.poll(right).toBeLessThan(260)
    await finger.up()
    await expect(drawer).toHaveCount(0)
    await page.getByRole('button', { name: 'Back', exact: true }).click()
    await expect(page).toHaveURL('/')
  })

  test('word of a lost computer can be read to its end, and never lies over the list', async ({ page, world }) => {
    await signInByEmail(page, world)
    await task(page, 'Explain the watering rules').click()
    for (const { deviceId } of await world.control.computers()) await world.control.stopComputer(deviceId)
    const banner = page.getByTestId('connection.banner').filter({ visible: true })
    // A banner without a box counts as 0 high, so the poll goes on instead of failing on `null`.
    const height = async () => (await banner.boundingBox())?.height ?? 0
    await expect(banner).toBeVisible()
    // Taken before the tap, since the height itself is the proof: the whole text needs more room
    // than the shortened one.
    const before = await height()
    await page.getByTestId('connection.readWhole').filter({ visible: true }).click()
    await expect.poll(height).toBeGreaterThan(before)
    await page.getByRole('button', { name: 'Open session list' }).click()
    await expect(page.getByTestId('sessionListDrawer')).toBeVisible()
    await expect(banner).toHaveCount(0)
  })
})

test('a home that opens again shows every task where it stays', async ({ page, world }) => {
  await signInByEmail(page, world)
  await expect(page.getByTestId('home.teammatesStrip')).toBeVisible()
  // Lets the list settle before the reload, so that the second start is the one of a home that was
  // already complete.
  await restingTop(task(page, 'Add a reminder'))
  // Takes effect with the reload below and runs ahead of the page's own scripts, so the row is
  // watched from its first frame.
  await page.addInitScript(() => {
    const places = new Set<number>()
    Object.assign(window, { places })
    const look = () => {
      const row = document.querySelector('[aria-label^="Add a reminder"]')?.getBoundingClientRect()
      // Frames in which the row is missing or has no height are left out. The tops are not
      // rounded, so even a shift by part of a pixel would be a second entry.
      if (row?.height) places.add(row.top)
      requestAnimationFrame(look)
    }
    look()
  })
  await page.reload()
  await restingTop(task(page, 'Add a reminder'))
  await expect(page.getByTestId('home.teammatesStrip')).toBeVisible()
  // One entry means that the row stood at the same height in each frame in which it was seen, also
  // while the strip above it came in.
  expect(await page.evaluate(() => [...(window as unknown as { places: Set<number> }).places])).toHaveLength(1)
})
