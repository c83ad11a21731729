/*
 * Runs a real `DeviceLinkRuntime` against a fake client, a hand-driven clock and a mocked session
 * mirror. A test usually goes online, calls an operation, then answers or fails the request that
 * it finds in `client.sent`, and lets pending promises run with `settle`. Time moves only through
 * `clock.advance`. The mirror is connected anew before each test, and the stores of unresponsive
 * and revoked devices, which outlive a runtime, are emptied after each one.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { ManualClock, settle } from '@/lib/manual-clock'
import type { NetworkNotice } from '@/platform/network/network-state-types'
import { DeviceLinkError } from '../client/device-link-error'
import { installPeerInvoke } from '../media/peer-hooks'
import { createAwaitedLink } from './awaited-link'
import { LOW_PRIORITY_READ_MAX_ACTIVE } from './calls/low-priority-reads'
import { DeviceLinkRuntime } from './device-link-runtime'
import type { DeviceDirectoryEntry } from './device-link-types'
import { PRESENCE_WIPE_DELAY_MS } from './presence/device-presence'
import { ProviderState } from './provider-state'
import { revokedDevicesStore } from './revoked-devices'
import { connectSessionMirror, type SessionMirror } from './session-mirror'
import { FakeLinkClient } from './testing/fake-link-client'
import { resetDeviceResponsivenessTracking, unresponsiveDevicesStore } from './unresponsive-devices'

const MAC = 'mac'
const WIFI: NetworkNotice = { type: 'WIFI', isConnected: true, isInternetReachable: true }
/**
 * These reads are sent for a followed session when its connection is back. The recovery test
 * watches the four mirror setters that take their answers.
 */
const SNAPSHOT_READS = [
  'local-db:messages:list',
  'tamber:get-pending-interactions',
  'tamber:input:get-projection',
  'tamber:goal:get-status',
]

function mirrorOfOneSession() {
  const interactions: never[] = []
  return {
    applyRemotePush: vi.fn(),
    invalidateSessionMessageWindow: vi.fn(),
    removeDevice: vi.fn(),
    markDevicesOffline: vi.fn(),
    requestReseed: vi.fn(),
    noteLiveStreamStarted: vi.fn(),
    noteLiveStreamInterrupted: vi.fn(),
    // Epoch and generation stay at 1, so this mirror never declares an answer outdated. When a
    // late answer is dropped in a test, the runtime has done it.
    captureInputProjectionAuthorityEpoch: () => 1,
    hasSessionMessageDetailEntered: () => true,
    captureSessionMessageAuthority: (sessionId: string) => ({ sessionId, generation: 1 }),
    captureUnenteredSessionMessageAuthority: () => null,
    canCommitUnenteredSessionMessageWindow: () => false,
    getPendingInteractions: () => interactions,
    latestMessageWindowNeedsBridge: () => false,
    setLatestMessageWindow: vi.fn(() => true),
    setPendingInteractions: vi.fn(),
    setInputProjectionIfCurrent: vi.fn(() => true),
    setGoalStatus: vi.fn(),
  } satisfies SessionMirror
}

function startRuntime(overrides: { state?: ProviderState; devices?: () => DeviceDirectoryEntry[] } = {}) {
  const clock = new ManualClock()
  // Code that reads `Date.now` must see the same time as the timers on the manual clock, or
  // deadlines and timers would drift apart. `vi.restoreAllMocks` undoes this after each test.
  vi.spyOn(Date, 'now').mockImplementation(clock.now)
  const client = new FakeLinkClient()
  // Channels that begin with 'device-link:' or 'sidebar-settings:' are answered at once with an
  // empty object. For the others `undefined` leaves the request open in `client.sent` until the
  // test answers or fails it.
  client.reply = (channel) => (/^(?:device-link|sidebar-settings):/.test(channel) ? {} : undefined)
  // The runtime gets functions that read this record, so a test changes a field and the next
  // question sees it.
  const world = { isActive: true, network: WIFI, isScopeCurrent: true }
  const runtime = new DeviceLinkRuntime({
    state: overrides.state ?? new ProviderState(),
    owner: { accountId: 'anna', accountKey: 'global:anna', generation: 1 },
    deviceId: 'phone',
    deviceName: 'Phone',
    appVersion: '1.0.0',
    isScopeCurrent: () => world.isScopeCurrent,
    getAccessToken: async () => 'token',
    apiFetch: async <Answer>() => ({ devices: overrides.devices?.() ?? [] }) as Answer,
    openRelaySocket: () => {
      throw new Error('no sockets here')
    },
    createClient: () => client,
    isAppActive: () => world.isActive,
    readNetwork: async () => world.network,
    clock,
  })
  runtime.start()
  const setActive = (isActive: boolean) => {
    // Set before the runtime is told, because it may ask `isAppActive` while it handles the
    // change.
    world.isActive = isActive
    runtime.handleAppState(isActive ? 'active' : 'background')
  }
  const online = async () => {
    client.setStatus('online')
    await settle(60)
  }
  return { runtime, client, clock, world, setActive, online, ...runtime.operations }
}

