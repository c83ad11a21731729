import type { Page } from '@playwright/test'
import { send } from './conversation'
import { passSignIn, signInByEmail } from './sign-in'
import { expect, test, type World } from './world'

/** A group of Ada's and Grace's of this test alone, with Ada's bot Fern. */
async function addGroup({ control }: World) {
  const laptop = (await control.computers()).find(({ accountId }) => accountId === 'ada')
  const bots = [{ name: 'Fern', owner: 'ada', deviceId: laptop?.deviceId ?? '' }]
  const { groupId } = await control.addGroup({ name: 'Balcony', people: ['ada', 'grace'], bots })
  return groupId
}
const said = (page: Page, text: string) => page.getByTestId(/^botGroup\.message\./).filter({ hasText: text })

test('two people write in a group; a message whose answer was lost stands there once', async ({
  page,
  world,
  browser,
}) => {
  const groupId = await addGroup(world)
  await signInByEmail(page, world)
  await page.goto(`/companions/groups/${groupId}`)
  const graces = await (await browser.newContext({ baseURL: world.origin })).newPage()
  await graces.goto('/')
  await passSignIn(graces, world, 'grace@example.com')
  await graces.getByRole('button', { name: 'Personal account' }).click()
  await graces.getByRole('button', { name: /^Balcony/ }).click()

  await send(page, 'The beans are up')
  await expect(said(graces, 'The beans are up')).toBeVisible()
  await send(graces, 'All seven of them')
  await expect(said(page, 'All seven of them')).toBeVisible()

  await world.control.faultHttp({
    path: `/v1/conversations/${groupId}/messages`,
    method: 'POST',
    losesAnswer: true,
    times: 1,
  })
  await send(page, 'And the peas')
  await send(page, 'Nearly')
  await expect(said(graces, 'Nearly')).toBeVisible({ timeout: 60_000 })
  await expect(said(graces, 'And the peas')).toHaveCount(1)
  await expect(said(page, 'And the peas')).toHaveCount(1)
})

test('a bot answers when its computer is there again', async ({ page, world }) => {
  const groupId = await addGroup(world)
  const laptop = (await world.control.computers()).find(({ accountId }) => accountId === 'ada')
  await signInByEmail(page, world)
  await page.goto(`/companions/groups/${groupId}`)
  await world.control.stopComputer(laptop?.deviceId ?? '')
  await send(page, '@Fern Which of them need water?')
  await page.waitForTimeout(2_000)
  await expect(page.getByTestId(/^botGroup\.message\./)).toHaveCount(1)
  await world.control.startComputer(laptop?.deviceId ?? '')
  await expect(page.getByTestId(/^botGroup\.message\./)).toHaveCount(2, { timeout: 20_000 })
})

for (const name of ['Garden Club', 'Potting Shed'])
  test(`bots carry out a plan step by step, and a failed step again: ${name}`, async ({ page, world }) => {
    await signInByEmail(page, world)
    await page.getByRole('button', { name: new RegExp(`^${name}`) }).click()
    await send(page, '@Fern Make a risky plan')
    await page.getByTestId('botGroup.plan.start').click()
    for (const next of ['continue', 'retry', 'continue', 'continue'])
      await page.getByTestId(`botGroup.followUp.${next}`).click()
    await expect(page.getByTestId('botGroup.plan.finalNote')).toBeVisible()
  })
