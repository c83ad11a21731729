/*
 * Goes through the file browser and its previews as a user does, while the test changes the same
 * files on the computer's disk behind the app's back. Most cases start with openArchive, which
 * signs in, walks to a folder and returns its path on disk, so that a test can write there what
 * the page should then show. Faults in the network are set through the world's control, before the
 * step they should hit. What the app keeps on the phone is read straight from the browser's
 * IndexedDB.
 */
import { appendFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from '@playwright/test'
import { send, shownMessages } from './conversation'
import { signInByEmail } from './sign-in'
import { expect, test, type World } from './world'

/** Opens a folder of the project that holds a file of every kind. Resolves to where it lies on the computer. */
async function openArchive(page: Page, world: World, ...folders: string[]): Promise<string> {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Which photos are not copied yet/ }).click()
  await page.getByTestId('session.controlsToggle').click()
  await page.getByTestId('session.menu.files').click()
  // Each tap opens the folder in which the next name is looked for, so the folders have to be
  // given from the outside in.
  for (const folder of ['to-save', ...folders]) await page.getByTestId(`files.cell.${folder}`).click()
  const { workFolder } = await world.control.computer('Studio Mini')
  return join(workFolder, 'backup-scripts/to-save', ...folders)
}
const openFile = (page: Page, name: string) => page.getByTestId(`files.cell.${name}`).click()
const close = (page: Page) => page.getByTestId('preview.close').click()
/** The page of a viewer, within the frames that keep it in. */
const pageIn = (page: Page, viewer: string) =>
  page.getByTestId(`filePreview.${viewer}`).frameLocator('iframe').frameLocator('iframe')

test('a file that the agent writes appears by itself, and opened again it says what it says now', async ({
  page,
  world,
}) => {
  const folder = await openArchive(page, world)
  await expect(page.getByTestId('files.cell.NOTES')).toBeVisible()
  await writeFile(join(folder, 'new.txt'), 'The first words')
  await openFile(page, 'new.txt')
  await expect(page.getByTestId('filePreview.text')).toContainText('The first words')
  await close(page)
  // The same name with other content: a preview kept from the first opening would still show the
  // old words.
  await writeFile(join(folder, 'new.txt'), 'Other words')
  await openFile(page, 'new.txt')
  await expect(page.getByTestId('filePreview.text')).toContainText('Other words')
  await close(page)
  await page.getByTestId('files.cell.names').click()
  await expect(page.getByTestId('files.cell.two_lines.txt')).toBeVisible()
  // The folder vanishes while it is open on the phone. The way up must still lead to its parent.
  await rm(join(folder, 'names'), { recursive: true })
  await page.getByTestId('files.up').click()
  await expect(page.getByTestId('files.cell.NOTES')).toBeVisible()
})

test('a file that an answer names is shown in its folder', async ({ page, world }) => {
  await signInByEmail(page, world)
  await page.getByRole('button', { name: /^Explain the watering rules/ }).click()
  await send(page, 'What is a fern?')
  await shownMessages(page).getByText('data/plants.json').click({ button: 'right' })
  await page.getByTestId('session.chipMenu.revealInBrowser').click()
  await expect(page.getByTestId('files.title')).toHaveText('data')
  await expect(page.getByText('plants.json', { exact: true }).filter({ visible: true })).toBeVisible()
})

test('a word found in a long file opens it at its line', async ({ page, world }) => {
  await openArchive(page, world)
  await page.getByTestId('files.search').click()
  await page.getByTestId('files.searchInput').fill('bird')
  await expect(page.getByTestId('files.result.bird.wav')).toBeVisible()
  await page.getByTestId('files.searchMode.content').click()
  await page.getByTestId('files.searchInput').fill('nightingale')
  await page.getByTestId('files.contentResult.copies.log').click()
  // The line has to be scrolled to, not merely be part of the document.
  await expect(page.getByTestId('filePreview.targetLine')).toBeInViewport()
})