let mirror: ReturnType<typeof mirrorOfOneSession>
beforeEach(() => {
  mirror = mirrorOfOneSession()
  connectSessionMirror(mirror)
})
afterEach(() => {
  // These stores belong to their modules and not to a runtime. A computer left marked as
  // unresponsive here would have its calls refused in the next test.
  resetDeviceResponsivenessTracking()
  revokedDevicesStore.clearAll()
  vi.restoreAllMocks()
})

describe('recovery', () => {
  test('the relay cut during the recovery reads leaves no late answer', async () => {
    const { runtime, client, online, openLink, subscribe } = startRuntime()
    const isRecovering = () => runtime.state.published.get().recoveringDeviceIds.has(MAC)
    await online()
    await openLink(MAC)
    await subscribe('screen', MAC, ['sessions', 'session:s1'])

    client.setStatus('connecting')
    await online()
    // Index 0 holds the reads of the first reconnect, which the fake leaves unanswered. The second
    // reconnect below sends the same channels again, and those are found at index 1.
    const late = SNAPSHOT_READS.map((channel) => client.sentTo(channel)[0])
    expect(late.every(Boolean)).toBe(true)
    client.setStatus('connecting')
    await online()
    for (const read of late) read?.answer(read.channel === 'tamber:input:get-projection' ? { stale: 1 } : [])
    await settle(60)
    expect(mirror.setLatestMessageWindow).not.toHaveBeenCalled()
    expect(mirror.setPendingInteractions).not.toHaveBeenCalled()
    expect(mirror.setInputProjectionIfCurrent).not.toHaveBeenCalled()
    expect(mirror.setGoalStatus).not.toHaveBeenCalled()
    // Only answers to the overtaken reads have arrived so far, so the computer still counts as
    // recovering.
    expect(isRecovering()).toBe(true)

    // The second connection asked for itself, and its answers count.
    for (const channel of SNAPSHOT_READS)
      client.sentTo(channel)[1]?.answer(channel.endsWith('list') ? [{ id: 'm1' }] : [])
    await settle(60)
    expect(mirror.setLatestMessageWindow).toHaveBeenCalledOnce()
    expect(isRecovering()).toBe(false)
    // One message for each of the three times the client came online: the first subscribe and one
    // after each of the two reconnects.
    expect(client.sentTo('device-link:subscribe')).toHaveLength(3)
  })

  test('a computer that closed its link on purpose is left alone until it is opened again', async () => {
    const { runtime, client, clock, online, openLink } = startRuntime()
    await online()
    await openLink(MAC)
    client.closeFrom(MAC, 'toggle-off')
    // Neither the return of the app nor a minute of waiting may open the link again, so `opened`
    // still holds just the first call.
    runtime.handleAppState('active')
    await clock.advance(60_000)
    expect(client.opened).toEqual([MAC])

    await openLink(MAC)
    client.closeFrom(MAC, 'transport-timeout')
    await clock.advance(1)
    // The three openings are the first call, the explicit one after 'toggle-off', and one that the
    // runtime made by itself after 'transport-timeout'.
    expect(client.opened).toEqual([MAC, MAC, MAC])
  })

  test('what screens follow is live again once a computer that closed its link on purpose takes the phone back', async () => {
    const { client, online, subscribe, openLink, getSubscriptionIdentity } = startRuntime()
    const isLive = () => getSubscriptionIdentity(MAC, ['session:s1']) !== null
    client.reply = () => []
    await online()
    await subscribe('screen', MAC, ['session:s1'])
    client.closeFrom(MAC, 'toggle-off')
    // Online but with remote control off: the computer is present and still refuses the phone, so
    // the subscription stays dead. The next presence, with remote control on, revives it without
    // any call of `openLink`.
    client.presence(MAC, true, false)
    await settle(60)
    expect(isLive()).toBe(false)
    client.presence(MAC, true, true)
    await settle(60)
    expect(isLive()).toBe(true)

    client.closeFrom(MAC, 'user')
    await openLink(MAC)
    await settle(60)
    expect(isLive()).toBe(true)
  })

  test('a link that a silent computer lost is opened again over the standing connection, until it answers', async () => {
    const { client, clock, online, openLink, subscribe, getSubscriptionIdentity } = startRuntime()
    await online()
    await openLink(MAC)
    await subscribe('screen', MAC, ['sessions'])
    const accept = client.acceptLink
    // Each attempt to open the link now ends as if the computer were silent. The client's status
    // stays online throughout, so what follows cannot be owed to a reconnect.
    client.acceptLink = async () => {
      throw new DeviceLinkError('INVOKE_TIMEOUT', 'no link-accept')
    }
    client.resetTransport(MAC)
    await clock.advance(60_000)
    expect(unresponsiveDevicesStore.has(MAC)).toBe(true)
    expect(getSubscriptionIdentity(MAC, ['sessions'])).toBe(null)

    client.acceptLink = accept
    // Requests need answers again as well as the link: the mark goes away and the subscription is
    // confirmed only once the computer replies.
    client.reply = () => []
    await clock.advance(60_000)
    expect(unresponsiveDevicesStore.has(MAC)).toBe(false)
    expect(getSubscriptionIdentity(MAC, ['sessions'])).toEqual(expect.any(Number))
  })

  test('what passes by itself is tried again, a lasting refusal is not', async () => {
    const { client, clock, online, openLink } = startRuntime()
    await online()
    await openLink(MAC)
    // Each code stands with the number of openings expected within 3,500 ms of a reconnect: a
    // first attempt and two repeats for 'BACKPRESSURE', the first attempt alone for
    // 'VERSION_MISMATCH'.
    for (const [code, attempts] of [
      ['BACKPRESSURE', 3],
      ['VERSION_MISMATCH', 1],
    ] as const) {
      // Forgets the openings of the setup and of the previous code, so that each case counts from
      // zero.
      client.opened.length = 0
      client.acceptLink = async () => {
        throw new DeviceLinkError(code, code)
      }
      client.setStatus('connecting')
      client.setStatus('online')
      await clock.advance(3_500)
      expect(client.opened, code).toHaveLength(attempts)
    }
  })
})

