/*
 * Runs the real client against a model computer over a fake relay, on a clock that moves only when
 * the test advances it. `live` plays one seed: it waits for a link, takes 120 random steps, calms
 * the road, lets the retries finish and then compares what each side recorded. Every message
 * carries a number from one shared counter, so the lists of sent, handed over and heard marks can
 * be compared directly. The table at the end runs the same seeds under different sets of
 * calamities.
 */
import type { DirectLinkNegotiatorDeps, DirectPathHandle } from 'tamber-shared/direct-link/types'
import { type DeviceLinkEnvelope, isReliableKind } from 'tamber-shared/envelope'
import { seededRandom } from 'tamber-shared/seeded-random'
import { describe, expect, it } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { DeviceLinkClient } from '../client'
import { isInFlightDeviceLinkError } from '../device-link-error'
import { FakeRelay, HOST_ID, PHONE_ID } from '../testing/fake-relay'
import { ModelComputer } from '../testing/model-computer'

/*
 * A seed is a history: messages in both directions over a road that loses, repeats, delays and reorders frames, with
 * connections cut and either side restarted at any point. Whatever happens, each message arrives once and in order, or
 * its sender is told that it may not have arrived.
 */

interface Calamities {
  cuts: boolean
  hostRestarts: boolean
  phoneRestarts: boolean
  linkCloses: boolean
  directPaths: boolean
}

interface Phone {
  client: DeviceLinkClient
  openLink: () => Promise<void>
  received: number[]
}

