/*
 * Plays a phone against a test computer whose screen is drawn in memory and whose typed text lands
 * in a file of the work folder. Most steps go as requests through the remote desktop channel, and
 * the results are read from three places: the answers, the file, and the screen itself. A shared
 * clock lets a test hurry the waits for a silent phone. The contest between two phones is tried on
 * the viewings directly, with a clock that stands still.
 */
import { existsSync, mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Clock } from 'tamber-shared/clock'
import type { LiveScreen } from 'tamber-shared/remote-desktop/live-screens'
import { REMOTE_DESKTOP_CHANNEL, type RemoteDesktopLease } from 'tamber-shared/remote-desktop/protocol'
import type { RemoteDesktopRequest } from 'tamber-shared/remote-desktop/requests'
import { afterEach, expect, test } from 'vitest'
import { createDrawnScreen } from '../../../sandbox/src/screen/drawn-screen.ts'
import { startComputer, type TestComputer } from '../testing/test-phone.ts'
import type { HostScreen } from './host-screen.ts'
import { Viewings } from './viewings.ts'

let computer: TestComputer | null = null
/** Raised for waits alone: a busy machine must not lose the screen between two requests. */
let speed = 1
/**
 * The time of day runs true and only waits are divided by `speed`. The division happens when a
 * timer is set, so raising `speed` doesn't hurry a timer that already runs.
 */
const clock: Clock = {
  now: () => Date.now(),
  monotonic: () => performance.now(),
  setTimeout: (callback, ms) => ({ id: setTimeout(callback, ms / speed) }),
  clearTimeout: (timer) => timer && clearTimeout(timer.id as NodeJS.Timeout),
}
// The computer may be null, as one test starts none. `speed` goes back to 1 so that a hurried test
// can't cut short the leases of the next.
afterEach(async () => {
  await computer?.end()
  computer = null
  speed = 1
})

/**
 * The screen is caught inside the callback, so it is there only once the computer has opened it.
 * TypeScript doesn't follow that assignment and still takes the variable for null, hence the cast
 * at the end.
 */
async function openScreen() {
  let screen: HostScreen | null = null
  computer = startComputer({
    clock,
    openScreen: (folder) => {
      screen = createDrawnScreen(folder, 'sesame')
      return screen
    },
  })
  const { phone, options } = computer
  await phone.open()
  const ask = <Answer>(request: RemoteDesktopRequest) => phone.invoke<Answer>(REMOTE_DESKTOP_CHANNEL, request)
  const start = () => ask<RemoteDesktopLease>({ op: 'start', displayId: 'main', control: true })
  return { ask, start, screen: screen as unknown as HostScreen, note: join(options.workFolder, 'Notes.txt') }
}

test('what is typed stands in the file, and what is pressed goes up when the phone falls silent', async () => {
  const { ask, start, screen, note } = await openScreen()
  const { lease } = await start()
  const key = (code: string, down: boolean) => ({ kind: 'key', code, down }) as const
  // Backspace takes only the exclamation mark, so the waving hand with its skin tone must come
  // through whole. The key is never let go here, which leaves something down for the silence to
  // release.
  await ask({ op: 'input', lease, events: [{ kind: 'text', text: 'Grüße, 世界 👋🏽!' }, key('Backspace', true)] })
  expect(readFileSync(note, 'utf8')).toBe('Grüße, 世界 👋🏽')
  const button = { kind: 'button', x: 0.9, y: 0.9, button: 0, down: true } as const
  await ask({ op: 'input', lease, events: [key('ShiftLeft', true), button] })
  expect((await screen.desk()).held).toContain('ShiftLeft')
  await ask({ op: 'hostMute', lease, enabled: true })
  await ask({ op: 'privacyScreen', lease, enabled: true, lockOnExit: true })
  await ask({ op: 'viewerDisplay', lease, width: 888, height: 1920, control: true })
  // This has to come before the heartbeat, because the heartbeat sets the lease timer anew and
  // only new timers are hurried.
  speed = 60
  await ask({ op: 'heartbeat', lease, idleMinutes: 1, lockOnExit: true })
  // The lapse of the lease releases keys and buttons but leaves sound, cover and size alone.
  await expect.poll(async () => (await screen.desk()).held).toEqual([])
  // The rest waits a little longer for the phone's return.
  expect(await screen.desk()).toMatchObject({ isMuted: true, isCovered: true, isLocked: false })
  const inOrder = { isMuted: false, isCovered: false, isLocked: true }
  // One idle minute is the patience after the lapse: 60,000 ms divided by 60 is one second, well
  // within the five allowed here.
  await expect.poll(() => screen.desk(), { timeout: 5_000 }).toMatchObject(inOrder)
  // The display has its own size again instead of the 888 by 1920 that the phone asked for.
  expect(await screen.displays()).toMatchObject([{ width: 1280, height: 800 }, { id: 'second' }])
})