describe('a computer that stops answering', () => {
  // Lets one call run into a time-out, with `during` taking place while it is open. The call must
  // be the last entry in `client.sent`, so `during` may not send a request at once; otherwise the
  // wrong one would fail and the call would never settle.
  const timeOut = async (world: ReturnType<typeof startRuntime>, during: () => void = () => {}) => {
    const call = world.invoke(MAC, 'local-db:sessions:get', ['s1'])
    await settle()
    during()
    world.client.sent.at(-1)?.fail(new DeviceLinkError('INVOKE_TIMEOUT', 'no answer'))
    await expect(call).rejects.toThrow('no answer')
  }

  test('three time-outs open the circuit, and exactly one probe closes it', async () => {
    const world = startRuntime()
    const { client, clock, online, openLink, invoke } = world
    await online()
    await openLink(MAC)
    for (let at = 0; at < 3; at++) await timeOut(world)
    expect(unresponsiveDevicesStore.has(MAC)).toBe(true)
    // The refused call below adds nothing to this count, since an open circuit turns it away
    // before it reaches the client.
    const before = client.sent.length
    await expect(invoke(MAC, 'local-db:sessions:get', ['s1'])).rejects.toMatchObject({ code: 'DEVICE_UNRESPONSIVE' })

    await clock.advance(9_000)
    expect(client.sent).toHaveLength(before)
    // No probe has gone out after 9,000 ms. By 39,000 ms there is exactly one, and while it is
    // unanswered no second one follows. Its answer closes the circuit.
    await clock.advance(30_000)
    const probes = client.sentTo('local-db:sessions:list')
    expect(probes).toHaveLength(1)
    expect(client.sent).toHaveLength(before + 1)
    probes[0]?.answer([])
    await settle()
    expect(unresponsiveDevicesStore.has(MAC)).toBe(false)
  })

  test('time-outs that span the background, a change of network or an outage of the phone do not count', async () => {
    const world = startRuntime()
    const { runtime, online, setActive } = world
    await online()
    const change = (network: NetworkNotice) => () => {
      // Changed before the notice is handed over, so that a later question to the platform gives
      // the same network as the notice.
      world.world.network = network
      runtime.handleNetwork(network)
    }
    // Nine time-outs in all, three times as many as open the circuit in the test above. Going to
    // cellular and back to Wi-Fi in each round makes both notices real changes.
    for (let at = 0; at < 3; at++) {
      await timeOut(world, () => {
        setActive(false)
        setActive(true)
      })
      await timeOut(world, change({ ...WIFI, type: 'CELLULAR' }))
      await timeOut(world, change(WIFI))
    }
    expect(unresponsiveDevicesStore.has(MAC)).toBe(false)
  })
})

