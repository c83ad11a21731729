/*
 * Takes pictures of the home screen, a task and, where there is a button for it, the list of
 * tasks, in five sizes and two color schemes, which makes ten scenarios. Errors are only printed.
 */
import { signInByEmail } from './sign-in'
import { test } from './world'
// Files are named by width and scheme without the height, so two sizes of equal width would
// overwrite each other's pictures.
for (const [w, h] of [[412, 915], [840, 1000], [1280, 800], [700, 900], [915, 412]] as const)
  for (const colorScheme of ['light', 'dark'] as const)
    test.describe(`${w}-${colorScheme}`, () => {
      test.use({ viewport: { width: w, height: h }, colorScheme })
      test('shot', async ({ page, world }) => {
        page.on('pageerror', (e) => console.log('PAGEERROR', e.message.slice(0, 800)))
        page.on('console', (m) => m.type() === 'error' && console.log('CONSOLE', m.text().slice(0, 300)))
        await signInByEmail(page, world)
        await page.waitForTimeout(1200)
        await page.screenshot({ path: `/tmp/dbg/${w}-${colorScheme}-home.png` })
        await page.getByRole('button', { name: /^Explain the watering/ }).click()
        await page.waitForTimeout(1500)
        await page.screenshot({ path: `/tmp/dbg/${w}-${colorScheme}-task.png` })
        const open = page.getByTestId('session.openTaskList')
        // `count` does not wait, so it relies on the pause above. Where the button is absent, the
        // picture is skipped.
        if (await open.count()) {
          await open.click()
          await page.waitForTimeout(700)
          await page.screenshot({ path: `/tmp/dbg/${w}-${colorScheme}-drawer.png` })
        }
      })
    })
