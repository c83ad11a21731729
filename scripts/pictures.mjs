// npm run pictures: every screen, narrow and wide, light and dark, in English and Chinese, of an app that carries its own
// world. Says which pictures differ from those that lay in the folder. Parts of names take only those:
//   npm run pictures -- /tmp/pictures settings
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { join, resolve } from 'node:path'
import { ORIGIN, serveFromDisk } from './app-alone.mjs'
import { findChromium } from './chromium.mjs'
import { untilStill } from './still.mjs'
import { install, main, root } from './toolchain.mjs'
import { buildAppAlone } from './web-app.mjs'

const COMPUTER = 'zephyn-visual-mock-mac'
/**
 * Has neither ? nor & of its own, so each address puts it where it fits.
 */
const AT = `deviceId=${COMPUTER}`
/**
 * Makes a step for take to run later. The same test id may also stand on hidden elements, and a
 * click on several matches would throw, hence the filter and first.
 */
const press = (testId) => (page) => page.getByTestId(testId).filter({ visible: true }).first().click()
/**
 * Each id serves as address and as picture name: visual-queue opens /sessions/visual-queue and is
 * saved under task-visual-queue. Renaming one therefore leaves its old pictures without a
 * successor to compare.
 */
const TASKS = [
  'ui-mock-bidi',
  'ui-mock-rich-answer',
  'ui-mock-showcase-en',
  'ui-mock-showcase-zh',
  'ui-mock-pull-requests',
  'ui-mock-plugin-route',
  'ui-mock-long-title',
  'visual-queue',
  'visual-running',
  'visual-pending',
  'visual-issue-confirm',
  'visual-codex-form',
  'visual-codex-question',
  'visual-codex-link',
  'visual-mail-draft',
  'visual-entry-replay-7',
]
const GROUPS = ['visual-switch-group', 'mention-qa', 'process-qa', 'mask-qa']
const SETTINGS = ['device-name', 'developer', 'handheld', 'voice-dictionary', 'voice-speaker-filter']
const NOTICES = [
  'setupRequired',
  'offline-managementUnknown',
  'fused-managementFailed',
  'settingsReadFailed',
  'confirmation',
]
/**
 * The inner address is encoded whole, so that it stays one parameter.
 */
const mail = (id) =>
  `/mail-preview?${AT}&sessionId=visual-mail-draft&url=${encodeURIComponent(`https://mail.fernlight.example/visual/${id}`)}`
const group = (id) => `/companions/groups/${id}?${AT}&deviceName=Showcase`
/**
 * The slash of a path is encoded too: samples/sample.pdf becomes samples%2Fsample.pdf.
 */
const preview = (task, path) => `/files/preview/${task}?${AT}&relPath=${encodeURIComponent(path)}`
/**
 * Gives pairs without a third entry, so take presses nothing on these screens.
 */
const named = (names, prefix, addressOf) => names.map((name) => [`${prefix}-${name}`, addressOf(name)])

/** Addresses by the names of their pictures, and what is pressed there. */
const SCREENS = [
  ['home', '/'],
  ['home-menu', '/', press('home.chromeMenu')],
  ['home-teammates', '/', press('home.teammatesStrip.all')],
  ['new-task', '/sessions/new'],
  ...named(TASKS, 'task', (id) => `/sessions/${id}?${AT}`),
  ...named(GROUPS, 'group', group),
  ['group-missed', group('mask-qa'), press('botGroup.mask.status')],
  ['group-settings', group('settings-qa'), press('botGroup.settingsButton')],
  ['group-narrow', '/group-execution-preview'],
  ['files', `/files/ui-mock-showcase-en?${AT}`],
  ['file-markdown', preview('ui-mock-bidi', 'README.md')],
  ['file-table', preview('ui-mock-showcase-en', 'data/feedback.csv')],
  ...named(['webp', 'mp4', 'pdf', 'svg'], 'file', (kind) => preview('ui-mock-bidi', `samples/sample.${kind}`)),
  ['mail-newsletter', mail('visual-newsletter')],
  ['mail-thread', mail('visual-thread-3')],
  ['plugins', '/plugins'],
  ['plugin', '/plugin-management-preview'],
  [
    'plugin-settings',
    '/plugin-management-preview',
    (page) => page.getByTestId('plugins.detail').getByRole('button').first().click(),
  ],
  ...named(NOTICES, 'plugin', (name) => `/plugin-notice-preview?scenario=${name}`),
  ['plugin-card', '/plugin-preview-regression'],
  ['devices', '/devices/manage'],
  ['device', `/devices/manage/${COMPUTER}`],
  ['settings', '/settings'],
  ...named(SETTINGS, 'settings', (name) => `/settings/${name}`),
  ['add-account', '/add-account'],
  ['account-deletion', '/account-deletion'],
  ['splash', '/splash-preview'],
]