describe('subscriptions', () => {
  test('two views of one session cause one subscription, and the last to close ends it', async () => {
    const { client, online, subscribe, unsubscribe, getSubscriptionIdentity } = startRuntime()
    await online()
    // Both ask before any confirmation has come, so the second must join the request under way
    // instead of sending its own.
    await Promise.all([subscribe('a', MAC, ['session:s1']), subscribe('b', MAC, ['session:s1'])])
    expect(client.sentTo('device-link:subscribe').map(({ args }) => args)).toEqual([
      [expect.objectContaining({ topics: ['session:s1'] })],
    ])
    expect(getSubscriptionIdentity(MAC, ['session:s1'])).toEqual(expect.any(Number))

    await unsubscribe('a', MAC, ['session:s1'])
    expect(client.sentTo('device-link:unsubscribe')).toHaveLength(0)
    await unsubscribe('b', MAC, ['session:s1'])
    expect(client.sentTo('device-link:unsubscribe').map(({ args }) => args)).toEqual([[{ topics: ['session:s1'] }]])
    expect(getSubscriptionIdentity(MAC, ['session:s1'])).toBeNull()
  })

  test('a confirmation that a reconnect overtook is asked for again', async () => {
    const { client, online, subscribe, getSubscriptionIdentity } = startRuntime()
    // Leaves the subscribe request open too, which the default reply would have confirmed at once.
    client.reply = () => undefined
    await online()
    const confirmed = subscribe('a', MAC, ['session:s1'])
    await settle()
    client.setStatus('connecting')
    client.setStatus('online')
    // This confirms the request of the connection that is gone. It says nothing about the new one,
    // so there is no identity yet and `confirmed` keeps waiting for the repeated request.
    client.sent[0]?.answer({})
    await settle()
    expect(getSubscriptionIdentity(MAC, ['session:s1'])).toBeNull()
    for (const { answer } of client.sentTo('device-link:subscribe')) answer({})
    await confirmed
    expect(getSubscriptionIdentity(MAC, ['session:s1'])).toEqual(expect.any(Number))
  })

  test('the background ends the streams at once and the connection after a grace; the return asks for them again', async () => {
    const { client, clock, online, subscribe, setActive } = startRuntime()
    await online()
    await subscribe('a', MAC, ['sessions', 'session:s1'])
    setActive(false)
    await settle()
    // Only the session's stream ends at once; the topic 'sessions' is not in the message.
    expect(client.sentTo('device-link:unsubscribe')[0]?.args).toEqual([{ topics: ['session:s1'] }])
    expect(mirror.noteLiveStreamInterrupted.mock.calls).toEqual([['s1']])
    setActive(true)
    await settle(60)
    // The app came back within the grace, so the connection was kept and only the stream had to be
    // asked for again. The second stay in the background lasts 10,000 ms, which is long enough for
    // the stop.
    expect(client.calls).not.toContain('stop')
    expect(client.sentTo('device-link:subscribe').at(-1)?.args).toEqual([
      expect.objectContaining({ topics: ['session:s1'] }),
    ])
    setActive(false)
    await clock.advance(10_000)
    expect(client.calls).toContain('stop')
  })

  test('what screens follow outlives the client', async () => {
    const state = new ProviderState()
    const first = startRuntime({ state })
    await first.online()
    await first.subscribe('a', MAC, ['sessions'])
    first.runtime.stop()
    expect(state.published.get().status).toBe('stopped')
    // Shares nothing with the first runtime but `state`. No screen subscribes again, so the one
    // message proves that the wishes are kept there.
    const second = startRuntime({ state })
    await second.online()
    expect(second.client.sentTo('device-link:subscribe')).toHaveLength(1)
    await expect(first.invoke(MAC, 'local-db:sessions:get')).rejects.toMatchObject({ code: 'NOT_CONNECTED' })
  })

  test('what screens wanted to follow while there was no client is asked for once there is one', async () => {
    const state = new ProviderState()
    const owner = { accountId: 'anna', accountKey: 'global:anna', generation: 1 }
    const link = createAwaitedLink({ state, owner, deviceId: 'phone', isCurrent: () => true })
    const refused = link.operations.subscribe('a', MAC, ['sessions'])
    // Rejects the waiting promise, yet the wish itself stays in `state`, from which the runtime
    // started below takes it up.
    link.refuse()
    await expect(refused).rejects.toMatchObject({ code: 'NOT_CONNECTED' })
    const { client, online } = startRuntime({ state })
    await online()
    expect(client.sentTo('device-link:subscribe')).toHaveLength(1)
  })
})

