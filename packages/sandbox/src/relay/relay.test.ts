/*
 * Checks the relay from outside, with real phones against one running sandbox: delivery, refusals,
 * close codes, removed devices and faults. One account with two computers is made at the start and
 * serves all tests, so what a test does to a computer or device stays for the next. Most steps
 * wait for a frame or a close before going on, which keeps the order certain without timers. After
 * each test its phones are closed and the faults are cleared.
 */
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import type { SandboxPerson } from '../control-client.ts'
import { openPhone, startTestSandbox, type TestPhone, type TestSandbox } from '../testing/test-sandbox.ts'

let sandbox: TestSandbox
let person: SandboxPerson
const phones: TestPhone[] = []
beforeAll(async () => {
  sandbox = await startTestSandbox()
  person = await sandbox.control.addPerson({ name: 'Test', email: 'test@example.com', computers: ['Desk', 'Attic'] })
})
afterEach(async () => {
  // splice(0) empties the list while handing out its phones, so none is closed again after the
  // next test.
  for (const phone of phones.splice(0)) phone.close()
  await sandbox.control.clearFaults()
})
afterAll(() => sandbox.close())

const computer = (at: number) => person.computers[at]?.deviceId ?? ''
/**
 * Signs in and waits for the greeting, so the phone is known to the relay when this returns.
 * Passing a deviceId signs in again as that same device. The token travels in the header of the
 * upgrade or in a first frame.
 */
async function connect(way: 'header' | 'frame' = 'header', deviceId?: string) {
  const login = await sandbox.signIn('test@example.com', deviceId)
  const phone = await openPhone(sandbox.origin, `Bearer ${login.accessToken}`, way)
  // Noted before the wait, so a phone whose greeting never comes is closed as well.
  phones.push(phone)
  await phone.next('hello-ack')
  return { phone, ...login }
}
const invoke = (phone: TestPhone, dst: string, id: string) =>
  phone.send('invoke', { id, dst, payload: { channel: 'echo', args: [id] } })

test('frames reach the device they name, with their sender filled in', async () => {
  const { phone } = await connect('frame')
  invoke(phone, computer(0), 'call-1')
  expect(await phone.next('invoke-result')).toMatchObject({
    id: 'call-1',
    src: computer(0),
    payload: { ok: true, result: ['call-1'] },
  })
})

test('what cannot be delivered is refused with the id of the frame', async () => {
  const { phone } = await connect()
  // Sends one call and gives back the id and code of its refusal. The id may repeat because each
  // refusal is awaited before the next call.
  const refusal = async (dst: string) => {
    invoke(phone, dst, 'call-2')
    const { id, payload } = await phone.next('relay-error')
    return [id, (payload as { code: string }).code]
  }
  // Another account's computer does not exist for this one.
  expect(await refusal('5f0c1b7e-2d7a-4c53-9a41-0e6b7d1f2a10')).toEqual(['call-2', 'DEVICE_OFFLINE'])
  await sandbox.control.setPresence(computer(1), { remoteControlEnabled: false })
  // Seeing the change on the phone shows that it has reached the relay; a call sent sooner might
  // still find the old state.
  expect((await phone.next('presence-changed')).payload).toMatchObject({ online: true, remoteControlEnabled: false })
  expect(await refusal(computer(1))).toEqual(['call-2', 'REMOTE_DISABLED'])
  // Nothing here starts this computer again, so the tests below talk to computer(0).
  await sandbox.control.stopComputer(computer(1))
  expect((await phone.next('presence-changed')).payload).toMatchObject({ deviceId: computer(1), online: false })
  expect(await refusal(computer(1))).toEqual(['call-2', 'DEVICE_OFFLINE'])
})

test('sockets are closed for what the device has to know', async () => {
  const first = await connect()
  // The same device connects a second time, and the newer connection pushes out the older with
  // 4409.
  const second = await connect('header', first.deviceId)
  expect((await first.phone.closed).code).toBe(4409)
  // Signing out ends the session, and the open socket goes with it.
  await sandbox.call('POST', '/api/auth/logout', { token: second.accessToken, body: {} })
  expect(await second.phone.closed).toEqual({ code: 4401, reason: '401 unauthorized' })

  // The same bad token fails in two ways: in the header the upgrade itself is refused with 401,
  // while in a frame the socket opens first and is then closed with 4401.
  await expect(openPhone(sandbox.origin, 'Bearer nonsense')).rejects.toThrow('401')
  expect((await (await openPhone(sandbox.origin, 'Bearer nonsense', 'frame')).closed).code).toBe(4401)
})

test('a removed phone comes back only with a new sign-in', async () => {
  const lost = await connect()
  const other = await connect()
  const remove = () => sandbox.call('DELETE', `/api/device-link/devices/${lost.deviceId}`, { token: other.accessToken })
  // Both attempts are refused because the phone is still connected; one supplies the status, the
  // other the code.
  expect([(await remove()).status, (await remove()).body.error.code]).toEqual([409, 'ALREADY_EXISTS'])
  lost.phone.close()
  // Waits until the relay has noticed the closing, otherwise the removal could be refused once
  // more.
  expect((await other.phone.next('presence-changed')).payload).toMatchObject({ deviceId: lost.deviceId, online: false })
  expect((await remove()).body).toEqual({ deleted: true })
  // The access token from before the removal still opens a socket, but the relay closes it with
  // 4410.
  expect((await (await openPhone(sandbox.origin, `Bearer ${lost.accessToken}`)).closed).code).toBe(4410)
  // There is no expect here: connect waits for the greeting, and getting it is the proof that a
  // new sign-in brings the device back.
  await connect('header', lost.deviceId)
})

test('faults hit the frames they name and end when they are cleared', async () => {
  const { phone } = await connect()
  // Just one answer is to vanish, so the first call's result is lost and the next one to arrive
  // belongs to the second.
  await sandbox.control.faultFrames({ do: 'drop', kind: 'invoke-result', times: 1 })
  for (const id of ['lost', 'found']) invoke(phone, computer(0), id)
  expect((await phone.next('invoke-result')).id).toBe('found')

  await sandbox.control.faultFrames({ do: 'reorder', kind: 'invoke-result', times: 1 })
  for (const id of ['overtaken', 'faster', 'fast', 'last']) invoke(phone, computer(0), id)
  const order = []
  for (let count = 0; count < 4; count++) order.push((await phone.next('invoke-result')).id)
  // The held-back answer must come after "faster" and must not be lost; its exact place is left
  // open.
  expect(order[0]).toBe('faster')
  expect(order).toContain('overtaken')

  await sandbox.control.silenceRelay(60_000)
  phone.send('ping')
  // The silence was ordered for far longer than the test runs, so the answer to the second ping
  // depends on clearing the faults.
  await sandbox.control.clearFaults()
  phone.send('ping')
  await phone.next('pong')
  // The count covers more than this phone, since connections of other devices are closed as well.
  expect(await sandbox.control.closeConnections({ code: 1013, reason: 'congested' })).toBeGreaterThan(1)
  expect((await phone.closed).code).toBe(1013)
})
