/*
 * Checks that the app can be used without sight, without a pointer, with a finger and in another
 * language. The helpers read the live page: focus and the accessibility tree for keyboard and
 * screen reader, measured boxes for button sizes and cut text. Those that look for faults return
 * the offenders by name, so a failed comparison with an empty list says what is wrong. An empty
 * page would pass as well, so the tests wait for something visible before they measure.
 */
import type { Page } from '@playwright/test'
import { composerInput } from './composer-input'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

/**
 * When focus is inside a frame, the active element of the outer page is the frame itself, whose
 * title then serves as its name.
 */
const focused = (page: Page) =>
  page.evaluate(
    () => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.getAttribute('title'),
  )

/** Goes on by Tab, as somebody does who has no other way. */
async function tabTo(page: Page, name: RegExp, key = 'Tab') {
  // Presses before it looks, so a control that already has the focus is not found until the focus
  // comes round again. After 40 presses it gives up, which also catches a place that the focus
  // cannot leave.
  for (let step = 0; step < 40; step++) {
    await page.keyboard.press(key)
    if (name.test((await focused(page)) ?? '')) return
  }
  throw new Error(`The keyboard does not reach ${name}`)
}

/**
 * Matches whole roles only, so that a tablist does not pass as a tab.
 */
const CONTROLS = /^(button|link|textbox|checkbox|radio|switch|slider|menuitem|menuitemcheckbox|tab|dialog|alertdialog)$/

/** What the browser tells a screen reader that can be used: each as its role and name. */
async function spokenControls(page: Page): Promise<string[]> {
  const browser = await page.context().newCDPSession(page)
  const { nodes } = await browser.send('Accessibility.getFullAXTree')
  await browser.detach()
  return nodes
    .filter(({ ignored, role }) => !ignored && CONTROLS.test(role?.value))
    .map(({ role, name }) => `${role?.value}: ${name?.value ?? ''}`)
}

test('a task is done by keyboard and ear alone', async ({ page, world }) => {
  await signInByEmail(page, world)
  await expect(page.getByRole('button', { name: /^Explain the watering rules/ })).toBeVisible()
  await tabTo(page, /^Explain the watering rules/)
  await page.keyboard.press('Enter')
  await expect(composerInput(page)).toBeEditable()
  // A control without a name reads as its role, a colon and a space, as in "button: ", so this
  // ending finds those that a screen reader could not tell apart.
  expect((await spokenControls(page)).filter((control) => control.endsWith(': '))).toEqual([])

  // An open sheet is all there is; Escape leads back to where it was opened.
  await tabTo(page, /^Task menu$/)
  await page.keyboard.press('Enter')
  await expect(page.getByRole('dialog', { name: 'Task settings' })).toBeVisible()
  const inSheet = await spokenControls(page)
  expect(inSheet).toContain('button: Rename')
  // This button belongs to the task behind the sheet. While the sheet is open it must be gone from
  // the tree, not just covered.
  expect(inSheet).not.toContain('button: Search messages')
  // Moves the focus into the sheet, so that its return to the menu button after Escape is a real
  // change.
  await tabTo(page, /^Rename$/)
  await page.keyboard.press('Escape')
  await expect.poll(() => focused(page)).toBe('Task menu')

  // The text stands in a page of its own, with a way in and out.
  await tabTo(page, /^Add to this task$/)
  await page.keyboard.type('Please run the tests @thi')
  await expect(page.getByTestId('session.atPalette')).toBeVisible()
  await page.keyboard.press('Escape')
  await expect(page.getByTestId('session.atPalette')).toBeHidden()
  // One press for each of the five characters, so the mention and the space before it go and the
  // request stays.
  for (const _ of ' @thi') await page.keyboard.press('Backspace')
  await tabTo(page, /^Send$/)
  await page.keyboard.press('Enter')
  await expect(page.getByRole('alert')).toContainText('Waiting for you')
  await tabTo(page, /^Allow once/)
  await page.keyboard.press('Enter')
  await expect(page.getByTestId('session.messages').getByText('All tests pass.')).toBeVisible()
})

test('Back leaves a task at once, also when pages were drawn in it', async ({ page, world }) => {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Plan the spring beds/ }).click()
  // Waits until a frame has drawn its formula. A frame that had added an entry of its own to the
  // history would use up the single step back, and the task would stay open.
  const formula = page.frameLocator('iframe[title*="frac"]').locator('.katex').first()
  await expect(formula).toBeVisible()
  await page.goBack()
  await expect(page.getByRole('button', { name: /^Plan the spring beds/ })).toBeVisible()
})