describe('presence', () => {
  test('a computer that loses remote control disappears at once, one that goes offline after its countdown', async () => {
    const { client, clock, online, invoke } = startRuntime()
    await online()
    for (const device of ['a', 'b', 'c']) client.presence(device, true, true)
    client.presence('a', true, false)
    expect(mirror.removeDevice.mock.calls).toEqual([['a']])
    await expect(invoke('a', 'local-db:sessions:list')).rejects.toMatchObject({ code: 'REMOTE_DISABLED' })

    client.presence('b', false)
    client.presence('c', false)
    await expect(invoke('b', 'local-db:sessions:list')).rejects.toMatchObject({ code: 'DEVICE_OFFLINE' })
    // One millisecond before the countdown ends 'c' returns, which cancels its part. The next
    // 1,000 ms carry 'b' over the limit, and it alone is marked offline.
    await clock.advance(PRESENCE_WIPE_DELAY_MS - 1)
    client.presence('c', true, true)
    expect(mirror.markDevicesOffline).not.toHaveBeenCalled()
    await clock.advance(1_000)
    expect(mirror.markDevicesOffline.mock.calls).toEqual([[['b']]])
    // Both refused calls were turned away on the phone, without a request to any computer.
    expect(client.sent).toHaveLength(0)
  })

  test('a new connection gives offline computers another chance, switched-off ones not', async () => {
    const { client, online, getPresenceAvailability } = startRuntime()
    await online()
    client.presence('off', true, false)
    client.presence('away', false)
    client.presence('unclear', true)
    // `undefined` means that nothing certain is known, here because presence left remote control
    // open. `isDeviceWithinReach` rules out only `false`, so such a computer may still be tried;
    // that is also why 'away' moves to `undefined` after the reconnect.
    expect(['off', 'away', 'unclear'].map(getPresenceAvailability)).toEqual([false, false, undefined])
    client.setStatus('connecting')
    await online()
    expect(['off', 'away'].map(getPresenceAvailability)).toEqual([false, undefined])
  })

  test('a direct path keeps a computer online that presence says is gone, until the path ends', async () => {
    const { client, online, getPresenceAvailability } = startRuntime()
    await online()
    client.presence('desk', true, true)
    // The path must stand before presence reports the computer gone, since that report is weighed
    // against it.
    client.directPaths.add('desk')
    client.presence('desk', false)
    expect(getPresenceAvailability('desk')).toBe(true)
    client.loseDirectPath('desk')
    expect(getPresenceAvailability('desk')).toBe(false)
  })

  test('what presence says while the directory is read wins over the directory', async () => {
    const entry = (deviceId: string, online: boolean, platform = 'darwin'): DeviceDirectoryEntry => ({
      deviceId,
      name: deviceId,
      platform,
      online,
      remoteControlEnabled: true,
      isSelf: false,
    })
    // Runs in the middle of the directory read, so the presence for 'a' is newer than the entry
    // returned with it and wins. The null entry is dropped, and the Android tablet is listed
    // without remote control although its entry claims it. `client` is assigned further down, so
    // this may run only after `startRuntime` has returned.
    const devices = () => {
      client.presence('a', false)
      return [entry('a', true), null as never, entry('b', true), entry('tablet', true, 'android')]
    }
    const { client, online, readDeviceList, getPresenceAvailability } = startRuntime({ devices })
    await online()
    const list = await readDeviceList({ fresh: true })
    const flags = list.devices.map((device) => [device.deviceId, device.online, device.remoteControlEnabled])
    expect(flags).toEqual([
      ['a', false, false],
      ['b', true, true],
      ['tablet', true, false],
    ])
    expect([getPresenceAvailability('a'), getPresenceAvailability('b')]).toEqual([false, true])
  })
})

