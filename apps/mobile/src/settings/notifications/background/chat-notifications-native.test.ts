/*
 * Runs followNotifications against services whose methods only record their calls. The methods an
 * object carries choose the path: configureNotifications takes the settings whole, configure takes
 * them as single arguments.
 */
import { expect, test, vi } from 'vitest'
import { followNotifications } from './chat-notifications-native'

const settings = {
  ...{ owner: 'ada:1:cn', actor: 'a1', chatBase: 'https://chat', taskBase: '', user: 'ada', token: 't' },
  ...{ title: 'On', stopLabel: 'Stop', preview: true, language: 'en' },
}
const service = () => ({ isPaused: vi.fn(), stop: vi.fn(), resume: vi.fn(), setIdentity: vi.fn() })

test('a service with nothing left to listen to ends', async () => {
  const current = { ...service(), configureNotifications: vi.fn() }
  await followNotifications({ ...settings, chatBase: '' }, current)
  expect([current.stop.mock.calls.length, current.configureNotifications.mock.calls]).toEqual([1, []])
})

test('an older package is told of groups in its own way', async () => {
  const older = { ...service(), configure: vi.fn() }
  await followNotifications({ ...settings, actor: '' }, older)
  await followNotifications(settings, older)
  // The values stand in the order of configure's parameters; taskBase and user are not handed over
  // on this path.
  expect(older.configure.mock.calls).toEqual([['ada:1:cn', 'a1', 'https://chat', 't', 'On', 'Stop', true, 'en']])
})
