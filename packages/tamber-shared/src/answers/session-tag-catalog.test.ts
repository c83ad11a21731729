/*
 * Follows a session list through request, encoding and decoding, then feeds the decoder malformed
 * replies. Each of these has to throw its own message.
 */
import { expect, test } from 'vitest'
import { decodeSessionTagCatalog, encodeSessionTagCatalog, requestSessionTagCatalog } from './session-tag-catalog.ts'

const channel = 'local-db:sessions:list'
const [red, blue] = [{ id: 'red' }, { id: 'blue' }]

test('each tag travels once and every session gets its own back', () => {
  // Only two arguments are given, so the request has to add the options as the third.
  const { args } = requestSessionTagCatalog({ channel, args: [200, 'all'] })
  // `blue` occurs twice but must be sent once. `s3` has no tags and must not come back with an
  // empty list.
  const sessions = [{ id: 's1', tags: [red, blue] }, { id: 's2', tags: [blue] }, { id: 's3' }]
  const sent = encodeSessionTagCatalog(channel, args, sessions)
  expect(sent).toMatchObject({ tags: [red, blue], sessions: [{ tagIds: [0, 1] }, { tagIds: [1] }, { id: 's3' }] })
  expect(decodeSessionTagCatalog(channel, sent)).toEqual(sessions)
  // Without the option in the arguments the encoder hands back the very list it got.
  expect(encodeSessionTagCatalog(channel, [200, 'all'], sessions)).toBe(sessions)
  expect(decodeSessionTagCatalog(channel, sessions)).toBe(sessions)
})

const format = 'session-tag-catalog-v1'
// The last case points to place 1 of a catalog whose only place is 0.
test.each([
  ['Invalid session tag catalog', { format: 'v9', sessions: [], tags: [] }],
  ['Invalid session row', { format, sessions: [null], tags: [] }],
  ['Invalid session tag references', { format, sessions: [{ tagIds: [], tags: [] }], tags: [] }],
  ['Invalid session tag reference', { format, sessions: [{ tagIds: [1] }], tags: [red] }],
])('fails the read: %s', (error, reply) => {
  expect(() => decodeSessionTagCatalog(channel, reply)).toThrow(new Error(error))
})
