/*
 * Pins how loosely typed replies about cloud companions are read: a bad field falls back to a
 * default or costs one entry, and nothing throws.
 */
import { expect, test } from 'vitest'
import {
  companionCloudCapsVersion,
  parseCompanionCloudRemoteActionResult,
  parseCompanionCloudRemoteTargets,
} from './companion-cloud.ts'

test.each([
  [{ companionCloud: 2.5 }, 2.5],
  [{ companionCloud: '2' }, 0],
  [{ companionCloud: Number.NaN }, 0],
  [null, 0],
])('the level of %o is %d', (reply, level) => {
  expect(companionCloudCapsVersion(reply)).toBe(level)
})

test('a bad computer in the list costs only itself', () => {
  const targets = [
    { deviceId: 'attic', online: 'true', outdated: false },
    { deviceId: '' },
    { deviceId: 'x'.repeat(201) },
    null,
    { deviceId: 'studio', name: 'n'.repeat(300), online: true, outdated: true },
  ]
  // Only the boolean `true` counts as online, so the text `'true'` reads as false. An id of 201
  // characters drops its entry, whereas a name of 300 is cut to 200.
  expect(parseCompanionCloudRemoteTargets(targets)).toEqual([
    { deviceId: 'attic', name: '', online: false },
    { deviceId: 'studio', name: 'n'.repeat(200), online: true, outdated: true },
  ])
  expect(parseCompanionCloudRemoteTargets({ 0: targets[0], length: 1 })).toEqual([])
})

// The lower-case `busy` fails the code pattern and becomes `FAILED`. A home of null is kept, while
// the number 7 is left out.
test.each([
  [{ ok: true, code: 'BUSY' }, { ok: true }],
  [
    { ok: false, code: 'busy' },
    { ok: false, code: 'FAILED' },
  ],
  [
    { ok: false, code: 'HOME_CONFLICT', homeDeviceId: null },
    { ok: false, code: 'HOME_CONFLICT', homeDeviceId: null },
  ],
  [
    { ok: 1, homeDeviceId: 7 },
    { ok: false, code: 'FAILED' },
  ],
  ['ok', { ok: false, code: 'FAILED' }],
])('the answer %o to a move reads %o', (reply, result) => {
  expect(parseCompanionCloudRemoteActionResult(reply)).toEqual(result)
})
