// Takes a picture of a screen, for judging it by eye:
//   node scripts/shoot.mjs http://localhost:4780 /tmp/home.png --dark --font-scale 1.2 --steps sign-in.mjs
// The module named by --steps goes to the screen: export default async (page) => { … }
import { resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { parseArgs } from 'node:util'
import { findChromium } from './chromium.mjs'
import { untilStill } from './still.mjs'
import { Complaint, main } from './toolchain.mjs'

const USAGE =
  'node scripts/shoot.mjs <url> <out.png> [--width 412] [--height 915] [--dark] [--font-scale 1] [--steps file.mjs]'

function readOptions() {
  try {
    const { values, positionals } = parseArgs({
      allowPositionals: true,
      options: {
        width: { type: 'string', default: '412' },
        height: { type: 'string', default: '915' },
        dark: { type: 'boolean', default: false },
        'font-scale': { type: 'string', default: '1' },
        steps: { type: 'string' },
      },
    })
    if (positionals.length === 2) return { ...values, url: positionals[0], out: positionals[1] }
  } catch {
    // Told below, like a missing name.
  }
  throw new Complaint(USAGE)
}

/** A browser has no font scale of the system: text grows here as it would on a phone, and pushes what is around it. */
function growText(scale) {
  const elements = [...document.querySelectorAll('body *')].filter((element) => !element.closest('svg'))
  const sizes = elements.map((element) => {
    const { fontSize, lineHeight } = getComputedStyle(element)
    return { element, fontSize: Number.parseFloat(fontSize), lineHeight: Number.parseFloat(lineHeight) }
  })
  for (const { element, fontSize, lineHeight } of sizes) {
    element.style.fontSize = `${fontSize * scale}px`
    if (lineHeight) element.style.lineHeight = `${lineHeight * scale}px`
  }
}

await main(async () => {
  const options = readOptions()
  const { chromium } = await import('@playwright/test')
  const browser = await chromium.launch({ executablePath: findChromium() })
  try {
    const page = await browser.newPage({
      viewport: { width: Number(options.width), height: Number(options.height) },
      deviceScaleFactor: 2,
      isMobile: true,
      hasTouch: true,
      colorScheme: options.dark ? 'dark' : 'light',
    })
    page.on('pageerror', (error) => console.error(`The page failed: ${error.message}`))
    await page.goto(options.url, { waitUntil: 'networkidle' })
    await untilStill(page)
    if (options.steps) await (await import(pathToFileURL(resolve(options.steps)).href)).default(page)
    if (options.steps) await untilStill(page)
    if (options['font-scale'] !== '1') await page.evaluate(growText, Number(options['font-scale']))
    await page.screenshot({ path: options.out, animations: 'disabled' })
  } finally {
    await browser.close()
  }
})
