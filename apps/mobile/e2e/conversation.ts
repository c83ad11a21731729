import type { Page } from '@playwright/test'
import { composerInput } from './composer-input'

/** Of the conversation in front: those that were left stay in the page, out of sight. */
export const shownMessages = (page: Page) => page.getByTestId('session.messages').filter({ visible: true })

export async function send(page: Page, text: string): Promise<void> {
  await composerInput(page).fill(text)
  await page.getByRole('button', { name: 'Send', exact: true }).filter({ visible: true }).click()
}
