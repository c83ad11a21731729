/*
 * Sends a table of payloads through the real logger with one sink attached and compares what that
 * sink receives, so masking is tested as a listener sees it and not through the private helpers.
 */
import { expect, test } from 'vitest'
import { addLogSink, type LogEntry, log } from './log'

const JWT = 'eyJhbGciOi.eyJzdWIiOi.c2lnbmF0dXJl'
const circular: Record<string, unknown> = { name: 'loop' }
// An unbounded walk would never end on this record. The expected value keeps four nested records
// and puts '…' where the fifth would begin.
circular.self = circular

test.each<[string, Record<string, unknown>, unknown]>([
  [
    'names that tell',
    { refreshToken: 'a', nested: { Authorization: 'b', apiKey: 1 } },
    { refreshToken: '***', nested: { Authorization: '***', apiKey: '***' } },
  ],
  ['texts that carry one', { url: `GET with Bearer abc.def and ${JWT}` }, { url: 'GET with Bearer *** and ***' }],
  ['errors', { error: new Error(`refused ZephynRelay s3cret`) }, { error: 'refused ZephynRelay ***' }],
  ['lists', { headers: [`Bearer ${JWT}`, 7] }, { headers: ['Bearer ***', 7] }],
  ['what is missing, and says so', { token: null, count: 3 }, { token: null, count: 3 }],
  [
    'records that hold themselves',
    circular,
    { name: 'loop', self: { name: 'loop', self: { name: 'loop', self: { name: 'loop', self: '…' } } } },
  ],
])('no sink sees a secret: %s', (_case, data, expected) => {
  const seen: LogEntry[] = []
  const remove = addLogSink((entry) => seen.push(entry))
  log('warn', 'auth', `signed in with ${JWT}`, data)
  remove()
  // Logged after the sink has left: a second entry in `seen` would break the comparison below.
  log('warn', 'auth', 'nobody listens')
  expect(seen).toMatchObject([{ level: 'warn', area: 'auth', message: 'signed in with ***', data: expected }])
})
