/*
 * Plays through the Android program on a Phone made for each test, against a world whose control
 * side can delay, drop or cut off traffic. The tests sign in, act by test id or visible text, and
 * wait for what should appear. Opening the app a second time in a test builds another Phone on the
 * same folder, so what the first one kept is found again without a new sign-in. Faults set through
 * the control stay until they are cleared, so their order around taps and restarts matters. The
 * tests also demand that the phones they used gathered no problems.
 */
import type { Browser, TestInfo } from '@playwright/test'
import { Phone, type PhoneOptions } from './phone/phone'
import type { PhoneFile } from './phone/pickers'
import { readProgram } from './phone/program/read-program'
import { drawPhotos } from './photos'
import { expect, test, type World } from './world'

// The program is built first.
test.setTimeout(300_000)

/**
 * Text from inside the task that openTask opens. Seeing it is the sign that the conversation
 * itself is on screen, and not just its row in the list.
 */
const QUESTION = 'How does the diary decide that a plant is thirsty?'
/**
 * The pattern is fixed at its beginning only, so the row may carry more text after the title.
 */
const openTask = (phone: Phone) => phone.tap(/^Explain the watering rules/)

/** The same phone each time that it is called, with the app opened anew. */
async function bringPhone(browser: Browser, { origin }: World, info: TestInfo) {
  // Read once for each test and shared by the phones that the returned function makes.
  const program = await readProgram()
  // The folder lies in the test's own output path, so restarts within a test share it and
  // different tests do not. Options in more come last and therefore win over the ones given here.
  return (more: Partial<PhoneOptions> = {}) =>
    new Phone({ program, browser, origin, folder: info.outputPath('phone'), ...more })
}

/**
 * Goes through the form in two steps with the same button: the first press hands in the name and
 * leads to the password, the second needs both the password and the consent.
 */
async function signIn(phone: Phone): Promise<void> {
  await phone.tap('login.usePassword')
  await phone.fill('login.usernameInput', 'ada@example.com')
  await phone.tap('login.submitButton')
  await phone.fill('login.passwordInput', 'sandbox')
  await phone.tap('login.consentRadio')
  await phone.tap('login.submitButton')
}

/**
 * The composer is a page of its own, so it is typed into with that page's keyboard and not with
 * phone.fill. The click comes first because keys go to whatever has the focus. Nothing is cleared:
 * the text joins what is already in the field.
 */
async function write(phone: Phone, text: string): Promise<void> {
  const editor = await phone.page('composer.input')
  await editor.getByRole('textbox').click()
  await editor.keyboard.type(text)
}

test('the program for Android goes the first road too', async ({ browser, world }, info) => {
  const start = await bringPhone(browser, world, info)
  const phone = start()
  await signIn(phone)
  await openTask(phone)
  await phone.see(QUESTION)
  // Each part that opens makes room for itself within the one before.
  await phone.tap('message.teammateProcess')
  await phone.tap('message.processRecords')
  await phone.tap('message.toolRowToggle')
  await phone.tap('message.toolPayloadButton')
  await phone.tap('message.payloadCloseButton')
  await write(phone, 'Please run the tests')
  await phone.tap('composer.send')
  await phone.tap(/^Allow once/)
  await phone.see('All tests pass.')
  // Back takes away one layer at a time. After something was typed, the first press is for the
  // keyboard and the second leaves the task.
  phone.pressBack()
  phone.pressBack()
  await phone.see('home.pinnedRow')
  expect(phone.problems).toEqual([])
  await phone.end()

  // The system has ended the app, and there is no network when it is opened again.
  await world.control.takeRelayAway(600_000)
  // There is no sign-in here, and the relay is away: the account, the task and the sent message
  // must all come from what the first run left in the folder.
  const again = start()
  await openTask(again)
  await again.see('Please run the tests')
  expect(again.problems).toEqual([])
  await again.end()
})

