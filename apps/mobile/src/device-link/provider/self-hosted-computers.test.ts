/*
 * Starts a self-hosted relay in this process, and for the last test a service too, and lets phones
 * talk to them over HTTP and WebSocket. The first test removes one phone with another's credential
 * and compares what both are answered afterwards. The second changes text that passes the relay
 * while a message is on its way, and the third opens a shared task through the service while a
 * relay is set. Servers, runtimes and the active route are given back through onTestFinished,
 * because the route outlives a single test.
 */
import { createHost } from 'computer/create-host'
import { expect, onTestFinished, test, vi } from 'vitest'
import { setMobileAuthOwner } from '@/auth/auth-owner'
import { EDITION_MANIFEST } from '@/auth/endpoints/builtin-manifests'
import { setActiveSelfHostedRelay, waitForSelfHostedRelayRoute } from '@/auth/self-hosted-relay'
import { applyResolvedClientEndpoints } from '@/auth/session-realm'
import { sharedTaskHostPeer } from '@/labels/computers/scoped-peers'
import { remoteSessionStore } from '@/sessions/store/remote-session-store'
import { createSandboxControl } from '../../../../../packages/sandbox/src/control-client.ts'
import { startSandbox } from '../../../../../packages/sandbox/src/sandbox.ts'
import { startSelfHostedRelay } from '../../../../../packages/sandbox/src/self-hosted/self-hosted-relay.ts'
import { connectSessionMirror } from './session-mirror'
import { joinAsPhone, listenIn } from './testing/join-relay'
import { startPhone } from './testing/start-phone'

const ACCOUNT_TOKEN = 'the-account-s-own-token'

test('a phone that was taken off a relay is no longer let in there', async () => {
  // Port 0 makes the system pick a free port, so the address has to be read from relay.origin.
  const relay = await startSelfHostedRelay({ port: 0, accountId: 'ada', createHost })
  onTestFinished(() => relay.close())
  // The second join begins after the first has finished, since the awaits inside the array run in
  // order.
  const [lost, other] = [await joinAsPhone(relay.origin), await joinAsPhone(relay.origin)]
  const ask = ({ credential }: { credential: string }, path: string, method = 'GET') =>
    fetch(`${relay.origin}/api/device-link/${path}`, {
      method,
      headers: { authorization: `ZephynRelay ${credential}` },
    })
  const socket = new WebSocket(`${relay.origin.replace('http', 'ws')}/api/device-link/ws`)
  socket.onopen = () => {
    // A browser-style WebSocket takes no request headers, so the credential travels in the first
    // frame, ahead of the hello.
    socket.send(JSON.stringify({ type: 'auth', authorization: `ZephynRelay ${lost.credential}` }))
    socket.send(JSON.stringify({ v: 1, kind: 'hello', payload: { deviceName: 'Lost phone' } }))
  }
  // Whatever the relay sends first ends the wait, so the socket is not closed before the relay has
  // reacted.
  await new Promise((resolve) => {
    socket.onmessage = resolve
  })
  socket.close()
  const remove = async () => (await ask(other, `devices/${lost.signing.deviceId}`, 'DELETE')).status
  // Nothing waits for the socket to be closed on the relay's side. Another status than 200 makes
  // expect throw, and waitFor then asks again.
  await vi.waitFor(async () => expect(await remove()).toBe(200))
  // Both phones ask for the same path, so the 200 shows that the 401 is about the removed phone
  // and not about the path.
  expect([(await ask(lost, 'relay/certs')).status, (await ask(other, 'relay/certs')).status]).toEqual([401, 200])
})

