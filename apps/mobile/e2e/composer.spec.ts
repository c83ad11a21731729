/*
 * Drives the message field as a user would and checks what stands in it and what arrives in the
 * conversation. Most tests begin with `openComposer`, which signs in, opens a task and leaves the
 * focus in the field. `paste` sends a clipboard event made by hand, and `slowPages` delays
 * messages between windows to bring out races. Locators are looked up again at each use, so one
 * taken at the start still fits after a reload or an edit.
 */
import type { Page } from '@playwright/test'
import { composerInput } from './composer-input'
import { shownMessages } from './conversation'
import { untilKept } from './kept-on-device'
import { signInByEmail } from './sign-in'
import { expect, test, type World } from './world'

async function openComposer(page: Page, world: World) {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  const input = composerInput(page)
  // Gives the field the focus. The tests type through `page.keyboard`, which has no target of its
  // own.
  await input.click()
  return { input, list: shownMessages(page) }
}

/** Puts text on the clipboard of the page and pastes it, as a keyboard does. */
const paste = (page: Page, text: string) =>
  composerInput(page).evaluate((field, pasted) => {
    // A handmade event carries its own data, so pasting needs no clipboard permission and leaves
    // nothing behind for other tests.
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', pasted)
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  }, text)

test('a mention is one piece, every step can be taken back, and typing goes on over a send', async ({
  page,
  world,
}) => {
  const { input, list } = await openComposer(page, world)
  await page.keyboard.type('Look at @thir')
  await page.getByTestId('session.atResourceRow').first().click()
  await expect(input.locator('.mention')).toHaveText('thirst.js')
  // The blank behind it, then the whole mention.
  await page.keyboard.press('Backspace')
  await page.keyboard.press('Backspace')
  await expect(input).toHaveText('Look at ')
  // One step back has to restore the mention as a piece, not as the plain letters of its name.
  await page.keyboard.press('Control+z')
  await expect(input.locator('.mention')).toHaveText('thirst.js')
  await page.keyboard.type('please')
  await page.keyboard.press('Control+Enter')
  // Typed without waiting for the message to appear. The letters must neither join the message
  // just sent nor be wiped when the field is emptied.
  await page.keyboard.type('And then')
  await expect(list.getByText('thirst.js')).toBeVisible()
  await expect(input).toHaveText('And then')
})

test('what a keyboard composes arrives as it was chosen, also when it is sent at once', async ({ page, world }) => {
  const { input, list } = await openComposer(page, world)
  const keyboard = await page.context().newCDPSession(page)
  const compose = (text: string) =>
    keyboard.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  // Each call replaces the composition before it: "n" becomes "ni", and `insertText` then commits
  // the chosen word in its place.
  await compose('n')
  await compose('ni')
  await keyboard.send('Input.insertText', { text: '你好' })
  await expect(input).toHaveText('你好')
  await compose('shi')
  // This composition is left open on purpose. Send is pressed with no `insertText` before it, and
  // 世界 must still be part of the message.
  await compose('世界')
  await page.getByRole('button', { name: 'Send', exact: true }).click()
  await expect(list.getByText('你好世界')).toBeVisible()
  await expect(input).toHaveText('')
})

test('a long paste is one piece, markup in it stays text, and the draft outlives a reload', async ({ page, world }) => {
  const { input, list } = await openComposer(page, world)
  await page.keyboard.type('Read this: ')
  await paste(page, '<img src=x onerror=alert(1)>')
  await expect(input).toHaveText('Read this: <img src=x onerror=alert(1)>')
  // 100,000 characters without a line break, which is why the piece counts as one line.
  await paste(page, 'word '.repeat(20_000))
  await expect(input.locator('.pasted-text')).toHaveText('Pasted text (1 line)')
  // The reload must wait until the draft is stored, or it could overtake the writing and the test
  // would fail by chance.
  await untilKept(page, 'key-value', 'word word')
  await page.reload()
  await expect(input.locator('.pasted-text')).toHaveText('Pasted text (1 line)')
  await page.getByRole('button', { name: 'Send', exact: true }).click()
  await expect(list.getByText(/^Read this: <img/)).toBeVisible()
})

test('the last message is edited in place: the old one and its answer are gone', async ({ page, world }) => {
  const { input, list } = await openComposer(page, world)
  await page.keyboard.type('Say hello')
  await page.keyboard.press('Control+Enter')
  const sent = list.getByTestId('message.userBubble').filter({ hasText: 'Say hello' })
  await expect(sent).toBeVisible()
  const menus = list.getByRole('button', { name: 'More' })
  // Position -2 below counts from the end, so both messages of the new turn must have their menu
  // first. With four menus it means the third, the one of "Say hello".
  await expect(menus).toHaveCount(4)
  // A draft that is under way when editing begins. It has to make room for the old message and
  // return once the edit is sent.
  await page.keyboard.type('kept for later')
  await menus.nth(-2).click()
  await page.getByText('Edit', { exact: true }).click()
  await expect(input).toHaveText('Say hello')
  await input.fill('Say good morning')
  await page.getByRole('button', { name: 'Send', exact: true }).click()
  await expect(list.getByText('Say good morning')).toBeVisible()
  await expect(sent).toHaveCount(0)
  await expect(input).toHaveText('kept for later')
})

