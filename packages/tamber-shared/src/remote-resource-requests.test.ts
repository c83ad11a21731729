/*
 * Pins down that the parsers give back an equal value or null. Each row of the table pairs a
 * parser with a valid value and an override that spoils it. The valid value is parsed first, which
 * proves that the later null comes from the override. Two further tests cover a request that is
 * accepted but tidied, and the size limit of an action's input.
 */
import { expect, test } from 'vitest'
import {
  parseRemoteActionInvokeRequest,
  parseRemoteCollectionListRequest,
  parseRemoteResourceChangedPayload,
  parseRemoteResourceClientDescriptor,
  parseRemoteResourceGetRequest,
} from './remote-resource-requests.ts'

const client = { protocolVersion: 1, primitives: ['status'] }
const ref = { collectionId: 'teammates', kind: 'bot', id: 'fern' }

test.each([
  ['a descriptor', parseRemoteResourceClientDescriptor, client, { primitives: ['status', ''] }],
  ['a descriptor', parseRemoteResourceClientDescriptor, client, { protocolVersion: 1.5 }],
  ['a list', parseRemoteCollectionListRequest, { client, collectionId: 'a', limit: 200 }, { limit: 201 }],
  ['a list', parseRemoteCollectionListRequest, { client, collectionId: 'a' }, { query: '' }],
  ['a read', parseRemoteResourceGetRequest, { client, ref }, { ref: { ...ref, id: 'x'.repeat(257) } }],
  ['an action', parseRemoteActionInvokeRequest, { client, collectionId: 'a', actionId: 'b' }, { resourceRef: null }],
  ['an action', parseRemoteActionInvokeRequest, { client, collectionId: 'a', actionId: 'b' }, { input: [] }],
  [
    ...(['a change', parseRemoteResourceChangedPayload] as const),
    { collectionId: 'teammates', resourceRefs: [ref] },
    { collectionId: 'bot-groups' },
  ],
])('%s is taken as a whole or not at all', (_, parse, right, wrong) => {
  expect(parse(right)).toEqual(right)
  expect(parse({ ...right, ...wrong })).toBeNull()
})

test('an empty search in a read is none, and repeated primitives count once', () => {
  const primitives = ['status', 'status', 'form']
  expect(parseRemoteResourceGetRequest({ client: { ...client, primitives }, ref, query: '' })).toEqual({
    client: { ...client, primitives: ['status', 'form'] },
    ref,
  })
})

test('input is measured in bytes, not in letters', () => {
  const action = (letters: string) => ({ client, collectionId: 'a', actionId: 'b', input: { letters } })
  // The empty wrapper {"letters":""} takes 14 bytes, which leaves 65,522 for the letters: the
  // first text fills the limit exactly.
  const room = 65_536 - JSON.stringify({ letters: '' }).length
  expect(parseRemoteActionInvokeRequest(action('a'.repeat(room)))).not.toBeNull()
  // An é takes two bytes in UTF-8, so 32,762 of them make 65,524 bytes, two more than there is
  // room for.
  expect(parseRemoteActionInvokeRequest(action('é'.repeat(room / 2 + 1)))).toBeNull()
})
