/*
 * Tests the parser, the authorization rule and the attachment check. Two factories build valid
 * input and each case overrides what it is about, so a refusal can be traced to that change. The
 * authorization cases use snapshots from the real parser, so a fault there can fail them as well.
 */
import { describe, expect, it } from 'vitest'
import { buildAttachmentOssRef } from '../attachments.ts'
import { authorizeSharedTaskOperation, isSharedTaskAttachment } from './shared-task-authorization.ts'
import { parseSharedTaskSnapshot } from './shared-task-snapshot.ts'

/**
 * Changes are spread last and win over the defaults. The phone is listed before the '-a' device,
 * so the devices arrive unsorted.
 */
const guest = (name: string, changes = {}) => ({
  ...{ memberId: `m-${name}`, accountId: name, version: 2, deviceIds: [`${name}-phone`, `${name}-a`] },
  ...changes,
})
/**
 * Beta comes before alpha, which gives the test of the order something to turn round.
 */
const record = (changes = {}) => ({
  ...{ sharedTaskId: 't1', sessionId: 's1', ownerAccountId: 'grace', hostDeviceId: 'laptop' },
  ...{ revision: 1, status: 'active', guests: [guest('beta'), guest('alpha')] },
  ...changes,
})

describe('a record of a shared task', () => {
  it('stands in one order, whatever came', () => {
    const { guests } = parseSharedTaskSnapshot(record())
    expect(guests.map(({ memberId }) => memberId)).toEqual(['m-alpha', 'm-beta'])
    expect(guests[0]?.deviceIds).toEqual(['alpha-a', 'alpha-phone'])
  })

  // The order of checks shows in the messages: 65 equal devices are refused for their number,
  // before the search for duplicates. Four guests are one over the parser's limit of three.
  it.each([
    ['a list', [], 'Invalid sharedTask snapshot'],
    [
      'a fourth guest',
      record({ guests: ['a', 'b', 'c', 'd'].map((name) => guest(name)) }),
      'Invalid sharedTask guests',
    ],
    ['the owner as guest', record({ guests: [guest('grace')] }), 'Duplicate sharedTask member'],
    [
      'one member twice',
      record({ guests: [guest('a'), guest('b', { memberId: 'm-a' })] }),
      'Duplicate sharedTask member',
    ],
    ['one device twice', record({ guests: [guest('a', { deviceIds: ['x', 'x'] })] }), 'Duplicate sharedTask device'],
    [
      'too many devices',
      record({ guests: [guest('a', { deviceIds: Array(65).fill('x') })] }),
      'Invalid member devices',
    ],
    ['a broken revision', record({ revision: 2 ** 53 }), 'Invalid sharedTask revision'],
    ['a member without a version', record({ guests: [guest('a', { version: 0 })] }), 'Invalid sharedTask revision'],
    ['an identifier that begins with a dot', record({ sessionId: '.s' }), 'Invalid sharedTask identifier'],
    ['another status', record({ status: 'paused' }), 'Invalid sharedTask status'],
  ])('is refused whole with %s', (_fault, value, message) => {
    // The call is wrapped in a function so that expect can catch the error; a string given to
    // toThrow has to occur within the message.
    expect(() => parseSharedTaskSnapshot(value)).toThrow(message)
  })
})

describe('what people may do', () => {
  const snapshot = parseSharedTaskSnapshot(record())
  // No list in the record names this device, so the owner's rows pass on the account alone.
  const owner = { accountId: 'grace', deviceId: 'anywhere' }
  const member = { accountId: 'alpha', deviceId: 'alpha-phone' }
  // Pending and in the right session, so the rows that use it unchanged or with another author
  // reach the comparison of authors.
  const mine = { sessionId: 's1', state: 'pending', authorAccountId: 'alpha' }

  // The owner's two edits show that being host does not open a message that is sent or missing.
  // The 'stolen' row has the right account on a device that is not listed.
  it.each([
    [owner, 'session.fork', undefined, 'host'],
    [member, 'input.send', undefined, 'guest'],
    [member, 'session.fork', undefined, 'owner-required'],
    [{ accountId: 'alpha', deviceId: 'stolen' }, 'history.read', undefined, 'not-a-member'],
    [member, 'input.edit', mine, 'guest'],
    [member, 'input.withdraw', { ...mine, authorAccountId: 'beta' }, 'queue-item-not-owned'],
    [owner, 'input.edit', { ...mine, state: 'sent' }, 'queue-item-unavailable'],
    [owner, 'input.edit', undefined, 'queue-item-unavailable'],
    [owner, 'computer.burn', undefined, 'unknown-operation'],
  ])('%o, %s', (participant, operation, item, expected) => {
    const answer = authorizeSharedTaskOperation(snapshot, participant, 's1', operation, item)
    // Folds both shapes of an answer into one string, the role if allowed and the reason if not,
    // so one column can expect either.
    expect(answer.allowed ? answer.role : answer.reason).toBe(expected)
  })

  it('ends with the task, and with its session', () => {
    const closed = parseSharedTaskSnapshot(record({ status: 'closed' }))
    // The status is tested first, so even the owner can no longer read the history of a closed
    // task.
    expect(authorizeSharedTaskOperation(closed, owner, 's1', 'history.read')).toMatchObject({ allowed: false })
    expect(authorizeSharedTaskOperation(snapshot, owner, 's2', 'history.read')).toMatchObject({
      reason: 'scope-mismatch',
    })
  })
})

it('knows the files of one shared task from those of another', () => {
  // Size, hash and type merely fill the reference; the cases differ in the key.
  const reference = (key: string) =>
    buildAttachmentOssRef({ ossKey: key, size: 1, sha256: 'a'.repeat(64), mimeType: 'image/png', originalName: 'f' })
  const own = 'zephyn/device-link/shared-task/t1/d1/f.png'
  expect(isSharedTaskAttachment(reference(own), 't1')).toBe(true)
  expect(isSharedTaskAttachment(reference('zephyn/device-link/shared-task/t1/d1/sk3-0af1'), 't1')).toBe(true)
  // In turn: the file of another task, a fourth segment, '..' which also makes four segments
  // ('t1', 'd1', '..', 'x'), and a key without the shared task prefix.
  for (const [key, task] of [
    [own, 't2'],
    [`${own}/more`, 't1'],
    ['zephyn/device-link/shared-task/t1/d1/../x', 't1'],
    ['zephyn/device-link/u1/d1/f.png', 't1'],
  ] as const)
    expect(isSharedTaskAttachment(reference(key), task)).toBe(false)
  // An ordinary web address gets false, not an error.
  expect(isSharedTaskAttachment('https://example.com/f.png', 't1')).toBe(false)
})