async function live(seed: number, calamities: Calamities): Promise<void> {
  // Road, steps and client all draw from this one generator. One draw more or less anywhere
  // changes the rest of the history, so a failing seed replays only with the same code.
  const random = seededRandom(seed)
  const chance = (probability: number) => random() < probability
  const pick = <Choice>(...choices: Choice[]) => choices[Math.floor(random() * choices.length)] as Choice
  const isQuiet = !Object.values(calamities).some(Boolean)
  const clock = new ManualClock()
  const relay = new FakeRelay(clock)
  const loss = random() * (isQuiet ? 0.15 : 0.3)
  const jitterMs = pick(1, 30, 400)
  const wantsConfirmation = chance(0.7)
  // True for 7, 30, 53 and so on. The model computer gets the negation, so some invokes stay
  // without an answer; 230_000 leaves 0 when divided by 23, so the farewell at the end does get
  // one.
  const isSilentTo = (mark: number) => mark % 23 === 7
  let isCalm = false

  /** Any frame between the devices may be lost, doubled or overtaken; only what opens and closes links keeps its order. */
  const carry = ({ kind }: DeviceLinkEnvelope, deliver: () => void) => {
    if (!isCalm && chance(loss)) return
    const copies = !isCalm && chance(0.1) ? 2 : 1
    const spread = isCalm || kind.startsWith('link-') ? 0 : jitterMs
    // Each copy draws its own delay, so a repeat can arrive before the first. With a jitter of 400
    // a frame takes from 1 to 401 ms, while link frames and calm ones take exactly 1.
    for (let copy = 0; copy < copies; copy++) clock.setTimeout(deliver, 1 + random() * spread)
  }

  let direct: DirectPathHandle | null = null
  let negotiation: DirectLinkNegotiatorDeps | null = null
  const attachDirectPath = () => {
    let isOpen = true
    const channel = {
      bufferedAmount: 0,
      send: (text: string) => {
        if (!isOpen || chance(0.02)) throw new Error('channel is closed')
        const envelope = JSON.parse(text) as DeviceLinkEnvelope
        // Checked again on arrival: what was under way when the channel closed is lost with it.
        carry(envelope, () => isOpen && hosts.at(-1)?.receive({ ...envelope, src: PHONE_ID }))
      },
      close: () => {
        isOpen = false
      },
    }
    direct = negotiation?.attach(HOST_ID, channel) ?? null
  }

  const hosts: ModelComputer[] = []
  const hostPushes: number[][] = []
  const startHost = () => {
    hosts.at(-1)?.kill()
    const host = new ModelComputer(
      clock,
      `stream-of-host-${hosts.length}`,
      (envelope) =>
        carry(envelope, () => {
          // A frame still on the road when its computer was replaced must not reach the phone as
          // if the old one lived.
          if (host !== hosts.at(-1)) return
          if (direct?.isActive() && isReliableKind(envelope.kind)) direct.receive(JSON.stringify(envelope))
          else relay.deliver(envelope)
        }),
      wantsConfirmation,
      (mark) => !isSilentTo(mark),
    )
    // Both lists grow together, so the last entry of `hostPushes` belongs to the running computer.
    hosts.push(host)
    hostPushes.push([])
    for (const online of [false, true])
      relay.deliver({ kind: 'presence-changed', payload: { deviceId: HOST_ID, online } })
  }
  startHost()
  relay.onRouted = (envelope: DeviceLinkEnvelope) => {
    const { dst: _dst, ...frame } = envelope
    // The computer is looked up on arrival, not on sending, so a new one may receive frames meant
    // for its predecessor's stream.
    carry(envelope, () => hosts.at(-1)?.receive({ ...frame, src: PHONE_ID }))
  }

  const phones: Phone[] = []
  const startPhone = () => {
    phones.at(-1)?.client.stop()
    const client = new DeviceLinkClient(
      relay.options({
        random,
        directRuntime: {} as never,
        retainDirectPathsOnRelayLoss: true,
        createDirectNegotiator: (deps) => {
          // The stub negotiates nothing; it only keeps the callbacks with which `attachDirectPath`
          // later hands a channel to the current client.
          negotiation = deps
          return { ready() {}, activity() {}, receive() {}, forget: () => direct?.closed(), clear() {} }
        },
      }),
    )
    const received: number[] = []
    let isOpening = false
    const openLink = async () => {
      // Several events may ask for a link at once. One loop serves them all, and it ends when the
      // link is ready, the client goes offline or 50 tries are spent.
      if (isOpening) return
      isOpening = true
      for (let tries = 0; tries < 50 && client.getStatus() === 'online' && !client.isLinkReady(HOST_ID); tries++)
        await client
          .openLink(HOST_ID, { controllerName: 'phone', protocolVersion: 1, appVersion: '1' }, 3_000)
          .catch(() => {})
      isOpening = false
    }
    client.onStatusChange((status) => void (status === 'online' && openLink()))
    client.onPresenceChanged(({ online }) => void (online && openLink()))
    client.onStaleLink(() => void openLink())
    client.onPeerTransportReset(() => void openLink())
    client.onFrame((envelope) => {
      if (envelope.kind !== 'push') return
      const { mark: heard } = (envelope.payload as { payload: { mark: number } }).payload
      const take = () => {
        // What a phone was still at when it died, it never had.
        if (client === phones.at(-1)?.client) received.push(heard)
      }
      // Nothing is recorded before the throw, so a message that comes again after a failed handler
      // counts once.
      if (!isCalm && chance(0.05)) throw new Error('the handler is not up to it now')
      if (chance(0.7)) return take()
      return new Promise((resolve) => {
        // A slow handler leaves time for more frames, a cut or a restart while its delivery is
        // still running.
        clock.setTimeout(() => resolve(take()), pick(5, 300))
      })
    })
    client.start()
    phones.push({ client, openLink, received })
  }
  startPhone()

  let mark = 0
  const invokes: { mark: number; outcome: string | null }[] = []
  const pushes: number[] = []
  const givenUp = new Set<number>()
  /** The order in which the phone handed its messages to the transport: the scheduler may hold an invoke back. */
  const handedOver: number[] = []
  const act = () => {
    const { client } = phones.at(-1) as Phone
    // A calamity that is switched off lets its roll fall through to the later branches. With only
    // cuts and link closes on, 0.955 closes the link; in a quiet history everything from 0.9 up
    // merely lets time pass.
    const roll = random()
    if (roll < 0.45) {
      const invoke: (typeof invokes)[number] = { mark: mark++, outcome: null }
      invokes.push(invoke)
      // The letter takes two bytes in UTF-8, so the length of a text and its size on the wire
      // differ; one invoke in ten carries 40 to 160 kB of it.
      const filler = 'é'.repeat(chance(0.1) ? 20_000 + Math.floor(random() * 60_000) : 10)
      client
        .invoke(HOST_ID, { channel: 'test', args: [{ mark: invoke.mark, filler }] }, undefined, {
          preSend: () => void handedOver.push(invoke.mark),
        })
        .then(
          () => {
            invoke.outcome = 'answered'
          },
          (error) => {
            invoke.outcome = isInFlightDeviceLinkError(error) ? 'maybe' : 'never'
          },
        )
    } else if (roll < 0.65) {
      try {
        pushes.push(mark)
        handedOver.push(mark)
        // The counter rises while the arguments are built, before the call can throw, so a refused
        // push still uses up its number.
        client.sendPush(HOST_ID, 'test', { mark: mark++ })
      } catch {
        // Refused: the sender knows.
      }
    } else if (roll < 0.68) givenUp.add(hosts.at(-1)?.giveUpOldest(chance(0.5)) ?? -1)
    else if (roll < 0.9) {
      hosts.at(-1)?.push(mark)
      hostPushes.at(-1)?.push(mark++)
    } else if (roll < 0.95 && calamities.cuts) relay.socket.drop(pick(1006, 1013, 1001))
    else if (roll < 0.96 && calamities.hostRestarts) startHost()
    else if (roll < 0.98 && calamities.phoneRestarts) startPhone()
    else if (roll < 0.98 && calamities.linkCloses) client.closeLink(HOST_ID, 'test')
    else if (calamities.directPaths) {
      if (direct?.isActive() && chance(0.5)) direct.closed()
      else attachDirectPath()
    }
  }

  // Awaiting the link alone would never end, since no timer fires unless the clock is advanced.
  while (!phones.at(-1)?.client.isLinkReady(HOST_ID)) await clock.advance(100)
  for (let step = 0; step < 120; step++) {
    act()
    await clock.advance(random() * pick(5, 50, 2_000))
  }
  isCalm = true
  // Asked for outright, because the last step may have closed the link with no event left to open
  // it again.
  void phones.at(-1)?.openLink()
  await clock.advance(150_000)

  const last = phones.at(-1) as Phone
  expect(last.client.getStatus()).toBe('online')
  const farewell = last.client.invoke(HOST_ID, { channel: 'test', args: [{ mark: LAST_MARK }] }, 5_000, {
    preSend: () => void handedOver.push(LAST_MARK),
  })
  // The clock must run beside the expectation: neither the answer nor the timeout could come while
  // the test only waits.
  await Promise.all([
    expect(farewell, 'nothing blocks the streams').resolves.toMatchObject({ ok: true }),
    clock.advance(5_000),
  ])
  const heardByHosts = hosts.map((host) => host.delivered.map((message) => message.mark))
  // Gaps are allowed here, repeats and swaps are not. With 0, 1, 2, 3 handed over, hearing 0, 2
  // passes, while 0, 2, 2 and 2, 0 both fail.
  for (const heard of heardByHosts)
    expect(heard, 'a computer hears each message once, in order').toEqual(handedOver.filter((of) => heard.includes(of)))
  // Compared for each pair of phone and computer, since a restart on either side may bring a push
  // to a second phone.
  for (const { received } of phones)
    for (const pushed of hostPushes) {
      const heard = received.filter((of) => pushed.includes(of))
      expect(heard, 'a phone hears each push once, in order').toEqual(ascending(heard))
    }

  const heard = new Set(heardByHosts.flat())
  for (const { mark: of, outcome } of invokes) {
    expect(outcome, `invoke ${of} has an outcome`).not.toBeNull()
    // An outcome of `maybe` is left unchecked: the sender was told that it may or may not have
    // arrived.
    if (outcome === 'answered') expect(heard.has(of), `answered invoke ${of} was heard`).toBe(true)
    if (outcome === 'never') expect(heard.has(of), `invoke ${of}, said to be unsent, was not heard`).toBe(false)
  }
  if (isQuiet) {
    expect(
      pushes.filter((of) => !heard.has(of)),
      'no push is lost while the connection stands',
    ).toEqual([])
  }
  // Pushes of earlier computers may have died with them, and those given up were never owed, so
  // neither is counted.
  const sent = hostPushes.at(-1)?.filter((of) => !givenUp.has(of)) ?? []
  expect(
    sent.filter((of) => !phones.some((phone) => phone.received.includes(of))),
    'all that the last computer sent reaches a phone',
  ).toEqual([])

  last.client.stop()
  hosts.at(-1)?.kill()
  // Longer than the slowest frame or handler of the test, so what remains pending afterwards can
  // only be a timer left running.
  await clock.advance(1_000)
  expect(clock.pending, 'no timer outlives its client').toBe(0)
}

const ascending = (numbers: number[]) => [...new Set(numbers)].sort((a, b) => a - b)
/** Never one of those that the model leaves unanswered. */
const LAST_MARK = 230_000
const QUIET: Calamities = {
  cuts: false,
  hostRestarts: false,
  phoneRestarts: false,
  linkCloses: false,
  directPaths: false,
}
/**
 * By default seeds 1 to 25. HISTORIES=1 with FIRST_SEED=100 runs seed 101 alone.
 */
const seeds = Array.from(
  { length: Number(process.env.HISTORIES ?? 25) },
  (_, at) => at + 1 + Number(process.env.FIRST_SEED ?? 0),
)

describe.each<[string, Calamities]>([
  ['only bad roads', QUIET],
  ['connections cut', { ...QUIET, cuts: true }],
  ['either side restarted', { ...QUIET, cuts: true, hostRestarts: true, phoneRestarts: true }],
  ['links closed', { ...QUIET, cuts: true, linkCloses: true }],
  ['direct paths come and go', { ...QUIET, cuts: true, linkCloses: true, directPaths: true }],
])('%s', (_name, calamities) => {
  it.each(seeds)('seed %i', (seed) => live(seed, calamities))
})
