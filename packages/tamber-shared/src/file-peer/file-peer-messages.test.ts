/*
 * Checks that the file-peer parsers copy only known fields, and that values just past a limit fail
 * with the right error code.
 */
import { expect, test } from 'vitest'
import { parseFilePeerFile, parseFilePeerRange, parseFilePeerRequest } from './file-peer-messages.ts'

const connection = '0a1b2c3d-0000-4000-8000-000000000000'
const version = 'a'.repeat(64)
const MiB = 1_048_576
const GiB2 = 2_147_483_648

test('a request keeps its known fields only', () => {
  const open = { action: 'open', connection, url: 'file:///a' }
  expect(parseFilePeerRequest({ ...open, extra: 1 })).toEqual(open)
  expect(parseFilePeerRequest({ action: 'offer', sdp: 'v=0', sessionBound: 1 })).toEqual({
    action: 'offer',
    sdp: 'v=0',
  })
  // Both ends count, so 0 to MiB - 1 is exactly the largest range allowed.
  expect(parseFilePeerRange({ start: 0, end: MiB - 1, version })).toEqual({ start: 0, end: MiB - 1, version })
  const file = { ticket: connection, size: GiB2, mimeType: 'image/svg+xml' }
  // A malformed version is dropped and does not make the file invalid. The size sits exactly on
  // its limit.
  expect(parseFilePeerFile({ ...file, version: 'new' })).toEqual(file)
})

/**
 * Returns a function, so that the parser runs, and throws, inside `expect`.
 */
const open = (range: object) => () => parseFilePeerRequest({ action: 'open', connection, url: 'x', range })
// The three ranges are one byte too long, reversed, and ending one past the last possible offset.
test.each([
  ['FILE_PEER_RANGE', open({ start: 0, end: MiB, version })],
  ['FILE_PEER_RANGE', open({ start: 5, end: 4, version })],
  ['FILE_PEER_RANGE', open({ start: GiB2 - 1, end: GiB2, version })],
  ['INVALID_FILE_PEER_REQUEST', () => parseFilePeerRequest({ action: 'offer', sdp: 'x'.repeat(131_073), connection })],
  ['INVALID_FILE_PEER_REQUEST', () => parseFilePeerRequest({ action: 'close', connection: '../../etc' })],
  ['INVALID_FILE_PEER_FILE', () => parseFilePeerFile({ ticket: connection, size: GiB2 + 1, mimeType: 'a/b' })],
])('%s', (error, parse) => {
  expect(parse).toThrow(new Error(error))
})