test('a photo that is on its way when the system ends the app arrives once', async ({ browser, world, page }, info) => {
  const start = await bringPhone(browser, world, info)
  const [photo] = await drawPhotos(page, 1)
  const phone = start()
  await signIn(phone)
  await openTask(phone)
  await phone.tap('composer.add')
  await phone.tap('composer.add.photos')
  // Set before the photo is chosen, so that its upload is still waiting for an address when the
  // message is sent and the app ended. All of that has to happen within this minute.
  await world.control.faultHttp({ path: '/api/device-link/media/presign-put', delayMs: 60_000 })
  await phone.choose([{ ...(photo as PhoneFile), width: 800, height: 600 }])
  await write(phone, 'This is the bed')
  await phone.tap('composer.send')
  await phone.see('message.pendingSend')
  await phone.end()
  // Cleared before the app opens again, or the second run's upload would be held up too.
  await world.control.clearFaults()

  const again = start()
  await openTask(again)
  await again.see('This is the bed')
  await again.seeNo('message.pendingSend')
  // The computer has the next message, yet the phone never hears of it.
  const [computer] = await world.control.computers()
  // Only frames from the computer are lost; those of the phone still arrive. The last run thus
  // begins with a message that the phone holds for unsent although it was received, which is where
  // a repeated sending could show it twice.
  await world.control.faultFrames({ do: 'drop', from: computer?.deviceId })
  await write(again, 'And this is its number')
  await again.tap('composer.send')
  await again.see('message.pendingSend')
  await again.end()
  await world.control.clearFaults()

  const last = start()
  await openTask(last)
  await last.see('And this is its number')
  await last.seeNo('message.pendingSend')
  // Whole lines are compared, so a longer line that contains the text does not count. Exactly one
  // must be left: a message shown twice gives two entries and a lost one gives none, and both
  // differ from the list of one.
  const said = last.text.split('\n')
  for (const text of ['This is the bed', 'And this is its number'])
    expect(said.filter((line) => line === text)).toEqual([text])
  // The upload that was cut off and the one that followed it may leave only one object between
  // them.
  expect(await world.control.storedObjects()).toHaveLength(1)
  expect([phone, again, last].flatMap(({ problems }) => problems)).toEqual([])
  await last.end()
})

test('the keyboard makes room, Back closes what is on top, and a link leads to its task', async ({
  browser,
  world,
}, info) => {
  const start = await bringPhone(browser, world, info)
  const phone = start()
  await signIn(phone)
  await openTask(phone)
  await phone.tap('message.moreButton')
  await phone.tap('menu.copy-link')
  const link = phone.outside.clipboard

  // The gap between the lower edge of the send button and the upper edge of the keyboard. A button
  // at 500 that is 40 high, under which the keyboard begins at 550, gives 10. A negative number
  // would mean that the keyboard covers the button.
  const roomBelowComposer = async () => {
    const { top, height } = await phone.frame('composer.send')
    return phone.keyboard.top - top - height
  }
  // The app has put something into the field: the user can go on at once.
  await phone.tap('message.moreButton')
  await phone.tap('menu.add-to-chat')
  await expect.poll(() => phone.keyboard.isUp).toBe(true)
  await write(phone, 'Hello')
  const room = await roomBelowComposer()
  expect(room).toBeGreaterThan(0)
  expect(room).toBeLessThan(20)
  phone.turn()
  // The measurement after this does not poll, so the turned layout must be there first. This
  // control is the sign of it.
  await phone.see('session.openTaskList')
  expect(await roomBelowComposer()).toBe(room)
  await phone.tap('session.openTaskList')
  await expect.poll(() => phone.keyboard.isUp).toBe(false)
  // The keyboard has already gone down, so this press reaches the drawer.
  phone.pressBack()
  await phone.seeNo('sessionListDrawer')

  await phone.tap('session.controlsToggle')
  await phone.tap('session.renameAction')
  await phone.see('session.renameInput')
  await expect.poll(() => phone.keyboard.isUp).toBe(true)
  await phone.tap('session.renameInput')
  // From here each Back must take exactly one layer: the keyboard, the field for the name, the
  // menu under it, and then the task. The keyboard is checked at once and without polling, so it
  // has to go down with the press itself.
  phone.pressBack()
  expect(phone.keyboard.isUp).toBe(false)
  phone.pressBack()
  await phone.see('session.menu.goal')
  phone.pressBack()
  await phone.seeNo('session.menuSheet')
  phone.pressBack()
  await phone.see('home.pinnedRow')
  // The app is running and shows its home when the link comes in. Back from the task must lead
  // home again, and only the next Back closes the app.
  phone.openLink(link)
  await phone.see(QUESTION)
  phone.pressBack()
  await phone.see('home.pinnedRow')
  phone.pressBack()
  await expect.poll(() => phone.isAppOpen).toBe(false)
  expect(phone.problems).toEqual([])
  await phone.end()

  // Not every link names the computer.
  const opened = start({ link: link.split('?')[0] })
  // This time the link starts the app, and it was cut at the question mark, so the task must be
  // found by the path alone. Back still has to lead home and not out of the app, though home was
  // not visited in this run.
  await opened.see(QUESTION)
  opened.pressBack()
  await opened.see('home.pinnedRow')
  expect(opened.isAppOpen).toBe(true)
  expect(opened.problems).toEqual([])
  await opened.end()
})

