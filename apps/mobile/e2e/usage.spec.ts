/*
 * Checks in a browser what a task shows about its cost, quotas and memory, and what happens when a
 * quota is nearly used up. Each scenario signs in through the page and changes the sandbox from
 * behind through `world.control`, then waits for the page to follow without a reload. What the
 * sandbox must hold or lack is mostly set before the step that would show it, so that the first
 * state can be told from the later one.
 */
import type { Page } from '@playwright/test'
import { composerInput } from './composer-input'
import { send, shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { expect, test, type World } from './world'

/**
 * Signs in, opens the task and returns only once its composer is visible, so that a caller can
 * send or open the menu at once. The result is the id of the first computer, or an empty string
 * when the world lists none.
 */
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
  // The agents are held before the message goes out. Otherwise the turn could end while the menu
  // is being opened, and 62% might already have become 60%.
  await world.control.holdAgents()
  await send(page, 'paint the beds')
  await page.getByTestId('session.controlsToggle').click()
  await expect(quotas).toContainText('62% left')
  // `innerText` reads once and does not retry, so it comes after the wait for the quotas and
  // before the agents go on.
  const cost = await page.getByTestId('session.menu.cost').innerText()
  await expect(page.getByTestId('session.menu.memory')).toContainText('200,000 tokens')
  await world.control.letAgentsGoOn()
  // The picture is charged in another money, which has a sum of its own.
  await expect(page.getByTestId('session.menu.cost')).toContainText('¥1.20')
  // The yen sum alone could appear beside an unchanged first sum. This line requires that the
  // earlier text is gone too, so both sums have moved.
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
  await signInByEmail(page, world)
  const [computer] = await world.control.computers()
  // The number is the share that is used, while the page shows what is left: 96 leaves 4%, just as
  // 20 appears as 80% in the last scenario.
  await world.control.setQuota(computer?.deviceId ?? '', 'anthropic', 96)
  const question = page.getByRole('alertdialog')
  // The anchors demand the whole text of a bubble, so a longer message that merely contains it
  // does not count. The text enters the pattern unescaped and must therefore hold no special
  // characters.
  const bubble = (text: string) =>
    shownMessages(page)
      .getByTestId('message.userBubble')
      .filter({ hasText: new RegExp(`^${text}$`) })
  const open = async (title: string) => {
    await page.getByText(title).first().click()
    // By the time that this is known, the computer has also said which other account there is.
    await page.getByTestId('session.controlsToggle').filter({ visible: true }).click()
    await expect(page.getByTestId('session.menu.quotas')).toContainText('% left')
    // The menu has to be gone before the caller writes its message.
    await page.keyboard.press('Escape')
    await expect(page.getByTestId('session.menu.quotas')).toBeHidden()
  }

  await open('Explain the watering rules')
  await send(page, 'Say hello')
  await expect(question).toContainText('studio@example.com')
  // The message stays where it was written until there is an answer.
  await expect(composerInput(page)).toHaveText('Say hello')
  await question.getByRole('button', { name: 'More' }).click()
  await question.getByRole('button', { name: 'Turn off for this task' }).click()
  await expect(bubble('Say hello')).toBeVisible()
  // Nobody answers a question here. As a message is held back until there is an answer, its bubble
  // proves that none was asked.
  await send(page, 'Say goodbye')
  await expect(bubble('Say goodbye')).toBeVisible()

  await page.goBack()
  // The question was turned off for the first task only, so a second task has to ask again.
  await open('Sort the labels by name')
  await send(page, 'Say hello')
  await question.getByRole('button', { name: 'Switch' }).click()
  await expect(shownMessages(page).getByTestId('message.systemCard.agent-switch')).toContainText('to spare a limit')
  await expect(bubble('Say hello')).toBeVisible()
})

test('a computer that says nothing about its quotas holds up nobody else’s', async ({ page, world }) => {
  const { deviceId: other } = await world.control.computer('Studio Mini')
  // `null` means that no quota is known for this provider, which differs from 0. It is set before
  // signing in, so the list of models never sees a number first.
  await world.control.setQuota(other, 'openai', null)
  await openTask(page, world)
  await page.getByTestId('session.controlsToggle').click()
  await page.getByTestId('session.menu.model').click()
  const row = (name: string) => page.getByRole('button', { name: new RegExp(`^${name}`) })
  await expect(row('GPT-6 Codex')).toContainText('38%')
  await expect(row('Sonnet 5')).toContainText('62%')
  // A negative check passes at once if the text is absent. It follows the two rows with numbers,
  // which shows that those arrived while this one was still without.
  await expect(row('GPT-6 Spark')).not.toContainText('%')
  await world.control.setQuota(other, 'openai', 20)
  await expect(row('GPT-6 Spark')).toContainText('80%')
})
