/*
 * Gives one person two organisations with a computer in each, and switches between them in the
 * app. Drafts, messages and computers of one must not show in the other, and must be there again
 * on return. A failed switch in between has to leave her where she was.
 */
import type { Page } from '@playwright/test'
import { composerInput } from './composer-input'
import { send, shownMessages } from './conversation'
import { passSignIn } from './sign-in'
import { expect, test } from './world'

/**
 * Matches the start of the button's name, since more text can follow the title.
 */
const watering = /^Explain the watering rules/

async function changeTo(page: Page, organisation: RegExp): Promise<void> {
  await page.getByTestId('home.chromeMenu').click()
  await page.getByTestId('menu.accounts').click()
  await page.getByRole('button', { name: organisation }).click()
}

/** Both computers have tasks of the same names: only the computer's own name tells them apart. */
test('somebody who works for two organisations keeps them apart', async ({ page, world }) => {
  const { control } = world
  const { id } = await control.addPerson({
    ...{ name: 'Rose Marsh', email: 'rose@example.com' },
    organisations: ['org-aurora', 'org-borealis'],
  })
  // The account of a person in an organisation is named after both ids, so each computer belongs
  // to one of her two accounts.
  await control.addComputer({ accountId: `${id}-org-aurora`, name: 'Dome' })
  await control.addComputer({ accountId: `${id}-org-borealis`, name: 'Printing Press' })
  const leave = page.getByRole('button', { name: 'Leave account' })
  // The question can come up at any switch. Playwright runs this handler whenever the button is in
  // the way of a step, so no step has to expect it.
  await page.addLocatorHandler(leave, () => leave.click())

  await page.goto('/')
  await passSignIn(page, world, 'rose@example.com')
  await page.getByRole('button', { name: /^Aurora Observatory/ }).click()
  await page.getByRole('button', { name: watering }).click()
  // Left unsent on purpose: the draft must be missing in the other organisation's task of the same
  // name, and be back later.
  await composerInput(page).fill('For the astronomers')
  await page.getByTestId('session.backButton').click()
  await page.getByTestId('home.chromeMenu').click()
  await expect(page.getByTestId('home.chromeDrawer')).toContainText('Aurora Observatory')
  await page.keyboard.press('Escape')

  // The service can't say yet who she is over there: she stays where she is, and is told so.
  await control.faultHttp({ path: '/api/auth/account/exchange', status: 503, times: 1 })
  await changeTo(page, /^Borealis Press/)
  // The fault is used up by the first attempt. Closing the message leads back to the list of
  // accounts, so the second tap needs no way through the menu.
  await page.getByRole('alertdialog').getByRole('button').click()
  await page.getByRole('button', { name: /^Borealis Press/ }).click()
  await expect(page.getByText('Printing Press').first()).toBeVisible()
  await expect(page.getByText('Dome')).toHaveCount(0)

  await page.getByRole('button', { name: watering }).click()
  await expect(composerInput(page)).toHaveText('')
  await send(page, 'Which plants are thirsty today?')
  await page.getByTestId('session.backButton').click()
  await changeTo(page, /^Aurora Observatory/)
  await expect(page.getByText('Dome').first()).toBeVisible()
  await page.getByRole('button', { name: watering }).click()
  await expect(composerInput(page)).toHaveText('For the astronomers')
  // The title is the same in both organisations, so a conversation stored by title alone would
  // show the other's message here.
  await expect(shownMessages(page).getByText('Which plants are thirsty today?')).toHaveCount(0)
  await page.getByTestId('session.backButton').click()

  // What she asked before she left has been answered meanwhile.
  await changeTo(page, /^Borealis Press/)
  await page.getByRole('button', { name: watering }).click()
  await expect(shownMessages(page).getByText('Which plants are thirsty today?')).toBeVisible()
  await expect(page.getByTestId('message.agentBubble')).toHaveCount(2)
})
