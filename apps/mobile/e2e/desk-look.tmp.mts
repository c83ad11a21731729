/*
 * Signs in to a running sandbox at the origin given as the first argument, opens one computer's
 * remote desktop, types and pastes there, and prints what Notes.txt holds at three points. Nothing
 * is asserted: the printed text and a screenshot are for a person to judge. The steps build on
 * each other, since the text typed first is what is later selected and replaced.
 */
import { chromium } from '@playwright/test'
import { readFileSync } from 'node:fs'
import { createSandboxControl } from '../../../packages/sandbox/src/control-client.ts'
const origin = process.argv[2]!
const control = createSandboxControl(origin)
const browser = await chromium.launch({ executablePath: process.env.CHROMIUM_PATH, args: ['--disable-features=WebRtcHideLocalIpsWithMdns'] })
const context = await browser.newContext({ viewport: { width: 1100, height: 800 }, locale: 'en-US', baseURL: origin })
await context.grantPermissions(['clipboard-read', 'clipboard-write'], { origin })
const page = await context.newPage()
page.on('pageerror', (e) => console.log('pageerror', String(e).slice(0, 500)))
await page.goto(origin)
const email = 'ada@example.com'
await page.getByRole('button', { name: 'Use an email address' }).click()
await page.getByTestId('login.emailInput').fill(email)
await page.getByRole('checkbox').click()
await page.getByRole('button', { name: 'Continue' }).click()
await page.getByRole('button', { name: 'Code by email' }).click()
await page.getByTestId('login.codeInput').fill(await control.codeFor(email))
await page.getByTestId('home.remoteDesktopButton').click()
await page.getByText("Ada's Workstation", { exact: true }).last().click()
await page.getByTestId('remoteDesktop.toolbar').waitFor()
await page.waitForTimeout(3000)
const computer = (await control.computers()).find(({ name }) => name === "Ada's Workstation")!
/**
 * A file that is missing or cannot be read yet counts as empty text, so an early print does not
 * end the run.
 */
const note = () => { try { return readFileSync(`${computer.workFolder}/Notes.txt`, 'utf8') } catch { return '' } }
const box = (await page.getByTestId('remoteDesktop.viewer').boundingBox())!
/**
 * The 1280×800 picture is fitted whole and centred. In a viewer of 1000×800 the scale is 0.78125,
 * which leaves 87.5 pixels above, so at(800, 400) lands 625 right of and 400 below the viewer's
 * corner.
 */
const scale = Math.min(box.width / 1280, box.height / 800)
const at = (x: number, y: number) => [box.x + (box.width - 1280 * scale) / 2 + x * scale, box.y + (box.height - 800 * scale) / 2 + y * scale] as const
await page.mouse.click(...at(800, 400))
await page.keyboard.type('Hello World!')
await page.keyboard.press('Enter')
await page.keyboard.type('two')
await page.waitForTimeout(1500); console.log(JSON.stringify(note()))
// Should turn "two" into "tXw", which shows that single keys arrive in order.
await page.keyboard.press('Backspace'); await page.keyboard.press('ArrowLeft'); await page.keyboard.type('X')
await page.waitForTimeout(1000); console.log(JSON.stringify(note()))
await page.keyboard.press('Control+a'); await page.keyboard.press('Control+c'); await page.waitForTimeout(500)
// clipboards
await page.getByTestId('remoteDesktop.operations').click(); await page.getByTestId('remoteDesktop.security').click()
await page.getByTestId('remoteDesktop.clipboardSyncSwitch').click(); await page.waitForTimeout(3500)
await page.evaluate(() => navigator.clipboard.writeText('from the phone')); await page.waitForTimeout(4000)
await page.screenshot({ path: '/tmp/desk-wide.png' })
await page.getByTestId('remoteDesktop.closePanel').click()
// Replaces the whole note with the clipboard, so the last print tells whether the browser's text
// got across.
await page.mouse.click(...at(800, 500)); await page.keyboard.press('Control+a'); await page.keyboard.press('Control+v'); await page.waitForTimeout(1200)
console.log(JSON.stringify(note()))
await browser.close()
