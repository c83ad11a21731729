// Draws the cases that a half-folded phone can wear: node scripts/draw-fold-skins.mjs
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { findChromium } from './chromium.mjs'
import { main, root } from './toolchain.mjs'

/**
 * Pixels of the display and deck pictures, and the space in which their boxes are given. Both
 * functions write 1536 and 1024 again for the body, so a change here must be made there too.
 */
const WIDE = { width: 1536, height: 1024 }
/**
 * Every case needs all four colours: body, light and shade make the gradient, light and shade also
 * the rims, and frame fills the place of the screen or the keys.
 */
const CASES = {
  sand: { body: '#D9D3C4', light: '#EFEBE0', shade: '#A8A191', frame: '#3A3833' },
  stone: { body: '#C9CCC8', light: '#E4E6E3', shade: '#949A96', frame: '#2F3432' },
  slate: { body: '#4B4F55', light: '#666B72', shade: '#2C2F34', frame: '#15171A' },
  coal: { body: '#25272A', light: '#3A3D41', shade: '#101113', frame: '#050506' },
}

/**
 * The viewBox equals the size, so one unit is one pixel. Without xmlns the browser would not draw
 * the text as an image of its own.
 */
const svg = ({ width, height }, shapes) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}">${shapes}</svg>`
const box = (x, y, width, height, radius, fill, more = '') =>
  `<rect x="${x}" y="${y}" width="${width}" height="${height}" rx="${radius}" fill="${fill}" ${more}/>`
/**
 * Runs from top to bottom: light fades into body over the first 8 percent and body into shade over
 * the last 10. On a height of 1024 that is about 82 and 102 pixels. Whoever fills with it must
 * name the same id.
 */
const shaded = ({ light, body, shade }, id = 'body') =>
  `<linearGradient id="${id}" x1="0" y1="0" x2="0" y2="1"><stop offset="0" stop-color="${light}"/><stop offset=".08" stop-color="${body}"/><stop offset=".9" stop-color="${body}"/><stop offset="1" stop-color="${shade}"/></linearGradient>`

/** A case with a window for the screen; `mark` is what stands below it. */
function display(colors, [x, y, width, height], mark) {
  const { frame, shade, light } = colors
  // Later boxes cover earlier ones. The light box starts 8 lower than the shade but ends level
  // with it at the bottom, so shade shows above and at the sides only. The window is not cut out:
  // frame fills it and 14 pixels around it.
  return svg(
    WIDE,
    `<defs>${shaded(colors)}</defs>${box(0, 0, 1536, 1024, 0, 'url(#body)')}
    ${box(x - 26, y - 26, width + 52, height + 52, 30, shade)}${box(x - 22, y - 18, width + 44, height + 44, 28, light)}
    ${box(x - 14, y - 14, width + 28, height + 28, 18, frame)}${mark}`,
  )
}
/** The lower half, with a well for the keys. */
function deck(colors, [x, y, width, height], mark = '') {
  const { frame, shade, light } = colors
  // The offsets differ from those of display so that the well looks sunk: shade stays visible
  // above and on the left, light on the right and below. The light box ends 12 pixels under the
  // well, 4 further than the shade.
  return svg(
    WIDE,
    `<defs>${shaded(colors)}</defs>${box(0, 0, 1536, 1024, 0, 'url(#body)')}
    ${box(x - 8, y - 8, width + 16, height + 16, 22, shade)}${box(x - 4, y - 2, width + 12, height + 14, 20, light)}
    ${box(x, y, width, height, 16, frame)}${mark}`,
  )
}
/**
 * The top is 168 by 160 at 12, 6, which leaves 12 pixels of the side colour left and right, 6
 * above and 26 below, as if seen from slightly in front.
 */
const keycap = (top, side, edge) =>
  svg(
    { width: 192, height: 192 },
    `<defs><linearGradient id="top" x1="0" y1="0" x2="0" y2="1"><stop offset="0" stop-color="${top}"/><stop offset="1" stop-color="${edge}"/></linearGradient></defs>
    ${box(0, 0, 192, 192, 26, side)}${box(12, 6, 168, 160, 24, 'url(#top)')}`,
  )
/**
 * The plate keeps 2 pixels free on each side, so 346 by 214 gets a plate of 342 by 210; what lies
 * outside it stays transparent.
 */
