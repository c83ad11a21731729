/*
 * Lets a computer answer about its odd clock and checks that this answer stays readable, both live
 * and after a reload, and that after one more message the conversation has no row marked as not
 * shown.
 */
import { send, shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { expect, test } from './world'

test('a computer with an impossible time costs no more than that time', async ({ page, world }) => {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await send(page, 'Look at your odd clock')
  const answer = shownMessages(page).getByText('My clock is out of order.')
  await expect(answer).toBeVisible()
  await page.reload()
  await expect(answer).toBeVisible()
  await send(page, 'Look at your folder')
  await expect(shownMessages(page).getByText('Look at your folder')).toBeVisible()
  await expect(shownMessages(page).getByTestId('row.notShown')).toHaveCount(0)
})
