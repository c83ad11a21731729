import type { Page } from '@playwright/test'
import { composerInput } from './composer-input'
import { shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

const userMessages = (page: Page) => shownMessages(page).getByTestId('message.userBubble')
const sendButton = (page: Page) => page.getByTestId('composer.send').filter({ visible: true })

test('on an empty home, a suggestion is tapped and sent, and the agent answers', async ({ page, world }) => {
  await signInByEmail(page, world, 'lin@example.com')
  await page.getByTestId('home.taskSuggestions.computerStatus').click()
  await expect(composerInput(page)).toContainText('Check how this computer is doing')
  await sendButton(page).click()
  await expect(userMessages(page)).toHaveCount(1)
  await expect(userMessages(page)).toContainText('Check how this computer is doing')
  await expect(page.getByTestId('message.pendingSend')).toHaveCount(0)
  await expect(shownMessages(page).getByTestId('message.agentBubble').first()).toBeVisible()
})
