/*
 * Pins down which topic a pushed event belongs to, and that expanding a batch keeps only the
 * records naming its own session.
 */
import { expect, test } from 'vitest'
import { expandTamberEventBatchPayload, topicForPush } from './event-topics.ts'

// In the delegation row both ids are present and `parentSessionId` wins. The last row gives null
// because its session id is empty.
test.each([
  ['local-db:sessions:patched', { sessionId: 's1' }, 'sessions'],
  ['tamber:file-browser:event', { workdir: '/w', sessionId: 's1' }, 'fs-watch:/w'],
  ['tamber:file-browser:event', { sessionId: 's1' }, null],
  ['tamber:bot-delegation:changed', { parentSessionId: 's2', sessionId: 's1' }, 'session:s2'],
  ['tamber:brume:worker-changed', { leadSessionId: 's3' }, 'session:s3'],
  ['tamber:event', { sessionId: 's1' }, 'session:s1'],
  ['constructor', { sessionId: '' }, null],
])('%s %j belongs to %s', (channel, payload, topic) => {
  expect(topicForPush(channel, payload)).toBe(topic)
})

test('a batch speaks for its own session only', () => {
  const own = { sessionId: 's1', event: { type: 'done' } }
  // The second event names another session and the third is no record, so both are dropped.
  expect(expandTamberEventBatchPayload({ sessionId: 's1', events: [own, { sessionId: 's2' }, null] })).toEqual([own])
  expect(expandTamberEventBatchPayload({ sessionId: 's1' })).toEqual([])
})
