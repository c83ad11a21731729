// Draws the app's icons and the splash mark anew: node scripts/draw-icons.mjs
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { findChromium } from './chromium.mjs'
import { main, root } from './toolchain.mjs'

const INK = '#262626'
const PAPER = '#F5F1F8'
const ACCENT = '#2879BE'
const DARK = { ink: '#F3F1F5', accent: '#78B7EE' }

/** The brand's ring with its stroke; `share` is the width that it takes of the picture. */
function drawing({ size, share, ink = INK, accent = ACCENT, paper = 'none', corner = 0 }) {
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}" viewBox="-50 -50 100 100">
  <rect x="-50" y="-50" width="100" height="100" rx="${corner}" fill="${paper}"/>
  <g transform="scale(${(share * 100) / 58})" fill="none" stroke-width="7">
    <circle r="25.5" stroke="${ink}"/>
    <path d="M8 8 25.5 25.5" stroke="${accent}" stroke-linecap="round"/>
  </g>
</svg>`
}

const ICONS = {
  icon: { size: 1024, share: 0.56, paper: PAPER },
  // The launcher cuts its own shape out of this one: only the middle two thirds are sure to be seen.
  'icon-foreground': { size: 1024, share: 0.4 },
  'icon-monochrome': { size: 1024, share: 0.4, ink: '#FFFFFF', accent: '#FFFFFF' },
  splash: { size: 512, share: 0.9 },
  'splash-dark': { size: 512, share: 0.9, ...DARK },
  notification: { size: 96, share: 0.9, ink: '#FFFFFF', accent: '#FFFFFF' },
  // For the app that a browser installs.
  '../public/icon': { size: 512, share: 0.56, paper: PAPER },
  favicon: { size: 64, share: 0.7, paper: PAPER, corner: 22 },
}

await main(async () => {
  const { chromium } = await import('@playwright/test')
  const browser = await chromium.launch({ executablePath: findChromium() })
  const folder = join(root, 'apps/mobile/assets')
  mkdirSync(folder, { recursive: true })
  for (const [name, icon] of Object.entries(ICONS)) {
    const page = await browser.newPage({ viewport: { width: icon.size, height: icon.size } })
    await page.setContent(`<body style="margin:0;line-height:0">${drawing(icon)}`)
    await page.screenshot({ path: join(folder, `${name}.png`), omitBackground: true })
    await page.close()
  }
  await browser.close()
  console.log(`${Object.keys(ICONS).length} pictures in apps/mobile`)
})
