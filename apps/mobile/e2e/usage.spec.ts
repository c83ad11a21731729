import type { Page } from '@playwright/test'
import { composerInput } from './composer-input'
import { send, shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { expect, test, type World } from './world'

async function openTask(page: Page, world: World): Promise<string> {
  await signInByEmail(page, world)
  await page.getByText('Explain the watering rules').first().click()
  await expect(composerInput(page)).toBeVisible()
  const [computer] = await world.control.computers()
  return computer?.deviceId ?? ''
}

test('what a task costs, allows and remembers follows its turns while the menu is open', async ({ page, world }) => {
  await openTask(page, world)
  const usage = page.getByTestId('session.menu.usage')
  const quotas = page.getByTestId('session.menu.quotas')
  await world.control.holdAgents()
  await send(page, 'paint the beds')
  await page.getByTestId('session.controlsToggle').click()
  await expect(quotas).toContainText('62% left')
  const cost = await page.getByTestId('session.menu.cost').innerText()
  await expect(page.getByTestId('session.menu.memory')).toContainText('200,000 tokens')
  await world.control.letAgentsGoOn()
  // The picture is charged in another money, which has a sum of its own.
  await expect(page.getByTestId('session.menu.cost')).toContainText('¥1.20')
  await expect(page.getByTestId('session.menu.cost')).not.toContainText(cost)
  await expect(quotas).toContainText('60% left')
  await usage.click()
  await expect(page.getByTestId('usageCost.details')).toContainText('Pictures and other media')
})

test('the cost under an answer opens what it consists of', async ({ page, world }) => {
  await openTask(page, world)
  await shownMessages(page).getByTestId('message.cost').last().click()
  await expect(page.getByTestId('usageCost.details')).toContainText('estimated worth')
})

test('a quota that runs low: another account is offered before the next message, once', async ({ page, world }) => {
  const deviceId = await openTask(page, world)
  await world.control.setQuota(deviceId, 'anthropic', 96)
  await page.reload()
  await expect(composerInput(page)).toBeVisible()
  await send(page, 'Say hello')
  const question = page.getByRole('alertdialog')
  await expect(question).toContainText('studio@example.com')
  await expect(composerInput(page)).toHaveText('Say hello')
  await question.getByRole('button', { name: 'Switch' }).click()
  const list = shownMessages(page)
  await expect(list.getByTestId('message.systemCard.agent-switch')).toBeVisible()
  await expect(list.getByTestId('message.userBubble').filter({ hasText: 'Say hello' })).toBeVisible()
})
