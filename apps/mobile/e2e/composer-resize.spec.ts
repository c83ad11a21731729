/*
 * Pulls, drags and steps the composer to different heights and reads the field's measured height
 * after each move. Finger, mouse and arrow keys act on the same field, so each check starts from
 * the height the one before has left, and the moves cannot be reordered freely. Heights are
 * polled, which gives the field time to come to rest. The second test follows one height through
 * closing the field and through a visit to another task.
 */
import type { Locator, Page } from '@playwright/test'
import { composerInput } from './composer-input'
import { touchScreen } from './finger'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

const centre = async (target: Locator) => {
  const box = await target.boundingBox()
  // An element that is not visible has no box. Stopping here names the cause, where a pull from a
  // made-up point would fail later and less clearly.
  if (!box) throw new Error('not on screen')
  return { x: box.x + box.width / 2, y: box.y + box.height / 2 }
}

async function pull(page: Page, target: Locator, by: number) {
  const { x, y } = await centre(target)
  const finger = await touchScreen(page)
  await finger.down(x, y)
  await finger.moveTo(x, y + by, 4)
  await finger.up()
}

test('the composer opens, grows and goes away under a finger or a mouse', async ({ page, world }) => {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  const field = page.getByTestId('composer.input').filter({ visible: true })
  const grabber = page.getByRole('slider', { name: 'Height of the text field' })
  const input = composerInput(page)
  await expect(input).toBeVisible()
  const height = async () => Math.round((await field.boundingBox())?.height ?? 0)
  await expect.poll(height).toBe(30)

  // Upwards is negative. The height does not simply follow the finger: 30 + 142 would be 172, but
  // the field comes to rest at 130.
  await pull(page, field, -142)
  await expect(input).toBeFocused()
  await expect.poll(height).toBe(130)
  await expect(grabber).toBeVisible()

  // Back to its text, and on to be put away.
  await pull(page, field, 110)
  await expect.poll(height).toBe(30)
  await expect(input).toBeFocused()
  // At 30 the field is as low as it gets but still focused; it takes one more pull down to put it
  // away.
  await pull(page, field, 80)
  await expect(input).not.toBeFocused()

  await input.click()
  await expect(grabber).toBeVisible()
  const { x, y } = await centre(grabber)
  await page.mouse.move(x, y)
  await page.mouse.down()
  await page.mouse.move(x, y - 40, { steps: 4 })
  await page.mouse.move(x, y - 100, { steps: 4 })
  await page.mouse.up()
  await expect.poll(height).toBe(130)
  await expect(input).toBeFocused()

  // Step by step, as without a pointer.
  await page.keyboard.type('A draft holds it open')
  // Focus leaves the text for the slider here, and the typed draft keeps the field open meanwhile.
  // One step is 24: 130 becomes 154, and two steps down give 106.
  await grabber.focus()
  await page.keyboard.press('ArrowUp')
  await expect.poll(height).toBe(154)
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('ArrowDown')
  await expect.poll(height).toBe(106)

  // Beside the text, too; the button under the finger is not pressed.
  await pull(page, page.getByTestId('composer.add').filter({ visible: true }), -50)
  await expect.poll(height).toBe(156)
  await expect(page.getByText('Take a photo')).toBeHidden()
})

test('a field that was half opened has that height again after it was closed, and after another task', async ({
  page,
  world,
}) => {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  const field = page.getByTestId('composer.input').filter({ visible: true })
  const height = async () => Math.round((await field.boundingBox())?.height ?? 0)
  await pull(page, field, -142)
  await expect.poll(height).toBe(130)
  // One long pull closes the field from 130. The click after it brings back 130, not 30, so
  // closing has not replaced the remembered height.
  await pull(page, field, 190)
  await expect.poll(height).toBe(30)
  await field.click()
  await expect.poll(height).toBe(130)

  await page.goBack()
  await page.getByRole('button', { name: /^Sort the labels by name/ }).click()
  await field.click()
  await expect(composerInput(page)).toBeFocused()
  // The other task opens at 30: the height belongs to the task in which it was set, and the first
  // task still has its 130 on return.
  await expect.poll(height).toBe(30)
  await page.goBack()
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await field.click()
  await expect.poll(height).toBe(130)
})
