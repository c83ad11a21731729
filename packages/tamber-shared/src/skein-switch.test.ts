/*
 * Checks how the switch's parsers treat a reason they do not know, an id that is too short and an
 * error text with several codes.
 */
import { expect, test } from 'vitest'
import { parseSkeinSwitchRequest, parseSkeinSwitchStatus, skeinSwitchErrorCode } from './skein-switch.ts'

test('a reason to block that nobody knows yet still blocks', () => {
  expect(parseSkeinSwitchStatus({ enabled: true, blocked: 'MOON_PHASE' })).toEqual({
    version: 1,
    enabled: true,
    onlyEncrypted: false,
    blocked: 'SECURE_STORAGE_UNAVAILABLE',
    pending: false,
  })
  // 'short' has five characters; an id needs eight.
  expect(parseSkeinSwitchRequest({ action: 'set', enabled: true, switchId: 'short' })).toBeNull()
  expect(skeinSwitchErrorCode('[OTHER] x [SKEIN_SWITCH_BUSY] y')).toBe('SKEIN_SWITCH_BUSY')
})
