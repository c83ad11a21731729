/*
 * Follows a selection of messages from the first tick to the finished PNG, with one failed attempt
 * in between. The failure is forced in the page itself, by replacing the function that makes
 * addresses for files, and taken back afterwards. The selection must outlive the failure and be
 * gone after the success.
 */
import { readFile } from 'node:fs/promises'
import { send, shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

test('ticked messages are sent on as one picture, and are still ticked when that fails', async ({ page, world }) => {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Plan the spring beds/ }).click()
  const list = shownMessages(page)
  await send(page, 'Draw me a chart with sk-1234567890abcdef')
  await expect(list.getByTestId('message.markdownPicture').getByRole('img')).toBeVisible()

  await list.getByRole('button', { name: 'Share as image' }).last().click()
  const bar = page.getByTestId('session.shareImage.bar')
  await expect(bar).toContainText('Selected: 1')
  // The message from which sharing began is ticked from the start; taking it out leaves nothing to
  // share.
  await list.getByRole('checkbox', { name: 'Select message' }).last().click()
  await expect(bar).toContainText('Selected: 0')
  await expect(bar.getByRole('button', { name: 'Share' })).toBeDisabled()
  await page.getByRole('checkbox', { name: 'Select all' }).click()
  await expect(page.getByRole('checkbox', { name: 'Select none' })).toBeChecked()
  // Without the last message the selection is neither empty nor complete when sharing fails.
  await list.getByRole('checkbox', { name: 'Select message' }).last().click()

  const breakSharing = (isBroken: boolean) =>
    page.evaluate((broken) => {
      const urls = URL as typeof URL & { whole?: typeof URL.createObjectURL }
      // The real function is stored once. The second call finds it there and does not wrap the
      // broken one.
      urls.whole ??= URL.createObjectURL
      URL.createObjectURL = (object) => {
        // A File fails, while plain blobs still get their address, so other pictures on the page
        // keep working.
        if (broken && object instanceof File) throw new Error('no room')
        return (urls.whole as typeof URL.createObjectURL).call(URL, object)
      }
    }, isBroken)
  await breakSharing(true)
  await bar.getByRole('button', { name: 'Share' }).click()
  await expect(page.getByText('The picture could not be made. Try again.')).toBeVisible()
  await page.keyboard.press('Escape')
  await expect(bar).not.toContainText('Selected: 0')

  await breakSharing(false)
  // The wait begins before the click, or a quick download could be missed.
  const download = page.waitForEvent('download')
  await bar.getByRole('button', { name: 'Share' }).click()
  const png = await readFile(await (await download).path())
  // In a PNG, bytes 1 to 3 spell its name. The width stands at byte 16, after 8 bytes of signature
  // and 4 each for the first chunk's length and type.
  expect(png.subarray(1, 4).toString()).toBe('PNG')
  expect(png.readUInt32BE(16)).toBeGreaterThan(412)
  await expect(bar).toBeHidden()
  await expect(list.getByRole('checkbox')).toHaveCount(0)
})