test('nobody works the screen who does not hold it, and nothing odd gets through', async () => {
  const { ask, start, note, screen } = await openScreen()
  const { lease } = await start()
  // Asks for a lock at the end, so that the check further down means something: a phone that
  // replaces its own viewing must not set it off.
  await ask({ op: 'heartbeat', lease, idleMinutes: 5, lockOnExit: true })
  const type = (of: string) => ask({ op: 'input', lease: of, events: [{ kind: 'text', text: 'x' }] })
  await expect(type('another')).rejects.toThrow('DESKTOP_LEASE_EXPIRED')
  // Positions are shares of the surface's width and height, so an x of 2 lies outside it.
  const odd = { op: 'input', lease, events: [{ kind: 'move', x: 2, y: 0 }] } as const
  await expect(ask(odd as unknown as RemoteDesktopRequest)).rejects.toThrow('INVALID_REQUEST')
  // The lease stays valid without control, so typing is now refused for another reason than an
  // expired one.
  await ask({ op: 'control', lease, enabled: false })
  await expect(type(lease)).rejects.toThrow('DESKTOP_VIEW_ONLY')
  // The same phone after a restart takes the place of its own earlier viewing.
  const again = await start()
  await expect(type(lease)).rejects.toThrow('DESKTOP_LEASE_EXPIRED')
  // Control comes from the new wish and isn't carried over from the earlier viewing, where it had
  // been given up.
  expect(again.controlling).toBe(true)
  expect((await screen.desk()).isLocked).toBe(false)
  // None of the refused letters reached the screen, or the file would have been made.
  expect(existsSync(note)).toBe(false)
})

test('a second phone has to take over, and the first hears why it ended', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zephyn-screen-'))
  // Time stays at 0 and no timer ever fires, so the first viewing can end only by the takeover.
  const clock = { now: () => 0, monotonic: () => 0, setTimeout: () => ({ id: 0 }), clearTimeout: () => undefined }
  const viewings = new Viewings(createDrawnScreen(folder, 'sesame'), clock as never)
  const wish = { surfaceId: 'main', takeover: false, resume: false, control: true }
  const first = await viewings.start({ ...wish, phoneId: 'first' })
  await expect(viewings.start({ ...wish, phoneId: 'second' })).rejects.toThrow('DESKTOP_BUSY')
  await viewings.start({ ...wish, phoneId: 'second', takeover: true })
  // The takeover noted its code under the old lease; a lease nobody remembers would give
  // DESKTOP_LEASE_EXPIRED.
  expect(() => viewings.require('first', first.lease)).toThrow('DESKTOP_BUSY')
  // Going on needs a viewing of one's own that is current or silent, and the first phone's is
  // neither.
  await expect(viewings.start({ ...wish, phoneId: 'first', resume: true })).rejects.toThrow('DESKTOP_LEASE_EXPIRED')
})

test('a single window and a device are worked on by themselves, until they are gone', async () => {
  const { ask, note, screen } = await openScreen()
  const window = (await screen.windows()).find(({ title }) => title === 'Notes.txt')
  const start = (more: object) =>
    ask<RemoteDesktopLease>({ op: 'start', displayId: 'main', control: true, ...more } as RemoteDesktopRequest)
  // The lease describes the window by its own size, not that of the display it stands on.
  const handed = await start({ handoff: window?.id })
  expect(handed).toMatchObject({ window: { app: 'Text Editor' }, display: { width: 600, height: 460 } })
  await ask({ op: 'input', lease: handed.lease, events: [{ kind: 'text', text: 'alone' }] })
  expect(readFileSync(note, 'utf8')).toBe('alone')
  // Its cross, in the top right corner.
  const cross = { kind: 'button', x: 0.98, y: 0.03, button: 0, down: true } as const
  await ask({ op: 'input', lease: handed.lease, events: [cross] })
  // The window is gone, so the heartbeat finds no surface, ends the viewing and gives the code
  // meant for windows.
  await expect(ask({ op: 'heartbeat', lease: handed.lease })).rejects.toThrow('DESKTOP_HANDOFF_ENDED')

  const { screens } = await ask<{ screens: LiveScreen[] }>({ op: 'screens' })
  const { plugin = '', id = '' } = screens[0] ?? {}
  const { lease, screen: device } = await start({ screen: { plugin, id } })
  expect(device?.buttons?.map((button) => button.id)).toContain('home')
  // One finger that goes down and up at the same point makes a tap.
  const tap = ['began', 'ended'].map((phase) => ({ kind: 'touch', touches: [{ id: 0, x: 0.5, y: 0.11, phase }] }))
  await ask({ op: 'input', lease, events: tap as never })
  expect((await screen.desk()).device).toBe('Watering')
  await ask({
    op: 'input',
    lease,
    events: [
      { kind: 'press', button: 'home' },
      { kind: 'press', button: 'rotate-left' },
    ],
  })
  expect((await screen.desk()).device).toBe('Home')
  // After the turn the heartbeat reports the device wider than tall, without a new start.
  expect(await ask({ op: 'heartbeat', lease })).toMatchObject({ shape: { width: 1170, height: 540 } })
})