test('on a tablet the search of a task stands above the keyboard', async ({ browser, world }, info) => {
  const phone = (await bringPhone(browser, world, info))({ size: { width: 800, height: 1200 } })
  await signIn(phone)
  await openTask(phone)
  await phone.tap('session.searchToggleButton')
  await phone.fill('session.searchInput', 'diary')
  await expect.poll(() => phone.keyboard.isUp).toBe(true)
  const { top, height } = await phone.frame('session.searchPanel')
  // The lower edge of the panel counts, not its top: a panel that merely begins above the keyboard
  // could still reach under it.
  expect(top + height).toBeLessThan(phone.keyboard.top)
  expect(phone.problems).toEqual([])
  await phone.end()
})

test('a question is answered in own words while the phone lies', async ({ browser, world }, info) => {
  const phone = (await bringPhone(browser, world, info))()
  await phone.tap('login.consentRadio')
  await phone.tap('login.social.google')
  // The account is picked on a separate browser page, after which the app goes on by itself. The
  // consent had to be given before this way in was chosen.
  await (await phone.browserPage()).getByText('Ada Lovelace').click()
  await openTask(phone)
  phone.turn()
  await write(phone, 'Please ask me a question')
  await phone.tap('composer.send')
  // Puts the keyboard away, which on a lying phone takes much of the height that the question
  // needs.
  phone.pressBack()
  await phone.tap('interaction.ask.ownAnswer')
  await phone.fill('interaction.ask.input', 'The garden')
  await phone.tap('interaction.ask.submit')
  await phone.seeNo('interaction.panel')
  expect(phone.problems).toEqual([])
  await phone.end()
})

test('what was put away stays away after something was written on a lying phone', async ({ browser, world }, info) => {
  const phone = (await bringPhone(browser, world, info))()
  await signIn(phone)
  await openTask(phone)
  await write(phone, 'Please fail')
  await phone.tap('composer.send')
  phone.pressBack()
  await phone.see('queue.inline.error')
  await phone.tap('queue.inline.clearErrorButton')
  await phone.seeNo('queue.inline.error')
  phone.turn()
  await phone.see('session.openTaskList')
  const composerTop = async () => (await phone.frame('composer.send')).top
  // Measured while the keyboard is down. Typing must lift the composer, which makes its top
  // smaller, and Back must bring it to exactly this value again.
  const resting = await composerTop()
  await write(phone, 'Hello')
  await expect.poll(composerTop).toBeLessThan(resting)
  phone.pressBack()
  await expect.poll(composerTop).toBe(resting)
  // Asked only after the keyboard has come and gone, since those changes of room are what could
  // bring the dismissed error back.
  await phone.seeNo('queue.inline.error')
  expect(phone.problems).toEqual([])
  await phone.end()
})