test('works over a relay whose operator can neither speak for a computer nor learn the account', async () => {
  const relay = await startSelfHostedRelay({ port: 0, accountId: 'ada', computers: ['Desk'], createHost })
  onTestFinished(() => relay.close())
  // The phone joins through the origin returned here instead of relay.origin, so its traffic
  // passes the operator, who can alter it and keeps what was heard.
  const { operator, origin } = await listenIn(relay.origin)
  const route = await joinAsPhone(origin)
  const phoneId = route.signing.deviceId

  // Whoever signs in gets the relay that was stored for them: none.
  setMobileAuthOwner('ada')
  // Waiting here keeps that stored answer from replacing the route set on the next line.
  await waitForSelfHostedRelayRoute()
  setActiveSelfHostedRelay(route)
  onTestFinished(() => setActiveSelfHostedRelay(null))
  // Until a store is connected, pushes go to a mirror that drops them, so this comes before the
  // subscription.
  connectSessionMirror(remoteSessionStore)
  const runtime = await startPhone({ accountId: 'ada', accessToken: ACCOUNT_TOKEN, deviceId: phoneId })
  onTestFinished(() => runtime.stop())
  const { invoke, openLink, subscribe, readDeviceList } = runtime.operations
  const { devices } = await readDeviceList()
  // The list holds the phone as well, marked isSelf; the first other device is the computer.
  const computer = devices.find(({ isSelf }) => !isSelf)?.deviceId as string
  await openLink(computer)

  const sessions = await invoke<{ id: string; title: string }[]>(computer, 'local-db:sessions:list', [50, 'all'])
  const sessionId = sessions.find(({ title }) => title === 'Explain the watering rules')?.id as string
  remoteSessionStore.enterSessionMessageDetail(sessionId)
  await subscribe('test', computer, ['sessions', `session:${sessionId}`])
  const shown = () => JSON.stringify(remoteSessionStore.getMessages(sessionId))

  let altered = 0
  // Counts replaced occurrences, not frames. Text that does not carry the words readably passes
  // unchanged.
  operator.alter = (text) =>
    text.replaceAll('Water the basil', () => {
      altered++
      return 'Water the bazil'
    })
  const request = [sessionId, { clientId: 'c1', text: 'Water the basil' }, {}]
  // Not awaited yet: the answer may stay out for as long as the operator alters the text, and that
  // is lifted further down.
  const answer = invoke(computer, 'tamber:input:enqueue', request)
  // Going on at 2 means that the words were met and changed more than once before the screen is
  // checked.
  await vi.waitFor(() => expect(altered).toBeGreaterThan(1), { timeout: 10_000 })
  // 'Water the ba' begins both spellings, so neither the true nor the altered message is shown at
  // this point.
  expect(shown()).not.toContain('Water the ba')
  operator.alter = (text) => text
  await answer
  await vi.waitFor(() => expect(shown()).toContain('Water the basil'), { timeout: 15_000 })
  expect(shown()).not.toContain('bazil')
  // Finding the scheme word proves that the phone's authorization was overheard, so the missing
  // account token below is not due to an empty record.
  expect(operator.heard).toContain('ZephynRelay ')
  expect(operator.heard).not.toContain(ACCOUNT_TOKEN)
})

test('a task that somebody shares is reached through the service, past the relay of one’s own', async () => {
  const service = await startSandbox({ port: 0, password: 'test', createHost })
  onTestFinished(() => service.close())
  // The service's address has to be in place before the phone starts.
  applyResolvedClientEndpoints({ ...EDITION_MANIFEST, deviceLinkApiBaseUrl: service.origin, region: null })
  const relay = await startSelfHostedRelay({ port: 0, accountId: 'ada', createHost })
  onTestFinished(() => relay.close())
  const route = await joinAsPhone(relay.origin)
  const { deviceId } = route.signing
  // With a body this is a POST, without one a GET. The sign-in has no token yet and sends an empty
  // one.
  const ask = async (path: string, body?: object, token = '') => {
    const headers = { 'content-type': 'application/json', authorization: `Bearer ${token}` }
    const request = body ? { method: 'POST', body: JSON.stringify(body) } : {}
    return (await fetch(service.origin + path, { ...request, headers })).json()
  }
  const control = createSandboxControl(service.origin)
  const grace = await control.addPerson({ name: 'G', email: 'g@example.com', computers: ['Laptop'] })
  const host = grace.computers[0]?.deviceId as string
  const { sharedTaskId, invitation } = await control.shareTask({ deviceId: host, title: 'Explain the watering rules' })
  // Signing in with the device id from the relay makes the phone the same device in both places.
  const signIn = { username: 'ada@example.com', password: 'test', deviceId }
  const { accessToken } = await ask('/api/auth/password/login', signIn)
  const tasks = '/api/device-link/shared-tasks'
  await ask(`${tasks}/join`, { invitation, displayName: 'Ada' }, accessToken)
  const { sessionId } = await ask(`${tasks}/${sharedTaskId}`, undefined, accessToken)

  setActiveSelfHostedRelay(route)
  onTestFinished(() => setActiveSelfHostedRelay(null))
  const runtime = await startPhone({ accountId: 'ada', accessToken, deviceId })
  onTestFinished(() => runtime.stop())
  // The link to the shared task is opened once the runtime has published that shared tasks can be
  // reached.
  await vi.waitFor(() => expect(runtime.state.published.get().sharedTaskAvailable).toBe(true), { timeout: 10_000 })
  // This address combines task and host, and the calls below take it where a plain device id would
  // stand.
  const peer = sharedTaskHostPeer(sharedTaskId, host)
  await runtime.operations.openLink(peer)
  const session = await runtime.operations.invoke(peer, 'local-db:sessions:get', [sessionId])
  expect(session).toMatchObject({ id: sessionId })
})
