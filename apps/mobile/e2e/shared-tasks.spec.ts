import type { Browser, Page } from '@playwright/test'
import { send, shownMessages } from './conversation'
import { passSignIn } from './sign-in'
import { expect, test, type World } from './world'

const TASK = 'Explain the watering rules'

async function shareGracesTask({ control }: World) {
  const laptop = (await control.computers()).find(({ accountId }) => accountId === 'grace')
  return control.shareTask({ deviceId: laptop?.deviceId ?? '', title: TASK })
}
const inAnotherBrowser = async (browser: Browser, world: World): Promise<Page> =>
  (await browser.newContext({ baseURL: world.origin })).newPage()

async function openSharing(page: Page) {
  await page.getByTestId('session.controlsToggle').filter({ visible: true }).click()
  await page.getByTestId('session.menu.sharing').click()
}

test('two people work in one task, until its owner ends that', async ({ page, world, browser }) => {
  const { path } = await shareGracesTask(world)
  await page.goto(path)
  await passSignIn(page, world, 'ada@example.com')
  await expect(shownMessages(page)).toBeVisible()
  expect(page.url()).not.toContain('#')

  const graces = await inAnotherBrowser(browser, world)
  await graces.goto('/')
  await passSignIn(graces, world, 'grace@example.com')
  await graces.getByRole('button', { name: 'Personal account' }).click()
  await graces.getByRole('button', { name: new RegExp(`^${TASK}`) }).click()

  await send(page, 'Ada asks about moss')
  await expect(shownMessages(graces).getByText('Ada asks about moss')).toBeVisible()
  await expect(shownMessages(graces).getByTestId('message.sharedAuthor')).toContainText('Ada Lovelace')
  await send(graces, 'Grace answers at once')
  await expect(shownMessages(page).getByText('Grace answers at once')).toBeVisible()
  await expect(shownMessages(page).getByTestId('message.sharedAuthor').last()).toContainText('Grace Hopper')

  await openSharing(graces)
  await expect(graces.getByTestId('sharedTask.people')).toContainText('Ada Lovelace')
  await graces.getByTestId('sharedTask.close').click()
  await graces.getByTestId('sharedTask.confirmAccept').click()
  await expect(graces.getByTestId('sharedTask.notShared')).toBeVisible()
  await expect(page.getByTestId('sharedTask.ended')).toBeVisible()
  await page.getByTestId('sharedTask.returnToTasks').click()
  await expect(page.getByTestId('devices.screen')).toBeVisible()
  await expect(page.getByRole('button', { name: new RegExp(`^${TASK}`) })).toHaveCount(1)
})