const pad = (width, height, colors, shapes) =>
  svg({ width, height }, `<defs>${shaded(colors)}</defs>${box(2, 2, width - 4, height - 4, 16, colors.shade)}${shapes}`)

/**
 * The radius is half the height of 10, which makes the ends round.
 */
const slot = (x, y, width, color) => box(x, y, width, 10, 5, color)
const { sand, stone, slate, coal } = CASES

/**
 * The keys become file names and the values are finished SVG texts, put together before a browser
 * is started.
 */
const PICTURES = {
  display: display(sand, [170, 144, 1197, 617], slot(980, 880, 340, sand.shade)),
  'display-compact': display(sand, [70, 67, 1398, 781], 46, slot(1060, 936, 300, sand.shade)),
  'display-edge': display(stone, [67, 68, 1404, 886], ''),
  'macii-display': display(stone, [110.6, 84, 1314.8, 747.5], 40, slot(110, 930, 220, stone.shade)),
  'powerbook-display': display(slate, [122.9, 112.6, 1290.2, 783.4], slot(668, 960, 200, slate.shade)),
  'thinkpad-display': display(coal, [107.5, 109.6, 1321, 824.3], slot(1240, 964, 180, '#B3363A')),
  keycap: keycap('#F7F4EC', '#B5AE9E', '#E3DED0'),
  'keycap-dark': keycap('#4A4D52', '#191B1D', '#33363A'),
  trackpoint: svg(
    { width: 54, height: 54 },
    `<circle cx="27" cy="29" r="24" fill="#5E1416"/><circle cx="27" cy="26" r="23" fill="#C8393D"/><circle cx="21" cy="19" r="7" fill="#E98986"/>`,
  ),
  'classic-deck': deck(sand, [58, 179, 1429, 415]),
  'macii-deck': deck(stone, [48, 169, 1442, 471]),
  'powerbook-deck': deck(slate, [71, 148, 1404, 412]),
  'thinkpad-deck': deck(coal, [62, 153, 1420, 440]),
  'classic-control': pad(346, 214, sand, box(8, 8, 330, 140, 12, sand.light) + box(8, 156, 330, 50, 12, sand.light)),
  'macii-control': pad(385, 223, stone, box(8, 8, 369, 207, 12, stone.light)),
  'powerbook-control': pad(
    256,
    292,
    slate,
    `${box(8, 8, 240, 54, 12, slate.light)}${box(8, 230, 240, 54, 12, slate.light)}<circle cx="128" cy="146" r="72" fill="${slate.frame}"/><circle cx="128" cy="142" r="64" fill="${slate.light}"/>`,
  ),
  'thinkpad-control': pad(
    844,
    200,
    coal,
    `${box(10, 14, 320, 172, 14, coal.light)}${box(340, 14, 164, 172, 14, coal.light)}${box(514, 14, 320, 172, 14, coal.light)}${box(350, 90, 144, 12, 6, '#C8393D')}`,
  ),
}

await main(async () => {
  const { chromium } = await import('@playwright/test')
  // Comes before the folder is made, so a missing browser leaves nothing behind.
  const browser = await chromium.launch({ executablePath: findChromium() })
  const folder = join(root, 'apps/mobile/assets/retro-mac')
  mkdirSync(folder, { recursive: true })
  const page = await browser.newPage()
  for (const [name, drawing] of Object.entries(PICTURES)) {
    // The function runs inside the page and sees none of this script's variables; the drawing has
    // to go in as an argument and the picture come back as text.
    const webp = await page.evaluate(async (text) => {
      const image = new Image()
      // The encoding is needed for the colours: a bare # would end the data and start a fragment.
      image.src = `data:image/svg+xml;utf8,${encodeURIComponent(text)}`
      // Before decoding ends, the image has no size for the canvas and nothing to draw.
      await image.decode()
      const canvas = Object.assign(document.createElement('canvas'), { width: image.width, height: image.height })
      canvas.getContext('2d').drawImage(image, 0, 0)
      // Chromium writes WebP here, with quality 0.86. The part before the comma only names the
      // type; the base64 after it is what Buffer decodes.
      return canvas.toDataURL('image/webp', 0.86).split(',')[1]
    }, drawing)
    writeFileSync(join(folder, `${name}.webp`), Buffer.from(webp, 'base64'))
  }
  await browser.close()
  console.log(`${Object.keys(PICTURES).length} pictures in apps/mobile/assets/retro-mac`)
})
