/*
 * Tests the parsers for requests, frames and device screens with vitest, mostly by input that is
 * wrong in one small way. Lists must lose just their broken entries, while a broken request must
 * fail as a whole with the expected code.
 */
import { expect, test } from 'vitest'
import { parseRemoteDesktopChannelReply, parseRemoteDesktopChannelRequest } from './channel-frames.ts'
import { parseLiveScreenParam, readLiveScreenButtons, taskLiveScreens } from './live-screens.ts'
import { parseRemoteDesktopRequest } from './requests.ts'

test('an address names a device screen by exactly two parts', () => {
  expect(parseLiveScreenParam('phone.bench|usb:1')).toEqual({ plugin: 'phone.bench', id: 'usb:1' })
  // The colon is allowed in an id but not in a plugin, so 'a:b|c' fails; 161 letters are one more
  // than a plugin may have.
  for (const odd of ['a|b|c', 'a|', '|b', 'a', 'a:b|c', `${'a'.repeat(161)}|b`, ['a|b'], undefined])
    expect(parseLiveScreenParam(odd)).toBeNull()
})

test('one broken device screen or button costs itself alone', () => {
  const phone = { plugin: 'bench', id: '1', name: 'Phone', pluginName: 'Bench', platform: 'android', state: 'running' }
  // The text 'task' would pass includes('task'), so the third entry shows that taskIds must be an
  // array. The last one is well formed but belongs to no task.
  const screens = [{ ...phone, taskIds: ['task'] }, null, { ...phone, taskIds: 'task' }, { ...phone, taskIds: [] }]
  expect(taskLiveScreens({ screens }, 'task')).toEqual([screens[0]])
  // 'HOME' falls out for its capitals, not for its empty label.
  expect(readLiveScreenButtons([{ id: 'home', label: 'Home' }, { id: 'HOME', label: '' }, 7])).toHaveLength(1)
})

test('only short orders travel as frames, and a failure always has a code', () => {
  const request = { op: 'control', lease: 'l', enabled: true }
  expect(parseRemoteDesktopChannelRequest({ type: 'request', id: 'a', request })?.request).toEqual(request)
  expect(parseRemoteDesktopChannelRequest({ type: 'request', id: 'a/b', request })).toBeNull()
  const list = { op: 'windowAction', lease: 'l', action: 'list' }
  expect(() => parseRemoteDesktopChannelRequest({ type: 'request', id: 'a', request: list })).toThrow('INVALID_REQUEST')
  expect(parseRemoteDesktopChannelReply({ type: 'reply', id: 'a', ok: 'true', error: 'no' })).toMatchObject({
    ...{ ok: false, error: 'DESKTOP_REQUEST_FAILED' },
  })
})

test.each([
  [{ version: '1', kind: 'status' }, 'DESKTOP_AUTHENTICATION_REQUIRED'],
  [{ version: 1, kind: 'open', offer: 'x', descriptor: '' }, 'CREDENTIAL_INVALID_MESSAGE'],
  [{ version: 1, kind: 'exchange', handle: 'x', ciphertext: 'x' }, 'CREDENTIAL_INVALID_MESSAGE'],
])('a request to unlock that is not one: %o', (request, code) => {
  // toThrow looks for the code within the message, where it stands in brackets.
  expect(() => parseRemoteDesktopRequest({ op: 'credential', ...request })).toThrow(code)
})
