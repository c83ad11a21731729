/*
 * Plays a DesktopConnection against a scripted computer, with no network, viewer page or real
 * time. The helper connectTo answers requests itself, records what was asked and posted, and hands
 * back the levers a test pulls: news from the page, the passing of time, a takeover answer. A test
 * first settles, so that the opening handshake is through, then acts, settles again and reads the
 * requests or the state. Leases are named by a counter, so 'lease 1' is the first viewing and also
 * the epoch that page news must carry to be heard.
 */
import type { RemoteDesktopRequest } from 'tamber-shared/remote-desktop/requests'
import { expect, test } from 'vitest'
import { CodedError } from '@/lib/coded-error'
import { ManualClock } from '@/lib/manual-clock'
import type { RememberedResolution } from '../preferences/remembered-resolution'
import type { ViewerCommand } from '../viewer/viewer-messages'
import { DesktopConnection } from './desktop-connection'

/**
 * Returning undefined leaves the request to the standard answers; a throw plays a refusal, and a
 * promise holds the request open until the test resolves it.
 */
type Answer = (request: RemoteDesktopRequest) => unknown

const OFFERED = {
  ...{
    version: 1,
    enabled: true,
    canControl: true,
    platform: 'linux',
    displays: [{ id: 'main', width: 8, height: 5 }],
  },
  ...{ automaticReconnect: true, connectionTakeover: true, autoControl: true, idleLock: true, lockOnExit: true },
}

/** A computer that answers as it should, except where `odd` has something else to say. */
function connectTo(odd: Answer = () => undefined, remembered: RememberedResolution | null = null) {
  // Connection timers run on this clock only, so nothing is polled, beaten or retried until a test
  // calls pass.
  const clock = new ManualClock()
  const asked: RemoteDesktopRequest[] = []
  const posted: ViewerCommand[] = []
  const questions: ((takesOver: boolean) => void)[] = []
  let leases = 0
  let lockFailures = 0
  const connection = new DesktopConnection({
    async request(request, preSend) {
      preSend?.()
      // Noted before the answer is sought, so requests that fail or never finish are counted too.
      asked.push(request)
      const answer = await odd(request)
      // Only undefined falls through: a null counts as an answer, which the input test uses to
      // finish a send.
      if (answer !== undefined) return answer
      if (request.op === 'capabilities') return OFFERED
      if (request.op === 'start') {
        leases += 1
        // The counter rises only for starts answered here; one that `odd` refuses uses up no name.
        return { lease: `lease ${leases}`, display: OFFERED.displays[0], controlling: request.control === true }
      }
      return request.op === 'frame' ? { jpeg: 'x' } : { controlling: true }
    },
    ...{ openLink: async () => undefined, mayConnect: () => true, reloadViewer: () => undefined, clock },
    post: (command) => posted.push(command),
    preferences: () => ({ inputMode: 'touch', lockOnExit: true, idleMinutes: 5, audio: true }),
    loadIce: async () => [],
    resolutions: {
      read: async () => remembered,
      remember: () => undefined,
      window: () => ({ width: 4, height: 8 }),
    },
    askTakeover: (answer) => questions.push(answer),
    onLockFailed: () => {
      lockFailures += 1
    },
  })
  connection.open()
  // The connection waits for the page to be ready before it connects, so without this news the
  // tests would see no start.
  connection.handleNews({ type: 'ready' })
  // A real zero-delay timer, not the manual clock: the promise chains already under way run before
  // it fires.
  const settle = () => new Promise((resolve) => setTimeout(resolve))
  const pass = async (ms: number) => {
    // Small steps with a settle after each let the answers to one timer arrive before the next is
    // due. One long jump could fire several timers ahead of any answer.
    for (let passed = 0; passed < ms; passed += 50) {
      await clock.advance(50)
      await settle()
    }
  }
  const ops = (op: string) => asked.filter((request) => request.op === op)
  return { connection, asked, posted, questions, pass, settle, ops, lockFailures: () => lockFailures }
}

// 1,000 ms hold two turns of the 350 ms frame timer, hence more than one frame. During the next
// 3,000 ms the timer goes on, but no frame may be asked for.
test('still pictures rest while video plays, and go on after it', async () => {
  const { connection, pass, ops, settle } = connectTo()
  await settle()
  await pass(1_000)
  const epoch = 'lease 1'
  expect(ops('frame').length).toBeGreaterThan(1)
  connection.handleNews({ type: 'liveVideo', epoch, playing: true })
  const before = ops('frame').length
  await pass(3_000)
  expect(ops('frame')).toHaveLength(before)
  expect(connection.state.get().status).toBe('live')
  connection.handleNews({ type: 'liveVideo', epoch, playing: false })
  await pass(1_000)
  expect(ops('frame').length).toBeGreaterThan(before)
})