test('a page loads its own data and pictures, and a hostile one gets nothing out', async ({ page, world }) => {
  const stolen: string[] = []
  // Notes each request to this host and ends it here, so nothing depends on a real server. Set
  // before the page is opened, or early requests would go unnoticed.
  await page.route('http://thief.example/**', (route) => {
    stolen.push(route.request().url())
    return route.abort()
  })
  await openArchive(page, world, 'site')
  await openFile(page, 'index.html')
  const shown = pageIn(page, 'page')
  await expect(shown.locator('#beds li')).toHaveText(['Radish seen', 'Carrot seen'])
  // The natural width is 0 until the picture has loaded, so 300 shows that its bytes arrived and
  // could be decoded.
  await expect.poll(() => shown.locator('#leaf').evaluate((leaf: HTMLImageElement) => leaf.naturalWidth)).toBe(300)
  await shown.getByRole('link', { name: 'About this page' }).click()
  await expect(shown.getByText('Made by hand')).toBeVisible()
  await shown.getByRole('link', { name: 'Back', exact: true }).click()
  // This link leads out of the folder, so the app shows the address and asks first. Cancel keeps
  // the preview open for the next step.
  await shown.getByRole('link', { name: 'Seeds' }).click()
  await expect(page.getByText('https://example.com/seeds')).toBeVisible()
  await page.getByRole('button', { name: 'Cancel' }).click()
  await close(page)

  // Listens before the file is opened, as the page may write its message at once. The empty list
  // below means something only after that message.
  const tried = page.waitForEvent('console', (message) => message.text() === 'all ways tried')
  await openFile(page, 'free-seeds.html')
  await tried
  expect(stolen).toEqual([])
  // The address still being that of the preview shows that the page did not lead the app
  // elsewhere.
  expect(page.url()).toContain('/files/preview/')
})

test('a Chinese word is found on page 150 of a manual, and the place stays when the phone turns', async ({
  page,
  world,
}) => {
  await openArchive(page, world)
  await openFile(page, 'manual.pdf')
  await page.getByTestId('filePreview.pdfSearch').click()
  await page.getByTestId('filePreview.pdfSearchInput').fill('胡萝卜')
  await expect(page.getByTestId('filePreview.pdfSearchState')).toHaveText('1 / 1')
  const found = pageIn(page, 'pdf').locator('.found')
  await expect(found).toBeInViewport()
  // The search is closed before the turn, so that the place has to hold by itself and not through
  // the match.
  await page.getByTestId('filePreview.pdfSearchClose').click()
  await expect(page.getByTestId('filePreview.pdfPage')).toHaveText('Page 150 of 200')
  // Wide and low instead of tall: the pages are laid out anew, and page 150 then lies at another
  // scroll offset.
  await page.setViewportSize({ width: 915, height: 412 })
  await expect(pageIn(page, 'pdf').locator('[data-page="150"] canvas')).toBeInViewport()
  await expect(page.getByTestId('filePreview.pdfPage')).toHaveText('Page 150 of 200')
  await close(page)

  await openFile(page, 'locked.pdf')
  const password = page.getByTestId('filePreview.pdfPasswordInput')
  // The wrong password comes first: the field has to stay usable after the refusal, as the right
  // one is typed into the same one.
  await password.fill('open')
  await page.getByTestId('filePreview.pdfUnlock').click()
  await expect(page.getByText('That is not the password')).toBeVisible()
  await password.fill('sesame')
  await page.getByTestId('filePreview.pdfUnlock').click()
  await expect(pageIn(page, 'pdf').getByText('The key to the shed')).toBeAttached()
  await close(page)
  await openFile(page, 'torn.pdf')
  await expect(page.getByText('This is no PDF document')).toBeVisible()
})

