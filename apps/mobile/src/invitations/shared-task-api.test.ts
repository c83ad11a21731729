/*
 * Checks the shared task API against a fake transport, and the mapping from errors to message
 * keys. The fake gives one fixed answer to every request and records what was sent, so the tests
 * can judge both how answers are read and what reaches the service. A switch on the fake account
 * stands for a change of sign-in while a request is under way.
 */
import { describe, expect, it } from 'vitest'
import { ApiError } from '@/auth/api-fetch'
import { createSharedTaskApi, type SharedTaskRequest } from './shared-task-api'
import { isSharedTaskGone, sharedTaskErrorKey } from './shared-task-errors'

/**
 * Has to be a well-formed token: join checks the invitation before the name, and the blank name
 * below is reached only if the token passes.
 */
const TOKEN = 'a'.repeat(43)
const ENTRY = {
  ...{ sharedTaskId: 't1', sessionId: 's1', ownerAccountId: 'grace', hostDeviceId: 'laptop' },
  ...{ title: 'Build', revision: 1 },
}
const GUEST = { memberId: 'm', accountId: 'ada', version: 1, deviceIds: ['phone'], displayName: 'Ada', joinedAt: null }
const DETAIL = { ...ENTRY, status: 'active', guests: [GUEST] }

/**
 * The fake does not call observeResponse, so the API itself has to pass the answer to the
 * observer. The account object is returned so that a test can change it between request and
 * answer.
 */
function service(answer: unknown) {
  const requests: (SharedTaskRequest & { path: string })[] = []
  const account = { isCurrent: true }
  const api = createSharedTaskApi({
    captureScope: () => ({ isCurrent: () => account.isCurrent }),
    async request(path, request) {
      requests.push({ path, ...request })
      return answer
    },
  })
  return { api, requests, account }
}

describe('an answer of the service', () => {
  it('is taken whole', async () => {
    const { api, requests } = service(DETAIL)
    expect(await api.get('t1')).toMatchObject({
      title: 'Build',
      memberLabels: [{ displayName: 'Ada', joinedAt: null }],
    })
    expect(requests[0]).toMatchObject({ path: '/api/device-link/shared-tasks/t1', method: 'GET' })
  })

  // Each case spoils one thing in an otherwise good answer. A missing joinedAt is refused although
  // null is accepted, as the first test shows.
  it.each([
    ['another task', { ...DETAIL, sharedTaskId: 't2' }, 'SharedTask response scope mismatch'],
    ['a guest without a date', { ...DETAIL, guests: [{ ...GUEST, joinedAt: undefined }] }, 'Invalid sharedTask number'],
    ['a title of two lines', { ...DETAIL, title: 'a\nb' }, 'Invalid sharedTask label'],
    ['a list', [], 'Invalid sharedTask response'],
  ])('is refused whole with %s', async (_fault, answer, message) => {
    await expect(service(answer).api.get('t1')).rejects.toThrow(message)
  })

  it('tells a list with gaps from a whole one', async () => {
    const answer = { sharedTasks: [ENTRY], unavailableSharedTaskIds: ['t9'], authorityIncomplete: true }
    expect(await service(answer).api.list()).toMatchObject({
      unavailableSharedTaskIds: ['t9'],
      authorityIncomplete: true,
    })
    // The string "true" is not the boolean, so the flag stays absent.
    const whole = await service({ sharedTasks: [ENTRY], authorityIncomplete: 'true' }).api.list()
    expect(whole.authorityIncomplete).toBeUndefined()
    await expect(service({ sharedTasks: [ENTRY, ENTRY] }).api.list()).rejects.toThrow('Duplicate sharedTask')
  })

  it('never reaches another account, though a task that was made is told', async () => {
    const { api, account } = service({ sharedTaskId: 't1', revision: 1 })
    const created: string[] = []
    // Without its leading blank the title has 127 + 2 = 129 UTF-16 units, one over the limit, and
    // a plain cut at 128 would split the emoji.
    const creating = api.create('s1', ` ${'x'.repeat(127)}😀`, (id) => created.push(id))
    // The request has already gone out here, since create runs synchronously up to its first
    // await. The change therefore falls between the request and the reading of its answer.
    account.isCurrent = false
    await expect(creating).rejects.toThrow('SharedTask account or region changed')
    expect(created).toEqual(['t1'])
  })
})

// The empty request list at the end is the point: each fault must be found while the path or body
// is built, before the transport is called.
it('sends nothing that the service must refuse', async () => {
  const { api, requests } = service({})
  await expect(api.join('short', 'Ada')).rejects.toThrow('Invalid sharedTask invitation')
  await expect(api.join(TOKEN, ' ')).rejects.toThrow('Invalid sharedTask label')
  await expect(api.create('s1', 'two\nlines')).rejects.toThrow('Invalid sharedTask title')
  await expect(api.leave('../t1')).rejects.toThrow('Invalid sharedTask identifier')
  expect(requests).toEqual([])
})

// The columns are the error, the key for an operation, the key for joining, and whether the task
// counts as gone. A bare 404 without the service's own code proves nothing, and a bracketed code
// counts at the start of a message but not in the middle.
it.each([
  [new ApiError('NOT_FOUND', 404, ''), 'unavailable', 'invitationUnavailable', true],
  [new ApiError('HTTP_404', 404, ''), 'retry', 'retry', false],
  [
    new Error("Error invoking remote method 'x': Error: [SHARED_TASK_GUEST_LIMIT] full"),
    'guestLimit',
    'guestLimit',
    false,
  ],
  [Object.assign(new Error('[NOT_FOUND] gone'), { code: 'IPC_ERROR' }), 'unavailable', 'invitationUnavailable', false],
  [new Error('what [NOT_FOUND] means'), 'retry', 'retry', false],
  [null, 'retry', 'retry', false],
])('says what went wrong: %s', (error, operation, join, isGone) => {
  expect(sharedTaskErrorKey(error)).toBe(`sharedTask.${operation}`)
  expect(sharedTaskErrorKey(error, 'join')).toBe(`sharedTask.${join}`)
  expect(isSharedTaskGone(error)).toBe(isGone)
})
