/*
 * Covers the ways into and out of an account: password, code by email, organisation, Apple, a
 * change between accounts, suspension and deletion. `signInByPassword` and `chooseInMenu` do the
 * repeated steps, and `world.control` supplies the codes that would arrive by mail. The watering
 * task serves as the mark of Ada's account: its button shows that her tasks are loaded, and its
 * absence that nothing of hers is left in another account.
 */
import type { Page } from '@playwright/test'
import { shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

const watering = /^Explain the watering rules/

/**
 * Tries the passwords in turn and expects all but the last to be refused. With `guess` and
 * `sandbox`, the first round agrees to the terms and waits for the error, and the second does
 * neither. A single password gets the consent but no check, so the caller has to check the
 * outcome. Rounds are told apart by value, so the passwords must differ.
 */
async function signInByPassword(page: Page, username: string, ...passwords: string[]): Promise<void> {
  await page.getByRole('button', { name: 'Use a password' }).click()
  await page.getByTestId('login.usernameInput').fill(username)
  await page.getByRole('button', { name: 'Continue' }).click()
  for (const password of passwords) {
    await page.getByTestId('login.passwordInput').fill(password)
    await page.getByTestId('login.submitButton').click()
    const agree = page.getByTestId('login.consentAgree')
    if (password === passwords[0]) await agree.click()
    // Waiting for the error also keeps the next password from being typed before this one is
    // refused.
    if (password !== passwords.at(-1)) await expect(page.getByTestId('login.error')).toBeVisible()
  }
}

async function chooseInMenu(page: Page, name: string): Promise<void> {
  await page.getByTestId('home.chromeMenu').click()
  await page.getByTestId(`menu.${name}`).click()
}

test('a wrong password says so, the right one signs in, also past a captcha', async ({ page, world }) => {
  await page.goto('/')
  await signInByPassword(page, 'ada@example.com', 'guess', 'sandbox')
  await expect(page.getByRole('button', { name: watering })).toBeVisible()

  await chooseInMenu(page, 'sign-out')
  // The name matches as a part of a label, so `last` settles on one button if several fit.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Sign out' }).last().click()
  await page.getByRole('button', { name: 'Use an email address' }).click()
  await page.getByTestId('login.emailInput').fill('captcha@example.com')
  await page.getByRole('checkbox').click()
  await page.getByRole('button', { name: 'Continue' }).click()
  await page.getByRole('button', { name: 'Code by email' }).click()
  await page.frameLocator('iframe').getByRole('button', { name: 'Fail on purpose' }).click()
  await page.getByTestId('login.captcha.retry').click()
  // Locators look the frame up again at each use, so this reaches the one shown after the retry.
  await page.frameLocator('iframe').getByRole('button', { name: 'I am a person' }).click()
  await page.getByTestId('login.codeInput').fill(await world.control.codeFor('captcha@example.com'))
  // The screen must be there first: `toBeHidden` also passes on a page that has not drawn anything
  // yet.
  await expect(page.getByTestId('devices.screen')).toBeVisible()
  await expect(page.getByRole('button', { name: watering })).toBeHidden()
})

test('signs in through an organisation with a second check, and adds an account through Apple', async ({
  page,
  world,
}) => {
  await page.goto('/')
  await page.getByRole('button', { name: 'Company account' }).click()
  await page.getByTestId('login.organizationInput').fill('aurora')
  await page.getByRole('button', { name: 'Continue' }).click()
  await page.getByTestId('login.consentAgree').click()
  await page.getByRole('button', { name: 'Aurora staff login' }).click()
  await page.getByRole('button', { name: /Vera/ }).click()
  await page.getByRole('button', { name: 'Send code' }).click()
  await page.getByTestId('login.codeInput').fill(await world.control.codeFor('vera@aurora.example'))
  await expect(page.getByTestId('devices.screen')).toBeVisible()

  await chooseInMenu(page, 'accounts')
  await page.getByTestId('accountSwitcher.addAccount').click()
  await page.getByRole('button', { name: 'Sign in with Apple' }).click()
  await page.getByTestId('login.consentAgree').click()
  await page.getByRole('button', { name: /Ada/ }).click()
  await expect(page.getByRole('button', { name: watering })).toBeVisible()
  await chooseInMenu(page, 'accounts')
  // The organisation's account must still be on offer after the second sign-in, and not greyed
  // out.
  await expect(page.getByRole('button', { name: /^Aurora Observatory/ })).toBeEnabled()
})

test('adds an account and changes between both without mixing them', async ({ page, world }) => {
  await world.control.addPerson({ name: 'Mary', email: 'mary@example.com' })
  // A task is at work on Ada's computer: as soon as the phone knows of it, leaving her account asks first.
  const leave = page.getByRole('button', { name: 'Leave account' })
  await page.addLocatorHandler(leave, () => leave.click())
  await signInByEmail(page, world)
  await expect(page.getByRole('button', { name: watering })).toBeVisible()

  await chooseInMenu(page, 'accounts')
  await page.getByTestId('accountSwitcher.addAccount').click()
  await expect(page.getByTestId('login.title')).toHaveText('Add an account')
  // Giving up halfway must leave the current account signed in with its tasks.
  await page.getByTestId('login.closeButton').click()
  await expect(page.getByRole('button', { name: watering })).toBeVisible()

  await chooseInMenu(page, 'accounts')
  await page.getByTestId('accountSwitcher.addAccount').click()
  await signInByPassword(page, 'mary@example.com', 'sandbox')
  await expect(page.getByText('Connect a computer')).toBeVisible()

  // There and back while the first change still fetches its tasks.
  const changeTo = async (name: string) => {
    await chooseInMenu(page, 'accounts')
    await page.getByRole('button', { name }).click()
    // The sheet has to be gone before the next change, which opens the menu beneath it.
    await expect(page.getByTestId('accountSwitcher.sheet')).toBeHidden()
  }
  await changeTo('Ada Lovelace, ada@example.com')
  await changeTo('Mary, mary@example.com')
  await expect(page.getByText('Connect a computer')).toBeVisible()
  // A count of 0 would pass at once. Waiting for a quiet network gives late answers for Ada the
  // chance to turn up wrongly in Mary's list.
  await page.waitForLoadState('networkidle')
  await expect(page.getByRole('button', { name: watering })).toHaveCount(0)
  await changeTo('Ada Lovelace, ada@example.com')
  await expect(page.getByRole('button', { name: watering })).toBeVisible()

  // The account in use has to be remembered on the device, not just in the running page.
  await page.reload()
  await expect(page.getByRole('button', { name: watering })).toBeVisible()
})

test.describe('in a wide window', () => {
  test.use({ viewport: { width: 1280, height: 800 }, isMobile: false })

  test('another account begins at home, with nothing of the last one', async ({ page, world }) => {
    await world.control.addPerson({ name: 'Mary', email: 'mary@example.com' })
    const leave = page.getByRole('button', { name: 'Leave account' })
    await page.addLocatorHandler(leave, () => leave.click())
    await signInByEmail(page, world)
    await chooseInMenu(page, 'accounts')
    await page.getByTestId('accountSwitcher.addAccount').click()
    await signInByPassword(page, 'mary@example.com', 'sandbox')
    await expect(page.getByText('Connect a computer')).toBeVisible()
    await chooseInMenu(page, 'accounts')
    await page.getByRole('button', { name: 'Ada Lovelace, ada@example.com' }).click()

    await page.getByRole('button', { name: watering }).click()
    await expect(shownMessages(page).getByText('Plants it does not know get three days.')).toBeVisible()
    await chooseInMenu(page, 'accounts')
    await page.getByRole('button', { name: 'Mary, mary@example.com' }).click()
    await expect(page.getByTestId('accountSwitcher.sheet')).toBeHidden()
    await expect(page.getByText('Connect a computer')).toBeVisible()
    // In this width the list and a task stand side by side, so both the address and the missing
    // session screen are checked: Ada's open task must not stay beside Mary's list.
    await expect(page).toHaveURL('/')
    await expect(page.getByTestId('session.screen')).toHaveCount(0)
  })
})

test('a start without the service shows the user and recovers by itself', async ({ page, world }) => {
  await signInByEmail(page, world)
  await expect(page.getByRole('button', { name: watering })).toBeVisible()
  // Only calls to the service fail; the page itself still loads, and the name must come from what
  // the device has kept.
  await page.route('**/api/**', (route) => route.abort())
  await page.reload()
  await expect(page.getByTestId('devices.screen')).toBeVisible()
  await page.getByTestId('home.chromeMenu').click()
  await expect(page.getByText('ada@example.com')).toBeVisible()
  await page.keyboard.press('Escape')
  await page.unroute('**/api/**')
  // Nothing is reloaded or tapped after the route is lifted, so the app has to try again by
  // itself. The long limit leaves room for its pauses between attempts.
  await expect(page.getByRole('button', { name: watering })).toBeVisible({ timeout: 40_000 })
})

test('an account that was suspended leads back to the sign-in screen, which says so', async ({ page }) => {
  await page.goto('/')
  // As the only password is also the last, the helper expects no error, and the message is checked
  // here.
  await signInByPassword(page, 'suspended@example.com', 'sandbox')
  await expect(page.getByTestId('login.error')).toHaveText('This account is not available at the moment.')
})

test('a relay that refuses a revoked token is reached again with a new one', async ({ page, world }) => {
  await signInByEmail(page, world)
  await expect(page.getByRole('button', { name: watering })).toBeVisible()
  await world.control.expireAccessTokens()
  // The wait begins before the connections are closed and is awaited after that. Begun later, it
  // could miss a renewal that was already over.
  const renewed = page.waitForResponse('**/api/auth/refresh')
  await world.control.closeConnections({})
  await renewed
  await page.getByRole('button', { name: watering }).click()
  const conversation = shownMessages(page)
  await expect(conversation.getByText('Plants it does not know get three days.')).toBeVisible()
})

test('deletes the account and follows that on the sign-in screen', async ({ page, world }) => {
  await signInByEmail(page, world)
  await chooseInMenu(page, 'delete-account')
  await page.getByRole('checkbox').click()
  await page.getByRole('button', { name: 'Send code' }).click()
  // A wrong code must show an error and leave the form usable, because the right one is entered in
  // the same field next.
  await page.getByTestId('accountDeletion.codeInput').fill('000000')
  await page.getByTestId('accountDeletion.confirm').click()
  await expect(page.getByTestId('accountDeletion.error')).toBeVisible()
  await page.getByTestId('accountDeletion.codeInput').fill(await world.control.codeFor('ada@example.com'))
  await page.getByTestId('accountDeletion.confirm').click()
  await expect(page.getByTestId('login.accountDeletionStatus')).toContainText('Account deletion scheduled')
})