// The first send is held open, so what follows must gather behind it. The moves to 0.1, 0.2 and
// 0.3 become the last one alone, while 'b' and 'c' stay two events behind it. The 'lease 0' text
// belongs to another epoch and never reaches the queue.
test('over a slow way all input arrives once and in order; only moves melt together', async () => {
  const waiting: (() => void)[] = []
  const { connection, ops, settle } = connectTo((request) =>
    request.op === 'input' ? new Promise((resolve) => waiting.push(() => resolve(null))) : undefined,
  )
  await settle()
  const send = (...events: Parameters<typeof connection.sendKeys>[0]) =>
    connection.handleNews({ type: 'input', epoch: 'lease 1', events })
  send({ kind: 'text', text: 'a' })
  send({ kind: 'move', x: 0.1, y: 0 }, { kind: 'move', x: 0.2, y: 0 })
  send({ kind: 'move', x: 0.3, y: 0 })
  send({ kind: 'text', text: 'b' }, { kind: 'text', text: 'c' })
  connection.handleNews({ type: 'input', epoch: 'lease 0', events: [{ kind: 'text', text: 'from before' }] })
  await settle()
  expect(ops('input')).toHaveLength(1)
  waiting.shift()?.()
  await settle()
  expect(ops('input').map((request) => (request as { events: object[] }).events)).toEqual([
    [{ kind: 'text', text: 'a' }],
    [
      { kind: 'move', x: 0.3, y: 0 },
      { kind: 'text', text: 'b' },
      { kind: 'text', text: 'c' },
    ],
  ])
})

// The lease still controls after setViewOnly, and that is why the release gets through. The text
// that follows is dropped, because viewOnly closes the way for anything but releases.
test('who turns to looking on holds nothing down any more', async () => {
  const { connection, ops, settle } = connectTo()
  await settle()
  connection.setViewOnly(true)
  const news = { type: 'input', epoch: 'lease 1' } as const
  connection.handleNews({ ...news, events: [{ kind: 'release' }] })
  connection.handleNews({ ...news, events: [{ kind: 'text', text: 'late' }] })
  await settle()
  expect(ops('input')).toMatchObject([{ events: [{ kind: 'release' }] }])
})

// The remembered window is 8 by 4 while window() says 4 by 8, and nothing is asked for at the
// start. Once a picture and a viewport of 600 by 300 are reported, the 800 by 1600 display is
// wanted as 1600 by 800, the same two-to-one shape as the viewport.
test('a display fitted to the upright phone is fitted anew to the turned one', async () => {
  const { connection, ops, settle } = connectTo(
    (request) =>
      request.op === 'viewerDisplay'
        ? { lease: 'lease 1', display: { id: 'main', width: 1600, height: 800 }, controlling: true }
        : undefined,
    { kind: 'fit', width: 800, height: 1600, viewport: { width: 4, height: 8 }, window: { width: 8, height: 4 } },
  )
  await settle()
  expect(ops('viewerDisplay')).toEqual([])
  connection.handleNews({ type: 'picture', epoch: 'lease 1' })
  connection.handleNews({ type: 'viewport', width: 600, height: 300 })
  await settle()
  expect(ops('viewerDisplay')).toMatchObject([{ width: 1600, height: 800 }])
  expect(connection.state.get().isFitted).toBe(true)
})

// A frame times out within 400 ms, which drops the lease and sets the next try a second later; the
// tick at 3,000 ms makes it. That start asks to resume and is refused as expired, so the one after
// it must ask without resume.
test('what passes is tried again; a lease that is gone is not asked for for ever', async () => {
  let broken = true
  const { connection, pass, ops, settle } = connectTo((request) => {
    if (request.op === 'frame' && broken) throw new CodedError('INVOKE_TIMEOUT')
    if (request.op === 'start' && request.resume) throw new CodedError('DESKTOP_LEASE_EXPIRED')
  })
  await settle()
  await pass(400)
  expect(connection.state.get()).toMatchObject({ status: 'reconnecting', failure: null, lease: null })
  broken = false
  await pass(12_000)
  expect(ops('start').map((request) => (request as { resume?: boolean }).resume)).toEqual([undefined, true, undefined])
  expect(connection.state.get().status).toBe('compatibility')
})

