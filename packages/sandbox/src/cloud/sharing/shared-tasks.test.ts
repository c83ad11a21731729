/*
 * Runs shared tasks from end to end: people join over HTTP, and phones exchange frames with a
 * computer through the relay. Both tests use one sandbox, so accounts and tasks of the first still
 * exist in the second, which therefore brings its own owner and session.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openPhone, startTestSandbox, type TestSandbox } from '../../testing/test-sandbox.ts'

let sandbox: TestSandbox
beforeAll(async () => {
  sandbox = await startTestSandbox()
})
afterAll(() => sandbox.close())

test('a guest reaches the shared computer until the owner closes the task, and nobody else does', async () => {
  const owner = await sandbox.control.addPerson({ name: 'Owner', email: 'owner@example.com', computers: ['Desk'] })
  const dst = owner.computers[0]?.deviceId ?? ''
  const { sharedTaskId, invitation } = await sandbox.control.shareTask({
    deviceId: dst,
    sessionId: 's1',
    title: 'Build',
  })

  const path = '/api/device-link/shared-tasks'
  const guest = await sandbox.signIn('ada@example.com')
  // Gives back the body alone, so that refusals and successes can be compared in the same way.
  const join = (token: string) =>
    sandbox
      .call('POST', `${path}/join`, { token, body: { invitation, displayName: 'Ada' } })
      .then((answer) => answer.body)
  const joined = await join(guest.accessToken)
  expect(joined).toMatchObject({ sharedTaskId, status: 'joined', created: true })
  // Joining again finds the same member instead of using up a second place.
  expect(await join(guest.accessToken)).toMatchObject({ memberId: joined.memberId, created: false })
  const self = await sandbox.signIn('owner@example.com')
  expect((await join(self.accessToken)).error.code).toBe('SHARED_TASK_SELF_JOIN')

  const stranger = await sandbox.signIn('captcha@example.com')
  const scope = { sharedTask: { sharedTaskId, target: { role: 'host' as const } } }
  const payload = { channel: 'echo', args: ['hello'] }
  // Opens a connection of its own for each call and waits for the 'hello-ack' before it sends the
  // frame.
  const invokeAs = async (token: string) => {
    const phone = await openPhone(sandbox.origin, `Bearer ${token}`)
    await phone.next('hello-ack')
    phone.send('invoke', { id: 'call', dst, payload, ...scope })
    return phone
  }
  // The stranger is signed in but no guest of the task, so this tests the right to the task and
  // not the token.
  const refused = await (await invokeAs(stranger.accessToken)).next('relay-error')
  expect(refused).toMatchObject({ id: 'call', payload: { code: 'FORBIDDEN', dst }, ...scope })

  const phone = await invokeAs(guest.accessToken)
  const source = { role: 'host' }
  const target = { role: 'guest', memberId: joined.memberId }
  // The answer runs the other way: the host is now the source, and the guest's member id is the
  // target.
  expect(await phone.next('invoke-result')).toMatchObject({ src: dst, sharedTask: { sharedTaskId, source, target } })

  await sandbox.call('POST', `${path}/${sharedTaskId}/close`, { token: self.accessToken, body: {} })
  // Arrives on the connection that is already open, without the guest sending another frame.
  expect(await phone.next('link-close')).toMatchObject({
    src: dst,
    payload: { reason: 'revoked' },
    sharedTask: { source },
  })
  // A closed task stays readable for those who took part.
  expect((await sandbox.call('GET', `${path}/${sharedTaskId}`, { token: guest.accessToken })).body.status).toBe(
    'closed',
  )
})

test('a task has room for two guests', async () => {
  const owner = await sandbox.control.addPerson({ name: 'Host', email: 'host@example.com', computers: ['Desk'] })
  const deviceId = owner.computers[0]?.deviceId ?? ''
  const { invitation } = await sandbox.control.shareTask({ deviceId, sessionId: 's2', title: 'Build' })
  await sandbox.control.addPerson({ name: 'Second', email: 'second@example.com' })
  const answers = []
  // One after the other on purpose: the third answer must come from the person who finds the task
  // full.
  for (const email of ['ada@example.com', 'second@example.com', 'captcha@example.com']) {
    const { accessToken: token } = await sandbox.signIn(email)
    const body = { invitation, displayName: 'Guest' }
    answers.push((await sandbox.call('POST', '/api/device-link/shared-tasks/join', { token, body })).body)
  }
  // A success carries `status` and a refusal carries `error`, so each answer shrinks to one word.
  expect(answers.map(({ status, error }) => status ?? error.code)).toEqual([
    'joined',
    'joined',
    'SHARED_TASK_GUEST_LIMIT',
  ])
})
