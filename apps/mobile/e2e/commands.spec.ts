/*
 * Sends commands from the composer of an open task and checks who deals with them: the phone
 * itself, a conversation beside the task, a plugin of the computer, or another agent. The tests
 * start from the same signed-in task, through a helper that also gives a way to say something and
 * the list of shown messages. Answers of the phone are recognised by their system cards, the
 * others by the text or title that appears.
 */
import type { Page } from '@playwright/test'
import { composerInput } from './composer-input'
import { send, shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { expect, test, type World } from './world'

async function openTask(page: Page, world: World) {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  const say = async (text: string) => {
    await send(page, text)
    // Waits until the composer has given up the text, so that the next command is not typed while
    // the last one is still standing there.
    await expect(composerInput(page)).not.toHaveText(text)
  }
  return { say, list: shownMessages(page) }
}

test('a command of the phone is answered by a card, not by the agent', async ({ page, world }) => {
  const { say, list } = await openTask(page, world)
  await say('/pwd')
  await expect(list.getByTestId('message.systemCard.pwd')).toContainText('garden-diary')
  await say('/context')
  await expect(list.getByTestId('message.systemCard.context')).toContainText('200,000 tokens')
  await say('/status')
  await expect(list.getByTestId('message.systemCard.status')).toContainText('Sonnet 5')
  // Checked after three cards have come, when a command sent on as a message would have had time
  // to appear. The exact match looks for the bare command and leaves longer texts that contain it
  // out of account.
  await expect(list.getByText('/pwd', { exact: true })).toHaveCount(0)
})

test('a question aside gets a conversation of its own, which leads back when it is put away', async ({
  page,
  world,
}) => {
  const { say } = await openTask(page, world)
  await say('/side Say hello')
  await expect(page.getByText('Beside “Explain the watering rules”')).toBeVisible()
  // The words after the command are put into the new composer as a draft. They are not sent, which
  // is why the test presses Send itself.
  await expect(composerInput(page)).toHaveText('Say hello')
  await page.getByRole('button', { name: 'Send', exact: true }).filter({ visible: true }).click()
  await expect(page.getByTestId('message.userBubble').filter({ hasText: 'Say hello', visible: true })).toBeVisible()
  await page.getByTestId('session.controlsToggle').filter({ visible: true }).click()
  await page.getByTestId('session.archiveButton').click()
  // Archiving the side conversation has to land on the task it was begun from, not on the home
  // screen.
  await expect(page.getByTestId('session.title').filter({ visible: true })).toHaveText('Explain the watering rules')
})

test('a message is handed to a plugin of the computer by its command', async ({ page, world }) => {
  await openTask(page, world)
  await composerInput(page).fill('$cal')
  await page.getByRole('button', { name: /Calendar/ }).click()
  // Choosing the suggestion replaces the typed "$cal" by the full command; the pattern leaves room
  // for what follows it.
  await expect(composerInput(page)).toHaveText(/^\$calendar/)
  await page.getByRole('button', { name: 'Send', exact: true }).click()
  await expect(page.getByText('Watering days can stand in your calendar.').first()).toBeVisible()
})

test('another agent goes on with the task', async ({ page, world }) => {
  const { list } = await openTask(page, world)
  await page.getByTestId('session.controlsToggle').click()
  await page.getByTestId('session.menu.model').click()
  await page.getByRole('button', { name: /^GPT-6 Codex, / }).click()
  await page.getByText('Continue', { exact: true }).click()
  await expect(list.getByTestId('message.systemCard.agent-switch')).toContainText('Claude Code → Codex · GPT-6 Codex')
})
