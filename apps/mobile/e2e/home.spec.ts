/*
 * These tests check what the home shows and accepts when the network, the scripts or the app
 * itself are late or fail, and that display choices last. Most of them sign in, wait until the
 * home is drawn, then block or hold requests and load the page again. Where it matters, locators
 * are confined to #root, because a picture of the home can stand outside it before the app has
 * drawn anything.
 */
import { send, shownMessages } from './conversation'
import { holdRequests } from './held-requests'
import { untilKept } from './kept-on-device'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

test('the tasks of the last time are there before any network', async ({ page, context, world }) => {
  await signInByEmail(page, world)
  // The app's own, not those in the picture that stands there until the app has drawn them.
  const tasks = page.locator('#root').getByTestId(/^home\.(pinned|chat|projectSession)Row$/)
  await expect(tasks.first()).toBeVisible()
  // A reload before the list has been stored would find nothing to draw once the requests below
  // are cut.
  await untilKept(page, 'key-value', 'zqt.mobileHomeListCache.v2.')
  // Only the part of the label before its first comma is compared: "Sort the labels, an hour ago"
  // would count as "Sort the labels".
  const titles = () => tasks.evaluateAll((rows) => rows.map((row) => row.getAttribute('aria-label')?.split(',')[0]))
  const before = await titles()
  await context.route(/\/api\//, (route) => route.abort())
  // A handler that never connects to the server leaves the page with a socket on which nothing
  // arrives.
  await context.routeWebSocket(/./, () => {})
  await page.reload()
  await expect(tasks.first()).toBeVisible()
  await expect.poll(titles).toEqual(before)
})

test('a network that fails in the middle of a start delays the connection, not the user', async ({
  page,
  context,
  world,
}) => {
  await signInByEmail(page, world)
  const task = page.locator('#root').getByRole('button', { name: /^Explain the watering rules/ })
  await expect(task).toBeVisible()
  await untilKept(page, 'key-value', 'zqt.mobileHomeListCache.v2.')
  // The home is there, and what reaches the computers is read behind it.
  const behindHome = /\/(?:computers|later-bridges)-[^/]*\.js/
  // Only these scripts fail, so the home still starts and the message can be written, but it has
  // to wait as pending.
  await context.route(behindHome, (route) => route.abort())
  await page.reload()
  await task.click()
  await send(page, 'Fail gently')
  await expect(page.getByTestId('message.pendingSend')).toBeVisible()
  await expect(page.getByText(/^Connecting/).filter({ visible: true })).toBeVisible()
  await context.unroute(behindHome)
  await expect(page.getByTestId('message.pendingSend')).toHaveCount(0)
  // Exactly one bubble: the waiting message must be neither lost nor sent twice when the scripts
  // can be read again.
  await expect(shownMessages(page).getByTestId('message.userBubble').filter({ hasText: 'Fail gently' })).toHaveCount(1)
})

test('the home stands, and can be tapped, before the app itself is there', async ({ page, context, world }) => {
  await signInByEmail(page, world)
  // Not confined to #root, since here the task has to be there before the app is.
  const task = page.getByRole('button', { name: /^Explain the watering rules/ })
  await expect(task).toBeVisible()
  const holdApp = async () => {
    const letIn = await holdRequests(context, '**/*.js')
    // Waiting for the load event would never end while the scripts are held, so this goes on as
    // soon as the answer begins to arrive.
    await page.goto('/', { waitUntil: 'commit' })
    return letIn
  }
  let letAppIn = await holdApp()
  // The tap falls while the scripts are still held; once let in, the app has to act on it and open
  // the task.
  await task.click()
  letAppIn()
  await expect(page).toHaveURL(/\/sessions\//)

  // It belongs to who is signed in.
  await page.goBack()
  await page.getByTestId('home.chromeMenu').click()
  await page.getByRole('button', { name: 'Sign out' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Sign out' }).last().click()
  await expect(page.getByTestId('login.title')).toBeVisible()
  letAppIn = await holdApp()
  // Without this wait the count of zero could pass on a page that has not been parsed yet.
  await expect(page.locator('#root')).toBeAttached()
  await expect(task).toHaveCount(0)
  letAppIn()
})

test('a browser keeps the scripts that it has read', async ({ page, world }) => {
  // A script that comes from the browser's cache has a transferSize of 0, so only those read over
  // the network are listed.
  const readScripts = async () => {
    await page.waitForLoadState('networkidle')
    return page.evaluate(() =>
      (performance.getEntriesByType('resource') as PerformanceResourceTiming[]).flatMap(({ name, transferSize }) =>
        name.endsWith('.js') && transferSize > 0 ? [name] : [],
      ),
    )
  }
  await signInByEmail(page, world)
  const known = await readScripts()
  // An empty list would let the comparison below pass without having checked anything.
  expect(known).not.toEqual([])
  await page.goto('/')
  expect((await readScripts()).filter((name) => known.includes(name))).toEqual([])
})

test('teammates can leave the home for the menu, and tasks are found by whose they are', async ({ page, world }) => {
  await signInByEmail(page, world)
  const strip = page.getByTestId('home.teammatesStrip')
  const choose = async (...entries: (string | RegExp)[]) => {
    await page.getByTestId('home.displaySettingsButton').click()
    for (const entry of entries) await page.getByTestId(entry).click()
    await page.keyboard.press('Escape')
  }
  await expect(strip).toBeVisible()
  await choose('menu.teammates.showCollapsedAvatars')
  await expect(strip).toBeHidden()
  await page.reload()
  // The row shows that the home has been drawn again; only then does a hidden strip mean that the
  // choice was kept.
  await expect(page.getByRole('button', { name: /^Morning round/ })).toBeVisible()
  await expect(strip).toBeHidden()

  await page.getByTestId('home.chromeMenu').click()
  await page.getByTestId('menu.teammates').click()
  await page.getByTestId('home.teammates').getByRole('button', { name: /^Fern/ }).click()
  await expect(page.getByTestId('session.screen').filter({ visible: true })).toBeVisible()
  await page.goto('/')

  await choose('menu.filter', 'menu.filter.teammates', /^menu\.filter\.teammate:.*moss/)
  await expect(page.getByRole('button', { name: /^Morning round/ })).toHaveCount(0)
  await expect(page.getByRole('button', { name: /^Sort the labels/ })).toBeVisible()
})
