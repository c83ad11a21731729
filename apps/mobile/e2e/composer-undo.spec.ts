/*
 * Checks undo and cut in the message field of a signed-in page. Both tests open the same task and
 * click the field, because later key presses go to whatever has the focus. One composes words
 * through the browser's debugging session, the other sends the field clipboard events made by
 * hand.
 */
import { composerInput } from './composer-input'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

test('steps go back over a chosen file and over whole composed words', async ({ page, world }) => {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  const input = composerInput(page)
  await input.click()
  const keyboard = await page.context().newCDPSession(page)
  // Each word is composed from its sounds and then committed, so it should make one undo step: 你好
  // goes back to 你, not to half-typed letters.
  for (const [sounds, word] of [
    ['ni', '你'],
    ['hao', '好'],
  ] as const) {
    await keyboard.send('Input.imeSetComposition', { text: sounds, selectionStart: 2, selectionEnd: 2 })
    await keyboard.send('Input.insertText', { text: word })
  }
  await page.keyboard.type(' @thir')
  await page.getByTestId('session.atResourceRow').first().click()
  await expect(input.locator('.mention')).toHaveText('thirst.js')
  await page.keyboard.press('Control+z')
  await expect(input).toHaveText('你好 @thir')
  await page.keyboard.press('Control+z')
  await expect(input).toHaveText('你好')
  await page.keyboard.press('Control+z')
  await expect(input).toHaveText('你')
})

test('a long paste that is cut and put elsewhere is still the whole text', async ({ page, world }) => {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  const input = composerInput(page)
  await input.click()
  const clipboard = (type: 'paste' | 'cut', text: string) =>
    input.evaluate(
      (field, [kind, given]) => {
        const clipboardData = new DataTransfer()
        clipboardData.setData('text/plain', given)
        field.dispatchEvent(new ClipboardEvent(kind, { clipboardData, bubbles: true, cancelable: true }))
        // The synthetic event leaves the system clipboard alone, so a cut can be read only from
        // what the field wrote into this object.
        return clipboardData.getData('text/plain')
      },
      [type, text] as const,
    )
  const lines = 'a line\n'.repeat(40)
  await clipboard('paste', lines)
  await expect(input.locator('.pasted-text')).toBeVisible()
  await page.keyboard.press('Control+a')
  expect(await clipboard('cut', '')).toBe(lines)
  await expect(input).toHaveText('')
})