/** Buttons that are in use and yet smaller than a finger, with all that they reach out to. */
const smallButtons = (page: Page) =>
  page.evaluate(() => {
    const isSmall = (button: Element) => {
      // Takes the widest and the tallest box among the button and its direct children: an icon of
      // 24 pixels with a child of 44 by 44 passes. The limit of 43.5 leaves room for rounding.
      const boxes = [button, ...button.children].map((element) => element.getBoundingClientRect())
      return (
        Math.max(...boxes.map(({ width }) => width)) < 43.5 || Math.max(...boxes.map(({ height }) => height)) < 43.5
      )
    }
    // Buttons that are marked as disabled or cannot be seen are left out, as no finger needs them.
    return [...document.querySelectorAll('[role="button"], button')]
      .filter((button) => button.ariaDisabled !== 'true' && button.checkVisibility({ visibilityProperty: true }))
      .filter(isSmall)
      .map((button) => button.ariaLabel ?? button.textContent)
  })

test('a finger finds every button of home, of its search and of a group', async ({ page, world }) => {
  await signInByEmail(page, world)
  await expect(page.getByTestId('home.teammates.menu')).toBeVisible()
  await expect.poll(() => smallButtons(page)).toEqual([])
  await page.getByTestId('home.searchButton').click()
  await expect(page.getByTestId('home.searchFilterButton')).toBeVisible()
  // The search changes what is on the screen, so the buttons are measured again once its filter
  // shows.
  await expect.poll(() => smallButtons(page)).toEqual([])
  await page.getByTestId('home.searchClearButton').click()
  await page
    .getByTestId(/^home\.teammatesStrip\.group/)
    .first()
    .click()
  await expect(page.getByRole('button', { name: 'More actions' }).first()).toBeVisible()
  await expect.poll(() => smallButtons(page)).toEqual([])
})

test.describe('in Chinese, dark, with large text on a small phone', () => {
  test.use({ locale: 'zh-CN', colorScheme: 'dark', viewport: { width: 360, height: 740 } })

  /** Words that end at another edge than their own, without the dots that say so. */
  const cutWords = (page: Page) =>
    page.evaluate(() => {
      // Only elements with text directly in them count, so a container is not blamed for the words
      // of its children.
      const hasWords = (element: Element) =>
        [...element.childNodes].some((node) => node.nodeType === Node.TEXT_NODE && node.textContent?.trim())
      // Text is cut if it passes an edge of the screen, or if it is wider than its box and no dots
      // say so. One pixel is allowed for rounding: 121 in a box of 120 passes, 122 does not. Dots
      // do not excuse text that leaves the screen.
      const isCut = (element: Element) => {
        const { left, right, width } = element.getBoundingClientRect()
        const isEllipsis = getComputedStyle(element).textOverflow === 'ellipsis'
        return (
          width > 1 &&
          (left < 0 || right > innerWidth || (!isEllipsis && element.scrollWidth > element.clientWidth + 1))
        )
      }
      return [...document.querySelectorAll('[dir="auto"]')]
        .filter(
          (element) => element.checkVisibility({ visibilityProperty: true }) && hasWords(element) && isCut(element),
        )
        .map((element) => element.textContent)
    })

  test('nothing is cut off, and every control speaks Chinese', async ({ page, world }) => {
    // Has to be registered before the first load, since it only runs in documents that are opened
    // afterwards.
    await page.addInitScript(() => {
      // As far as the app follows the system's text size.
      const largeText = new CSSStyleSheet()
      largeText.replaceSync('html { text-size-adjust: 120% }')
      document.adoptedStyleSheets.push(largeText)
    })
    await page.goto('/')
    await page.getByTestId('login.switchIdentifier').click()
    await expect.poll(() => cutWords(page)).toEqual([])
    await page.getByTestId('login.emailInput').fill('ada@example.com')
    await page.getByTestId('login.submitButton').click()
    await page.getByTestId('login.consentAgree').click()
    await page.getByTestId('login.method.emailCode').click()
    await expect(page.getByTestId('login.codeInput')).toBeVisible()
    // The code is asked for only once its field shows, after the request for it was made.
    await page.getByTestId('login.codeInput').fill(await world.control.codeFor('ada@example.com'))
    const task = page.getByRole('button', { name: /^Explain the watering rules/ })
    await expect(task).toBeVisible()
    await expect.poll(() => cutWords(page)).toEqual([])

    await task.click()
    await composerInput(page).fill('Please run the tests')
    await expect(page.getByTestId('session.permissionPill')).toBeVisible()
    await page.getByTestId('composer.send').click()
    await expect(page.getByTestId('interaction.permission.allowOnceButton')).toBeVisible()
    await expect.poll(() => cutWords(page)).toEqual([])
    await page.getByTestId('session.controlsToggle').click()
    await expect(page.getByRole('dialog')).toBeVisible()
    await expect.poll(() => cutWords(page)).toEqual([])
    // A control without any Chinese character is foreign, and so is one without a name.
    const foreign = (await spokenControls(page)).filter((control) => !/\p{Script=Han}/u.test(control))
    // The comparison is exact: this one label may stay as it is, and a second foreign control
    // would fail the test.
    expect(foreign).toEqual(['button: Sonnet 5'])
  })
})
