/*
 * Goes through the cases in which an outbox message does or doesn't count as waiting for the
 * companion's home. Each row varies the records or the link, starting from a connected phone and a
 * home known to be away.
 */
import { expect, test } from 'vitest'
import type { OutboxRecord } from '@/sessions/outbox/records/outbox-record'
import { isMessageWaitingForCloudHome } from './message-waits-for-home'

const home = { deviceId: 'desk', sessionId: 'talk' }
const away = { relayOnline: true, targetAvailable: false, deviceUnresponsive: false }
/**
 * The extra fields are spread last, so a case can replace the device or the state.
 */
const message = (more: object = {}) =>
  ({ deviceId: 'desk', item: { sessionId: 'talk' }, state: 'queued', ...more }) as unknown as OutboxRecord
/**
 * Already with the home, so the search must pass over it and judge the message behind it.
 */
const confirmed = message({ state: 'host-owned', historyConfirmed: true })

test.each([
  ['the phone itself is offline', [message()], { ...away, relayOnline: false }, false],
  ['the home is there', [message()], { ...away, targetAvailable: true }, false],
  ['the home is away', [message()], away, true],
  [
    'the home is there and silent',
    [message({ state: 'sending' })],
    { ...away, targetAvailable: true, deviceUnresponsive: true },
    true,
  ],
  ['the home has had the message', [confirmed], away, false],
  ['the next one waits behind one that it has had', [confirmed, message()], away, true],
  ['the first is put off', [message({ suspended: true }), message()], away, false],
  ['it is for somebody else', [message({ deviceId: 'attic' })], away, false],
])('whether a message waits for its companion’s home: %s', (_, records, link, waits) => {
  expect(isMessageWaitingForCloudHome(records, home, link)).toBe(waits)
})