test('a film plays before all of it is there, and sharing it can be given up half-way', async ({ page, world }) => {
  // Takes WebRTC from the page before its own scripts run, so that the bytes have to come by HTTP,
  // where the fault below can slow them. It must precede openArchive, which loads the page.
  await page.addInitScript(() => Reflect.deleteProperty(window, 'RTCPeerConnection'))
  const folder = await openArchive(page, world)
  // What follows the film in its file is empty, yet has to come.
  const size = 12_000_000
  const empty = Buffer.alloc(size)
  // Writes the head of a Void element, which players of WebM skip: one byte of id, then eight of
  // length, the first of which, 0x01, says that seven more follow. The length leaves out these
  // nine bytes, so it is 11,999,991. The byte at 2 stays zero from the allocation.
  empty.writeUInt8(0xec, 0)
  empty.writeUIntBE(0x01, 1, 1)
  empty.writeUIntBE(size - 9, 3, 6)
  await appendFile(join(folder, 'seedling.webm'), empty)
  // At this speed the 12,000,000 bytes added take 30 seconds, so a film that plays soon cannot
  // have waited for them.
  await world.control.faultHttp({ path: '/objects/*', bytesPerSecond: 400_000 })
  await openFile(page, 'seedling.webm')
  const film = page.getByTestId('filePreview.avPlayer').locator('video')
  await expect.poll(() => film.evaluate((video: HTMLVideoElement) => video.currentTime)).toBeGreaterThan(0.5)
  await close(page)

  await page.getByTestId('files.cell.seedling.webm').click({ delay: 700 })
  await page.getByTestId('files.context.share').click()
  // Matches 1 % to 99 % but neither 0 % nor 100 %, so the cancel falls into a transfer that has
  // begun and is not done.
  await expect(page.getByTestId('files.exporting')).toContainText(/[1-9]\d?%/)
  await page.getByTestId('files.exporting.cancel').click()
  await expect(page.getByTestId('files.exporting')).toBeHidden()
  // Giving up must clear both ends: the part already on the phone and the object stored for the
  // transfer.
  await expect.poll(() => keptFiles(page, 'shared/')).toEqual([])
  await expect.poll(async () => (await world.control.storedObjects()).length).toBe(0)
})

/** Paths of what the app keeps in the browser's files, or the keys of another of its stores. */
const keptFiles = (page: Page, part: string, store: 'files' | 'key-value' = 'files') =>
  page.evaluate(
    async ([part, wanted]) => {
      // Names are matched by their beginning, so several databases of one kind are all searched.
      const names = (await indexedDB.databases()).map(({ name }) => name ?? '')
      const found: string[] = []
      for (const name of names.filter((candidate) => candidate.startsWith(wanted))) {
        const database = await new Promise<IDBDatabase>((resolve) => {
          const request = indexedDB.open(name)
          request.onsuccess = () => resolve(request.result)
        })
        for (const store of database.objectStoreNames) {
          const request = database.transaction(store).objectStore(store).getAllKeys()
          // The handler is set in the same turn as the request, before success can be reported.
          // The result may be read only after that.
          await new Promise((resolve) => (request.onsuccess = resolve))
          found.push(...request.result.map(String).filter((path) => path.includes(part)))
        }
        // A connection left open would hold up the app when it wants to delete or upgrade this
        // database.
        database.close()
      }
      return found
    },
    [part, `zephyn.${store}`] as const,
  )