/**
 * All but the name goes to the browser context as it stands, so only options that Playwright knows
 * belong here.
 */
const PHONE = { name: 'narrow', viewport: { width: 412, height: 915 }, isMobile: true, hasTouch: true }
const TABLET = { name: 'wide', viewport: { width: 1_180, height: 820 }, isMobile: true, hasTouch: true }
/**
 * Two sizes, two colour schemes and two languages make eight looks, with names such as
 * narrow-dark-zh-CN.
 */
const LOOKS = [PHONE, TABLET].flatMap(({ name, ...size }) =>
  ['light', 'dark'].flatMap((colorScheme) =>
    ['en-US', 'zh-CN'].map((locale) => ({ ...size, colorScheme, locale, name: `${name}-${colorScheme}-${locale}` })),
  ),
)

/** Otherwise a few pixels depend on which part was drawn first. */
const ALWAYS_ALIKE = [
  ...['--disable-partial-raster', '--disable-skia-runtime-opts', '--disable-lcd-text', '--num-raster-threads=1'],
  ...['--disable-checker-imaging', '--disable-threaded-animation', '--disable-threaded-scrolling'],
]

/** Enough for a machine that does much else: half of what a screen shows would be another picture each time. */
const PATIENCE_MS = 120_000

/** The picture as it is when nothing moves any more. */
async function take(browser, app, { name: _, ...look }, [, path, step]) {
  // A context for each picture keeps storage and cookies of one screen from showing in another.
  // The fixed scale and time zone keep the machine's own out of the picture.
  const context = await browser.newContext({
    ...{ ...look, deviceScaleFactor: 1, reducedMotion: 'reduce', serviceWorkers: 'block', timezoneId: 'UTC' },
  })
  try {
    // Files and clock are set up before the page opens, so that its first script already meets
    // both.
    await serveFromDisk(context, app)
    // Time stands still, so that nothing says how long the picture took.
    await context.clock.setFixedTime(0)
    const page = await context.newPage()
    await page.goto(ORIGIN + path)
    if (step) await step(page)
    const picture = await untilStill(page, { animations: 'disabled', patienceMs: PATIENCE_MS })
    if (!picture) throw new Error('The screen never stands still.')
    return picture
  } finally {
    // Runs after a failure as well; otherwise contexts would pile up in the browser that all
    // workers share.
    await context.close()
  }
}

await main(async () => {
  await install()
  // The first argument is always the folder, so parts of names can only follow one.
  const [folder = join(root, '.sandbox/pictures'), ...parts] = process.argv.slice(2)
  mkdirSync(folder, { recursive: true })
  const all = SCREENS.flatMap((screen) =>
    LOOKS.map((look) => ({ screen, look, name: `${screen[0]}-${look.name}.png` })),
  )
  // Compares with the whole file name, look included: dark takes every dark picture, and settings
  // also takes group-settings and plugin-settings.
  const wanted = all.filter(({ name }) => parts.length === 0 || parts.some((part) => name.includes(part)))
  const app = process.env.ZEPHYN_WEB_ALONE || (await buildAppAlone())
  const { chromium } = await import('@playwright/test')
  const browser = await chromium.launch({ executablePath: findChromium(), args: ALWAYS_ALIKE })
  // A copy, since the workers empty it and the last line still counts wanted.
  const queue = [...wanted]
  let changed = 0
  const work = async () => {
    // Nothing is awaited between looking and removing, so no two workers get the same picture.
    for (let next = queue.shift(); next; next = queue.shift()) {
      const file = join(folder, next.name)
      // Puts the picture's name before the message, which alone would not tell which of the
      // parallel screens failed.
      const picture = await take(browser, app, next.look, next.screen).catch((error) => {
        throw new Error(`${next.name}: ${error.message}`)
      })
      // Must be read before the new picture overwrites the old one. The bytes are compared, and a
      // picture without a predecessor does not count as changed. As the new one stays, the next
      // run compares with it.
      const isChanged = existsSync(file) && !readFileSync(file).equals(picture)
      writeFileSync(file, picture)
      if (!isChanged) continue
      changed += 1
      console.log(`changed  ${next.name}`)
    }
  }
  try {
    // Half the processors, but at least one: 8 give 4 workers, and 1 gives 1 although the shift
    // makes 0. The first failure ends the wait and closes the browser under the others; pictures
    // written by then remain.
    await Promise.all(Array.from({ length: Math.max(1, availableParallelism() >> 1) }, work))
  } finally {
    await browser.close()
  }
  console.log(`${wanted.length} pictures in ${resolve(folder)}, ${changed} of them changed.`)
})