test('a pasted link to a message shows what that message says', async ({ page, world }) => {
  // The app's own copying and the reading below use the real clipboard, which the browser guards
  // with permissions.
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  const { input, list } = await openComposer(page, world)
  await list.getByRole('button', { name: 'More' }).first().click()
  await page.getByText('Copy link', { exact: true }).click()
  // Copying ends some time after the click, so the clipboard is read until the link is in it.
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toMatch(/message=/)
  await paste(page, await page.evaluate(() => navigator.clipboard.readText()))
  const said = await list.getByTestId('message.userBubble').first().innerText()
  await expect(input.locator('.session-link')).toHaveText(said.trim())
})

/** A busy phone: what the pages within the app say waits until it is let through. Call it before the app is opened. */
async function slowPages(page: Page) {
  // Runs before the scripts of the page, so this listener is registered first and can keep a
  // message from the app's own listeners on the window.
  await page.addInitScript(() => {
    // The script also runs in embedded frames. Holding is needed only in the outermost window,
    // where the app listens.
    if (window !== window.top) return
    const held: MessageEventInit[] = []
    let isHeld = false
    addEventListener('message', (event) => {
      // Messages that are not strings pass even while others are held.
      if (!isHeld || typeof event.data !== 'string') return
      event.stopImmediatePropagation()
      held.push({ data: event.data, source: event.source })
    })
    const holdPages = (hold: boolean) => {
      // Must change before the held messages are sent out again, or the listener above would catch
      // them once more. `splice(0)` empties the list as it hands them over in the order they came.
      isHeld = hold
      if (!hold) for (const message of held.splice(0)) dispatchEvent(new MessageEvent('message', message))
    }
    Object.assign(window, { holdPages })
  })
  const set = (hold: boolean) =>
    page.evaluate((is) => (window as unknown as { holdPages: (hold: boolean) => void }).holdPages(is), hold)
  return { hold: () => set(true), letThrough: () => set(false) }
}

test('what is typed before the app has heard of the field is sent', async ({ page, world }) => {
  // Has to come before signing in: an init script takes effect only on pages loaded after it was
  // added.
  const pages = await slowPages(page)
  await signInByEmail(page, world)
  // Holding begins once the app is loaded, since `holdPages` lives in the page, but before the
  // task is opened, so that the field's first messages are caught.
  await pages.hold()
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await composerInput(page).fill('Fail early')
  await pages.letThrough()
  await page.getByRole('button', { name: 'Send', exact: true }).click()
  await expect(page.getByTestId('message.userBubble').filter({ hasText: 'Fail early' })).toBeVisible()
})

test('what is typed while the app puts a quote into the text stays', async ({ page, world }) => {
  const pages = await slowPages(page)
  const { input, list } = await openComposer(page, world)
  await page.keyboard.type('Why')
  // An enabled button shows that the app knows of "Why". What is typed after `hold` is then the
  // only text it has not heard of.
  await expect(page.getByRole('button', { name: 'Send', exact: true })).toBeEnabled()
  await pages.hold()
  await page.keyboard.type(' is that?')
  await list.getByRole('button', { name: 'More' }).first().click()
  await page.getByText('Add to message', { exact: true }).click()
  await expect(input.locator('.quote')).toBeVisible()
  // The quote lands behind "Why", the part the app knew, and the words it had not heard of keep
  // their place after it.
  await expect(input).toHaveText(/^Why“.*” is that\?$/)
  await pages.letThrough()
  // Typing on after the late messages are in shows that they do not overwrite the field or
  // misplace the caret.
  await page.keyboard.type(' Tell me')
  await expect(input).toHaveText(/^Why“.*” is that\? Tell me$/)
})

test('the keyboard leads through an open list, and makes a new line again once it is closed', async ({
  page,
  world,
}) => {
  const { input } = await openComposer(page, world)
  await page.keyboard.type('Look at @')
  const rows = page.getByTestId('session.atResourceRow')
  // With two rows present, one press of the arrow has somewhere to go from the first.
  await expect(rows.nth(1)).toBeVisible()
  const second = await rows.nth(1).getAttribute('aria-label')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  // A folder may end in a slash within the mention, so that is cut off before the name is compared
  // with the row's label.
  const name = (await input.locator('.mention').innerText()).replace(/\/$/, '')
  expect(second).toContain(name)
  await page.keyboard.press('Enter')
  // Shows where the caret is: the slash must stand on the new line that the second Enter made.
  await page.keyboard.type('/')
  // `useInnerText` is needed because line breaks made by the layout appear in the inner text but
  // not in the plain text content.
  await expect(input).toHaveText(/ \n\/\s*$/, { useInnerText: true })
})