test('what lies between two fingers stays there, and the marked picture arrives in the message', async ({
  page,
  world,
}) => {
  await openArchive(page, world, 'pictures')
  await openFile(page, 'leaf.png')
  const picture = page
    .getByLabel('leaf.png', { exact: true })
    .getByTestId('message.imageLightboxPicture')
    .locator('img')
  await expect(picture).toBeVisible()
  const devTools = await page.context().newCDPSession(page)
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', distance = 0) =>
    devTools.send('Input.dispatchTouchEvent', {
      type,
      touchPoints: type === 'touchEnd' ? [] : [-1, 1].map((side, id) => ({ x: 250 + side * distance, y: 420, id })),
    })
  /** The place in the picture that lies between the fingers, as a share of its width. */
  const held = async () => {
    // With the left edge at 50 and a width of 400, the middle between the fingers lies at (250 −
    // 50) / 400 = 0.5 of the picture.
    const box = (await picture.boundingBox()) ?? { x: 0, width: 1 }
    return { share: (250 - box.x) / box.width, width: box.width }
  }
  const before = await held()
  await touch('touchStart', 30)
  // Ten moves, which take the fingers from 60 to 180 pixels apart.
  for (let distance = 36; distance <= 90; distance += 6) await touch('touchMove', distance)
  await expect.poll(async () => (await held()).width).toBeGreaterThan(before.width * 1.4)
  // Measured while the fingers are still down, so that nothing the app does on release can shift
  // the result.
  const during = await held()
  await touch('touchEnd')
  expect(Math.abs(during.share - before.share)).toBeLessThan(0.03)

  await page.getByTestId('message.imageLightboxAnnotate').click()
  // Marking begins at the size from before the pinch, to within half a pixel. The stroke waits for
  // this, so that it is not drawn while the picture still shrinks.
  await expect.poll(async () => (await held()).width).toBeCloseTo(before.width, 0)
  await page.mouse.move(150, 430)
  await page.mouse.down()
  await page.mouse.move(260, 470, { steps: 8 })
  await page.mouse.up()
  await page.getByTestId('message.lightboxSubmit').click()
  await expect(page.getByTestId('session.attachmentThumb')).toBeVisible()
})

test('a preview goes on when the relay is cut under it, or offers to try again', async ({ page, world }) => {
  const { control } = world
  await page.addInitScript(() => Reflect.deleteProperty(window, 'RTCPeerConnection'))
  const folder = await openArchive(page, world)
  // Spaces after the end of the document make it longer without changing its pages. At the speed
  // set below they alone take five seconds, which leaves time to cut the relay in between.
  await appendFile(join(folder, 'manual.pdf'), Buffer.alloc(3_000_000, ' '))
  await control.faultHttp({ path: '/objects/*', bytesPerSecond: 600_000 })
  await openFile(page, 'manual.pdf')
  await expect(page.getByTestId('filePreview.progress')).toBeVisible()
  await control.takeRelayAway(2_000)
  await expect(page.getByTestId('filePreview.pdfPage')).toHaveText('Page 1 of 200')
  await close(page)
  // The slow speed has to go first, or it would still apply to the second opening.
  await control.clearFaults()

  // Fails just one request, so the first try ends in the offer to retry and the second goes
  // through.
  await control.faultHttp({ path: '/objects/*', status: 503, times: 1 })
  await openFile(page, 'manual.pdf')
  await page.getByTestId('filePreview.retry').click()
  await expect(page.getByTestId('filePreview.pdfPage')).toHaveText('Page 1 of 200')
})

test('nothing of the computers stays on the phone after signing out', async ({ page, world }) => {
  await openArchive(page, world)
  await openFile(page, 'manual.pdf')
  await expect(page.getByTestId('filePreview.pdfPage')).toBeVisible()
  await close(page)
  await page.getByTestId('files.cell.pictures').click()
  await openFile(page, 'leaf.png')
  await expect(page.getByTestId('message.imageLightboxPicture').first()).toBeVisible()
  const listings = () => keptFiles(page, 'fileBrowserListing', 'key-value')
  // Makes sure that files and listings were kept at all. Without these two checks the empty lists
  // at the end would prove nothing.
  await expect.poll(async () => (await keptFiles(page, 'remote-media/')).length).toBeGreaterThan(0)
  await expect.poll(async () => (await listings()).length).toBeGreaterThan(0)

  await page.goto('/')
  await page.getByTestId('home.chromeMenu').click()
  await page.getByRole('button', { name: 'Sign out' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Sign out' }).last().click()
  await expect(page.getByTestId('login.title')).toBeVisible()
  // Conversations have an index of their own, which is written anew.
  const left = async () => (await keptFiles(page, '/')).filter((path) => !path.endsWith('/history-views-v1/index.json'))
  // Polled, because the clearing may still be going on when the login page shows.
  await expect.poll(left).toEqual([])
  await expect.poll(listings).toEqual([])
})
