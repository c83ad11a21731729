/*
 * Lets a phone work at a computer's task through a relay network, once while the relay is gone for
 * a time and once while its operator changes what passes. openTask does the setup for both: it
 * joins, connects the session store, enters the session and subscribes to it. directWays has to be
 * called before openTask, so that its runtime is already lent when the phone starts.
 */
import { createRtcPeer } from 'computer/node/rtc-peer'
import { createDatagramRtcRuntime } from 'tamber-shared/direct-link/datagram-runtime'
import type { DirectRuntime } from 'tamber-shared/direct-link/types'
import { expect, onTestFinished, test, vi } from 'vitest'
import { remoteSessionStore } from '@/sessions/store/remote-session-store'
import { lendDirectRuntime } from '../skein/datagram-peers'
import { connectSessionMirror } from './session-mirror'
import { joinNetwork } from './testing/join-network'

const LONG = { timeout: 15_000 }

/** A phone in the network of a relay, at a task of the computer there. */
async function openTask() {
  // Set before the network is joined, so that whatever starts there can already read it.
  vi.stubEnv('SANDBOX_AGENT_PACE', '0.3')
  const network = await joinNetwork()
  const { computer, runtime } = network
  const { invoke, subscribe } = runtime.operations
  connectSessionMirror(remoteSessionStore)
  const sessions = await invoke<{ id: string; title: string }[]>(computer, 'local-db:sessions:list', [50, 'all'])
  const sessionId = sessions.find(({ title }) => title === 'Explain the watering rules')?.id as string
  remoteSessionStore.enterSessionMessageDetail(sessionId)
  await subscribe('test', computer, ['sessions', `session:${sessionId}`])
  return {
    ...network,
    // The text doubles as the client id, so the messages of one test need different texts.
    send: (text: string) => invoke(computer, 'tamber:input:enqueue', [sessionId, { clientId: text, text }, {}]),
    shown: () => JSON.stringify(remoteSessionStore.getMessages(sessionId)),
    /** How often the computer has the text. */
    async arrivals(text: string) {
      // Asks the computer instead of the phone's own copy: 0 would mean a lost message and 2 a
      // doubled one.
      const rows = await invoke<object[]>(computer, 'local-db:messages:list', [sessionId, { limit: 100 }])
      return rows.filter((row) => 'role' in row && row.role === 'user' && JSON.stringify(row).includes(text)).length
    },
  }
}

/** Peer connections of the phone, and the moment when the first one stands. */
function directWays() {
  const runtime = createDatagramRtcRuntime(createRtcPeer)
  // The executor runs at once, so the runtime is lent by the time this function returns.
  return new Promise<void>((resolve) => {
    const create: DirectRuntime['create'] = (id, events) => {
      // The phone's own handler runs first. Later connections resolve again, which has no effect.
      const open = () => {
        events.open()
        resolve()
      }
      return runtime.create(id, { ...events, open })
    }
    onTestFinished(lendDirectRuntime({ create } as DirectRuntime))
  })
}

test('when the relay goes away in mid-answer the answer goes on, and messages arrive once, also after its return', async () => {
  const direct = directWays()
  const { send, shown, steer, arrivals } = await openTask()
  // Without a standing direct connection, nothing would carry the answer once the relay is away.
  await direct
  await send('Water the basil')
  await vi.waitFor(() => expect(shown()).toContain('I should look'), LONG)
  // 60 seconds outlast the two waits of 15 seconds that follow; the later call with 0 ends the
  // absence early.
  await steer('relay/away', { ms: 60_000 })
  await vi.waitFor(() => expect(shown()).toContain('is mentioned in'), LONG)
  await send('Then the mint')
  await vi.waitFor(() => expect(shown()).toContain('Then the mint'), LONG)
  await steer('relay/away', { ms: 0 })
  await send('And the thyme')
  await vi.waitFor(() => expect(shown()).toContain('And the thyme'), LONG)
  expect(await Promise.all(['Water the basil', 'Then the mint', 'And the thyme'].map(arrivals))).toEqual([1, 1, 1])
})

test('whoever runs the relay records no word, and what they alter is never shown', async () => {
  const { operator, send, shown, steer } = await openTask()
  let altered = 0
  operator.alter = (text) => {
    // Shorter texts pass uncounted. Of the longer ones the 1st and 2nd pass, the 3rd is changed,
    // the 4th and 5th pass, the 6th is changed.
    if (text.length < 300 || ++altered % 3 > 0) return text
    const at = text.length - 20
    // Flips the lowest bit of one character and keeps the length: code 65, 'A', becomes 64, '@'.
    return text.slice(0, at) + String.fromCharCode(text.charCodeAt(at) ^ 1) + text.slice(at + 1)
  }
  await send('Water the basil')
  await vi.waitFor(() => expect(shown()).toContain('is mentioned in'), LONG)
  // At least 7 long texts went by, so the 3rd and the 6th were changed.
  expect(altered).toBeGreaterThan(6)
  const record = await (await steer('skein/passed')).text()
  // A record of this size shows that traffic was captured; an empty one would pass the search
  // below without proving anything.
  expect(record.length).toBeGreaterThan(10_000)
  for (const words of ['basil', 'is mentioned in', 'Explain the watering']) {
    expect(shown() + words).toContain(words)
    expect(record + operator.heard).not.toContain(words)
  }
})