// These codes give a failure key, which switches the plan off. Over 20 seconds several ticks pass,
// and the count of starts must stay at one.
test.each([
  ['DESKTOP_DISABLED', 'disabled'],
  ['PERMISSION_DENIED', 'accessRevoked'],
  ['UNKNOWN_CHANNEL', 'upgrade'],
  ['DESKTOP_STOPPED', 'hostDisconnected'],
  ['DESKTOP_SCREEN_PERMISSION_REQUIRED', 'permissionHint'],
])('%s waits for the user', async (code, failure) => {
  const { connection, pass, ops, settle } = connectTo((request) => {
    if (request.op === 'start') throw new CodedError(code)
  })
  await settle()
  await pass(20_000)
  expect(connection.state.get().failure).toBe(failure)
  expect(ops('start')).toHaveLength(1)
})

// Only a start without takeover is refused as busy. The yes given to the question leads through
// retry to a second start that carries the flag.
test('another phone is asked about once, and then replaced', async () => {
  const { questions, ops, settle, connection } = connectTo((request) => {
    if (request.op === 'start' && !request.takeover) throw new CodedError('DESKTOP_BUSY')
  })
  await settle()
  expect(questions).toHaveLength(1)
  questions[0]?.(true)
  await settle()
  expect(ops('start').at(-1)).toMatchObject({ takeover: true })
  expect(connection.state.get()).toMatchObject({ failure: null, status: 'compatibility' })
})

// Each way out comes while the start is unanswered, so there is no lease to stop yet. The lease
// that arrives afterwards must still be given back, and locked: close and leave through
// lockOnExit, suspend through the idle lock with its 5 minutes.
test.each(['close', 'leave', 'suspend'] as const)(
  '"%s" while the screen is just opening leaves none open behind',
  async (way) => {
    let open = () => {}
    const { connection, ops, settle } = connectTo((request) =>
      request.op === 'start'
        ? new Promise((resolve) => {
            open = () => resolve({ lease: 'late', display: OFFERED.displays[0], controlling: true })
          })
        : undefined,
    )
    await settle()
    void connection[way]()
    open()
    await settle()
    expect(ops('stop')).toEqual([{ op: 'stop', lease: 'late', lockScreen: true }])
  },
)

// The failing requests cost the lease, but that stop is not the user's and asks for no lock, so
// the count stays 0. Closing during the wait for a reconnect wants a lock that no lease can carry,
// and this is reported once.
test('says so when a lost computer may be left unlocked', async () => {
  let broken = false
  const { connection, pass, settle, lockFailures } = connectTo(() => {
    if (broken) throw new CodedError('NOT_CONNECTED')
  })
  await settle()
  broken = true
  await pass(1_000)
  expect(lockFailures()).toBe(0)
  await connection.close()
  expect(lockFailures()).toBe(1)
})

// The refusal of sound must not end the viewing: the page is told to go without audio, and the
// offer it makes next is sent with audio false.
test('a computer that cannot record its sound still sends its picture', async () => {
  const { connection, posted, ops, settle } = connectTo((request) => {
    if (request.op === 'capabilities') return { ...OFFERED, systemAudio: true, videoSettings: true }
    if (request.op === 'offer' && request.settings?.audio) throw new CodedError('DESKTOP_AUDIO_UNAVAILABLE')
  })
  await settle()
  expect(posted.find(({ type }) => type === 'init')).toMatchObject({ audio: true })
  const offer = (attemptId: string) =>
    connection.handleNews({ type: 'offer', epoch: 'lease 1', attemptId, sdp: 'wish' })
  offer('first')
  await settle()
  expect(posted.at(-1)).toEqual({ type: 'videoSettings', audio: false })
  expect(connection.state.get().notice).toBe('audioUnavailable')
  offer('second')
  await settle()
  expect(ops('offer').at(-1)).toMatchObject({ settings: { audio: false } })
})

// While the small window is active, suspend and leave return at once and the lease stays, only
// without control. Closing the window takes control back, and from then on the same suspend ends
// the viewing.
test('a small window over others keeps the viewing, without control, until it is closed', async () => {
  const { connection, ops, settle } = connectTo((request) =>
    request.op === 'capabilities' ? { ...OFFERED, backgroundViewing: true } : undefined,
  )
  await settle()
  const epoch = 'lease 1'
  connection.handleNews({ type: 'pip', epoch, ready: true, active: true })
  await settle()
  connection.suspend()
  connection.leave()
  expect(connection.state.get().lease).toMatchObject({ lease: epoch, controlling: false })
  connection.handleNews({ type: 'pip', epoch, ready: true, active: false })
  await settle()
  expect(ops('presentation').map((request) => (request as { enabled: boolean }).enabled)).toEqual([true, false])
  expect(connection.state.get().lease?.controlling).toBe(true)
  connection.suspend()
  expect(connection.state.get()).toMatchObject({ lease: null, failure: 'backgroundDisconnected' })
})