test('what a computer announces is read again: its providers once for a burst, its project names with its sessions', async () => {
  const { client, clock, online, invoke } = startRuntime()
  await online()
  // Five announcements in a row are gathered into one read of the providers within 100 ms.
  for (let at = 0; at < 5; at++) client.push('studio', 'tamber:provider:changed', {})
  await clock.advance(100)
  expect(client.sentTo('tamber:provider:list')).toHaveLength(1)

  const list = () => invoke('studio', 'local-db:sessions:list').catch(() => undefined)
  // The first list fails and the second succeeds; together they lead to a single read of the
  // project names.
  client.reply = (channel) => (channel === 'local-db:sessions:list' ? new Error('no such table') : undefined)
  await list()
  client.reply = (channel) => (channel === 'local-db:sessions:list' ? [] : undefined)
  await list()
  await settle()
  expect(client.sentTo('sidebar-settings:get-project-aliases')).toHaveLength(1)
})

test('a read that still waits when its account leaves never takes the next account’s way to the computer', async () => {
  const { runtime, client, online, invoke } = startRuntime()
  await online()
  // More reads than may run at once: those up to the limit are sent and the others queue. The
  // `catch` lets `Promise.all` finish although they are refused.
  const reads = [1, 2, 3, 4, 5].map((id) => invoke(MAC, 'git-context:pr-status', [id]).catch(() => undefined))
  await settle()
  expect(client.sent).toHaveLength(LOW_PRIORITY_READ_MAX_ACTIVE)
  runtime.stop()
  const byPeer = vi.fn(async () => null)
  const uninstall = installPeerInvoke(byPeer)
  // Failing the active reads frees their places, which is when a queued read would get its turn
  // and could take the newly installed way.
  for (const read of client.sent) read.fail(new DeviceLinkError('NOT_CONNECTED', 'client stopped'))
  await Promise.all(reads)
  // Removed before the check, so that a failed expectation leaves no hook behind for later tests.
  uninstall()
  expect(byPeer).not.toHaveBeenCalled()
})

test('a push on which somebody here fails does not hold up those behind it', async () => {
  const { client, online, onAgentsChanged } = startRuntime()
  await online()
  const end = onAgentsChanged(() => {
    throw new Error('odd agents')
  })
  // The listener runs within the push itself, so its error would come out here if the runtime did
  // not catch it.
  expect(() => client.push(MAC, 'tamber:agents:changed', {})).not.toThrow()
  end()
})

describe('access', () => {
  test('a revoked computer is forgotten, and only a call begun afterwards brings it back', async () => {
    const { client, online, invoke } = startRuntime()
    await online()
    const early = invoke(MAC, 'local-db:sessions:get', ['s1'])
    await settle()
    client.closeFrom(MAC, 'revoked')
    expect(mirror.removeDevice).toHaveBeenCalledWith(MAC)
    // This call was begun before the computer was revoked, so its success proves nothing about the
    // present and the mark stays. The second call starts after the revocation, and its answer
    // lifts the mark.
    client.sent[0]?.answer({})
    await early
    expect(revokedDevicesStore.has(MAC)).toBe(true)
    const later = invoke(MAC, 'local-db:sessions:get', ['s1'])
    await settle()
    client.sent[1]?.answer({})
    await later
    expect(revokedDevicesStore.has(MAC)).toBe(false)
  })

  test('a file named like the refusal is no refusal', async () => {
    const { client, online, invoke } = startRuntime()
    await online()
    // The code of the refusal appears here only as part of a file name, so searching the message
    // for that word alone would wrongly mark the computer as revoked.
    client.reply = () => new Error('ENOENT: no such file "ACCESS_REVOKED.md"')
    await expect(invoke(MAC, 'fs:stat-path', [{}])).rejects.toThrow('ENOENT')
    expect(revokedDevicesStore.has(MAC)).toBe(false)
  })
})

test('a change of network while connected opens the connections anew, once the app is looked at', async () => {
  const { runtime, client, online, world, setActive } = startRuntime()
  await online()
  // `NetworkPath.handle` returns early for this type and leaves the last connected type as it was,
  // so the later change from Wi-Fi is still noticed.
  runtime.handleNetwork({ type: 'UNKNOWN' })
  setActive(false)
  world.network = { ...WIFI, type: 'CELLULAR' }
  // In the background the change is only remembered. On the return the platform reports cellular
  // once more, which is no new change, but the remembered one now causes exactly one restart.
  runtime.handleNetwork(world.network)
  expect(client.calls).not.toContain('restart network-path-changed')
  setActive(true)
  await settle()
  expect(client.calls.filter((call) => call.startsWith('restart'))).toEqual(['restart network-path-changed'])
})
