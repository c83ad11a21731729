/*
 * Runs readShareDirectory against a fake link and checks what it publishes and which computers it
 * asks. The helper scripts an answer per computer and records the requests that got through and
 * the directories that were shown. One test lets one computer answer while another throws; the
 * other starts with isCurrent already false.
 */
import { expect, test } from 'vitest'
import type { DeviceDirectoryEntry } from '@/device-link/provider/device-link-types'
import { type DirectoryRead, readShareDirectory, type ShareDirectory } from './share-directory'

const computer = (deviceId: string, online = true): DeviceDirectoryEntry => ({
  ...{ deviceId, name: deviceId, online, remoteControlEnabled: true, isSelf: false, platform: 'linux' },
})
const task = (id: string, more = {}) => ({ id, title: id, status: 'active', updatedAt: '2026-01-01', ...more })

function read(answers: Record<string, () => unknown>, isCurrent = () => true) {
  const asked: string[] = []
  const shown: ShareDirectory[] = []
  const link = {
    readDeviceList: async () => ({ devices: [computer('desk'), computer('attic'), computer('away', false)] }),
    openLink: async () => ({}),
    invoke: async (deviceId: string, _channel: string, _args: unknown, options: { preSend(): void }) => {
      // Throws once the chooser is closed, so a refused request does not land in asked.
      options.preSend()
      asked.push(deviceId)
      return answers[deviceId]?.()
    },
  } as unknown as DirectoryRead['link']
  const remembered = [
    { ...task('old'), deviceLinkDeviceId: 'attic' },
    { ...task('kept'), deviceLinkDeviceId: 'away' },
  ]
  const result = readShareDirectory({ link, remembered, isCurrent, publish: (directory) => shown.push(directory) })
  return { result, asked, shown }
}
const ids = (directory?: ShareDirectory) => directory?.tasks.map(({ id }) => id).sort()

test('a computer that fails costs only its own news', async () => {
  // Of these four rows 'a' alone gets through: 'b' comes from a bot, 'c' belongs to a worker, and
  // the last has no active status.
  const rows = [task('a'), task('b', { source: 'bot' }), task('c', { brumeRole: 'worker' }), { id: 4 }]
  const refuse = () => {
    throw new Error('broken')
  }
  const { result, shown, asked } = read({ desk: () => rows, attic: refuse })
  expect(await result).toBe(false)
  // The first directory holds what was remembered, before an answer is in. In the last, 'a' has
  // come from desk, while 'old' stays although attic threw, and 'kept' stays although away is
  // offline.
  expect([ids(shown[0]), ids(shown.at(-1))]).toEqual([
    ['kept', 'old'],
    ['a', 'kept', 'old'],
  ])
  expect(asked.sort()).toEqual(['attic', 'desk'])
  expect(shown[0]?.computers).toHaveLength(2)
})

test('nobody is asked for a chooser that was closed', async () => {
  const { result, shown, asked } = read({}, () => false)
  await result
  expect([shown, asked]).toEqual([[], []])
})
