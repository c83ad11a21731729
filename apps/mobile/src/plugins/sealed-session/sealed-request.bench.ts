/*
 * Measures how much longer a sealed plugin request takes than a plain call over the same path. A
 * test computer is brought to wait for a plugin, a local relay of WebSockets is put between it and
 * the phone, and one session is opened through that relay. Both kinds of request then run in turn,
 * and the quotient of their best times is reported.
 */
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { startComputer } from 'computer/testing/test-phone'
import type { InteractionRequest } from 'tamber-shared/records'
import { test, vi } from 'vitest'
import WebSocket, { WebSocketServer } from 'ws'
import { getMobileAuthOwner, setMobileAuthOwner } from '@/auth/auth-owner'
import { randomUuid } from '@/platform/device/crypto'
import { reportFigure } from '../../../testing/figures'
import { mobilePluginSetupActions } from '../setup/native-actions'
import { openMobilePluginOauthSession } from './plugin-oauth-session'

const REQUESTS = 300

async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

type Invoke = (channel: string, ...args: unknown[]) => Promise<unknown>

/** Between the phone and its computer stands a relay: two sockets there, two back. */
async function withRelay(invoke: Invoke): Promise<{ invoke: Invoke; end: () => void }> {
  // Port 0 lets the system pick a free one, so the address may be read only after `listening`.
  const servers = [0, 1].map(() => new WebSocketServer({ host: '127.0.0.1', port: 0 }))
  await Promise.all(servers.map((server) => once(server, 'listening')))
  // These waits begin before the clients are made; a connection that came earlier would go
  // unheard.
  const ends = servers.map((server) => once(server, 'connection') as Promise<[WebSocket]>)
  const [phoneEnd, computerEnd] = servers.map((server) => {
    return new WebSocket(`ws://127.0.0.1:${(server.address() as AddressInfo).port}`)
  }) as [WebSocket, WebSocket]
  await Promise.all([phoneEnd, computerEnd].map((end) => once(end, 'open')))
  const [[toPhone], [toComputer]] = (await Promise.all(ends)) as [[WebSocket], [WebSocket]]
  // A call travels from `phoneEnd` to `toPhone`, then from `toComputer` to `computerEnd`, and its
  // answer takes the same way back.
  toPhone.on('message', (text) => toComputer.send(String(text)))
  toComputer.on('message', (text) => toPhone.send(String(text)))
  computerEnd.on('message', async (text) => {
    const [channel, ...args] = JSON.parse(String(text))
    // `JSON.stringify(undefined)` gives no text at all, so a call without a result is answered
    // with null.
    computerEnd.send(JSON.stringify((await invoke(channel, ...args)) ?? null))
  })
  return {
    async invoke(...call) {
      // Listens before it sends. Answers bear no id and the next message is taken as the answer,
      // so only one call may be under way at a time.
      const answer = once(phoneEnd, 'message')
      phoneEnd.send(JSON.stringify(call))
      return JSON.parse(String((await answer)[0]))
    },
    end: () => servers.forEach((server) => void server.close()),
  }
}

test('a sealed request against a plain one', async () => {
  const accountId = randomUuid()
  setMobileAuthOwner(accountId, 'cn')
  const computer = startComputer({ accountId })
  const { phone } = computer
  await phone.open()
  const sessions = await phone.invoke<{ id: string; title: string }[]>('local-db:sessions:list')
  const session = sessions.find(({ title }) => title.startsWith('Explain the watering'))
  await phone.invoke('tamber:send', session?.id, '$meter')
  const setup = await vi.waitUntil(async () => {
    const pending = await phone.invoke<{ request: InteractionRequest }[]>(
      'tamber:get-pending-interactions',
      session?.id,
    )
    return pending.find(({ request }) => request.kind === 'plugin_setup')?.request
  })
  const [step] = mobilePluginSetupActions(setup)
  if (!step) throw new Error('The plugin asks for nothing')
  // Only now is the relay put in: the preparation above speaks to the computer directly.
  const relay = await withRelay((channel, ...args) => phone.invoke(channel, ...args))
  const sealed = await openMobilePluginOauthSession({
    ...{ deviceId: 'computer', peer: 'phone', owner: getMobileAuthOwner(), wispId: step.wispId, action: step.action },
    assertCurrent: () => undefined,
    invoke: (request) => relay.invoke('device-link:plugin-oauth:v3', request),
  })
  const times = { sealed: [] as number[], plain: [] as number[] }
  for (let at = 0; at < REQUESTS; at++) {
    // The two kinds take turns, so a slow spell of the machine falls on both.
    times.sealed.push(await timed(() => sealed.request({ op: 'capabilities' })))
    times.plain.push(await timed(() => relay.invoke('tamber:get-pending-interactions', session?.id)))
  }
  relay.end()
  await computer.end()
  // The best time leaves out chance pauses, and also the first sealed request, which still has to
  // derive its keys. 3 ms against 2 ms would be reported as 1.5, within the goal.
  const [slow, fast] = [Math.min(...times.sealed), Math.min(...times.plain)]
  console.log(`a sealed request takes ${slow.toFixed(2)} ms, a plain one ${fast.toFixed(2)} ms`)
  reportFigure({ name: 'plugins: a sealed request, against a plain one', value: slow / fast, unit: '×', goal: '≤ 2' })
})
