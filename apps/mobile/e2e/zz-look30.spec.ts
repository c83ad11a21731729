/*
 * Takes pictures of the home screen and of a group of companions, on a phone in light and dark and
 * on a tablet in light. Errors are gathered from before signing in and printed at the end with the
 * address reached; they do not fail the scenario.
 */
import { signInByEmail } from './sign-in'
import { test } from './world'

const GARDEN = '/companions/groups/5d2f7c18-3b64-4e0a-9c71-0f8e6a2d4b93'
for (const [name, viewport, colorScheme] of [
  ['phone', { width: 412, height: 915 }, 'light'],
  ['phone-dark', { width: 412, height: 915 }, 'dark'],
  ['tablet', { width: 1180, height: 820 }, 'light'],
] as const)
  test(name, async ({ page, world }) => {
    await page.setViewportSize(viewport)
    await page.emulateMedia({ colorScheme })
    const errors: string[] = []
    page.on('console', (m) => void (m.type() === 'error' && errors.push(m.text())))
    page.on('pageerror', (e) => void errors.push(String(e.stack)))
    await signInByEmail(page, world)
    await page.waitForTimeout(3000)
    const shot = (what: string) => page.screenshot({ path: `/tmp/l30/${name}-${what}.png` })
    await shot('home')
    // If no group can be clicked within 5 seconds, the reason is printed and the group is opened
    // by its address, so the second picture is still taken.
    await page.getByTestId(/home.teammatesStrip.group/).first().click({ timeout: 5000 }).catch(async (e) => { console.log(String(e).slice(0, 300)); await page.goto(GARDEN) })
    await page.waitForTimeout(2500)
    await shot('group')
    console.log(name, page.url(), errors.join('\n').slice(0, 3000))
  })