test('on a small phone the keyboard leaves every field and button within reach', async ({ browser, world }, info) => {
  const phone = (await bringPhone(browser, world, info))({ size: { width: 360, height: 560 } })
  await signIn(phone)
  await phone.hold('home.pinnedRow')
  await phone.tap('home.sessionActions.rename')
  await phone.fill('home.renameSession.input', 'Water')
  await phone.tap('home.renameSession.save')
  // Fixed at both ends, so a longer text that merely contains the word is not taken for the new
  // title.
  await phone.see(/^Water$/)
  await phone.hold('home.pinnedRow')
  await phone.tap('home.sessionActions.tags')
  await phone.tap('taskTags.add')
  await phone.fill('taskTags.nameInput', 'Soon')
  await phone.tap('taskTags.save')
  await phone.see('Soon')
  phone.pressBack()
  await phone.tap('home.chromeMenu')
  await phone.tap('menu.delete-account')
  await phone.tap('accountDeletion.acknowledge')
  await phone.tap('accountDeletion.sendCode')
  // This code is expected to be refused. The error is a good end for the walk: by then each field
  // and button on the way has been reached.
  await phone.fill('accountDeletion.codeInput', '000000')
  await phone.tap('accountDeletion.confirm')
  await phone.see('accountDeletion.error')
  expect(phone.problems).toEqual([])
  await phone.end()
})

test('pictures are turned one by one, and stay when the phone is turned', async ({ browser, world, page }, info) => {
  const phone = (await bringPhone(browser, world, info))()
  const photos = await drawPhotos(page, 3)
  await signIn(phone)
  await openTask(phone)
  await phone.tap('composer.add')
  await phone.tap('composer.add.photos')
  await phone.choose(photos)
  await phone.see('session.attachmentThumb')
  await phone.seeNo('session.attachmentPendingThumb')
  // The last of them.
  await phone.tap('session.attachmentThumbPreview')
  // Waits until the close button has a place on screen, then gives the whole visible text. That
  // text differs from picture to picture, so comparing it tells which one is open.
  const shown = async () => (await phone.frame('message.imageLightboxClose')) && phone.text
  const first = await shown()
  // The last picture is open, so its neighbour lies before it. This distance leads there, and the
  // opposite one after the turn leads back.
  await phone.scroll('message.imageLightbox', { x: -300 })
  const second = await shown()
  expect(second).not.toBe(first)
  phone.turn()
  await expect.poll(shown).toBe(second)
  await phone.scroll('message.imageLightbox', { x: 600 })
  await expect.poll(shown).toBe(first)
  expect(phone.problems).toEqual([])
  await phone.end()
})

test('a tap on a notification starts the app at its task, once, and the badge falls when it was read', async ({
  browser,
  world,
}, info) => {
  const start = await bringPhone(browser, world, info)
  const phone = start()
  await signIn(phone)
  await phone.tap('home.chromeMenu')
  await phone.tap('menu.settings')
  await phone.tap('settings.notifications.enabled')
  // Some of her tasks have ended unseen.
  await expect.poll(() => phone.tray.badge).toBeGreaterThan(0)
  // Tasks that ended unseen are already counted, so later checks are relative: if this is 2, the
  // waiting question makes it 3, and reading it brings it back to 2.
  const { badge: before } = phone.tray
  phone.pressBack()
  await openTask(phone)
  await write(phone, 'Please run the tests')
  // Held before the message is sent, so that the agent cannot ask for leave while the app is still
  // open. The question then comes up after the app has ended and must arrive as a notification.
  await world.control.holdAgents()
  await phone.tap('composer.send')
  await phone.see('Thinking')
  await phone.end()

  await world.control.letAgentsGoOn()
  // Each round of the poll fetches what has arrived before it reads the tray. Without that, the
  // tray would stay as it was.
  const titles = async () => {
    await phone.tray.receive(world.control)
    return phone.tray.titles
  }
  await expect.poll(titles).toEqual(['Explain the watering rules: Waits for you'])
  const again = start({ notification: 'Explain the watering rules' })
  // No task is opened by hand: the notification alone must lead to the question.
  await again.see('interaction.panel')
  await expect.poll(() => again.tray.badge).toBe(before + 1)
  await again.tap(/^Allow once/)
  await again.see('All tests pass.')
  const badge = async () => {
    await again.tray.receive(world.control)
    return again.tray.badge
  }
  await expect.poll(badge).toBe(before)
  expect(again.tray.titles).toEqual([])

  again.pressBack()
  await again.see('home.pinnedRow')
  // Leaving the app and coming back must not follow the same notification again. Home stays, and
  // the task does not open a second time.
  again.setInFront(false)
  again.setInFront(true)
  await again.see('home.pinnedRow')
  expect([phone, again].flatMap(({ problems }) => problems)).toEqual([])
  await again.end()
})
