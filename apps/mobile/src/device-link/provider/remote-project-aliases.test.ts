/*
 * Checks the alias module through its public functions, with hand-made answers in place of a
 * computer. The cases cover whose names are accepted, answers that arrive too late, how reads are
 * queued, and hosts that lack the channel.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { settle } from '@/lib/manual-clock'
import {
  acceptRemoteProjectAliasesChanged,
  refreshRemoteProjectAliases,
  remoteProjectAliasesSnapshot,
  removeRemoteProjectAliases,
  setRemoteProjectAliasesAccount,
  suspendRemoteProjectAliases,
} from './remote-project-aliases'

const stamp = (ownerGeneration: number, dataOwnerId = 'me') => ({ dataOwnerId, ownerGeneration })
/**
 * Of these three entries only the first is expected to be shown, without its outer spaces: the
 * second names the same folder in another spelling, and the third has a name of 81 characters.
 */
const reply = (alias: string, ownerStamp?: object) => ({
  platform: 'win32',
  aliases: [
    { projectKey: 'local:C:\\Work\\', alias: ` ${alias} ` },
    { projectKey: 'local:\\\\?\\c:\\work', alias: 'the same project' },
    { projectKey: 'local:C:\\Other', alias: 'x'.repeat(81) },
  ],
  ...(ownerStamp && { ownerStamp }),
})
const shown = (deviceId = 'pc') =>
  remoteProjectAliasesSnapshot()
    .get(deviceId)
    ?.aliases.map(({ alias }) => alias)
const refresh = (answer: unknown, deviceId = 'pc') => refreshRemoteProjectAliases(deviceId, async () => answer)

beforeEach(() => {
  // The module keeps its state between tests, and setting the same account again does nothing.
  // Going through null forces a fresh scope.
  setRemoteProjectAliasesAccount(null, 0)
  setRemoteProjectAliasesAccount('me', 1)
})

test('shows the names that this account gave, and nobody else’s', async () => {
  await refresh(reply('mine', stamp(2)))
  expect(shown()).toEqual(['mine'])
  // After generation 2 of 'me', these fail in turn for having no stamp, another owner, and a
  // generation below 2.
  for (const other of [reply('no owner'), reply('yours', stamp(9, 'you')), reply('older', stamp(1))])
    await refresh(other)
  expect(shown()).toEqual(['mine'])
  expect([acceptRemoteProjectAliasesChanged('pc', stamp(1)), acceptRemoteProjectAliasesChanged('pc', null)]).toEqual([
    false,
    false,
  ])
  setRemoteProjectAliasesAccount('you', 2)
  expect(shown()).toBeUndefined()
})

test('a late answer changes nothing after the computer was suspended', async () => {
  await refresh(reply('old', stamp(1)))
  let answer = (_: unknown) => {}
  const late = refreshRemoteProjectAliases('pc', () => new Promise((resolve) => (answer = resolve)))
  // Lets the read begin, so that answer holds the real resolver before the suspension.
  await settle()
  suspendRemoteProjectAliases('pc')
  answer(reply('late', stamp(1)))
  await late
  expect(shown()).toEqual(['old'])
  removeRemoteProjectAliases('pc')
  expect(shown()).toBeUndefined()
})

test('a change during a read is read once more; six computers are asked at a time', async () => {
  const answers: (() => void)[] = []
  const read = vi.fn(
    () => new Promise((resolve) => answers.push(() => resolve(reply(`read ${read.mock.calls.length}`, stamp(1))))),
  )
  const reads = ['a', 'b', 'c', 'd', 'e', 'f', 'g'].map((id) => refreshRemoteProjectAliases(id, read))
  await settle()
  expect(read).toHaveBeenCalledTimes(6)
  // The read of 'a' is still open here, so its invalidation has to lead to a second read once the
  // first is done.
  reads.push(refreshRemoteProjectAliases('a', read, undefined, true))
  while (answers.length > 0) {
    answers.shift()?.()
    await settle()
  }
  await Promise.all(reads)
  // Seven computers once each, plus the repeat for 'a', make eight.
  expect(read).toHaveBeenCalledTimes(8)
})

test('a host without names is known to have none', async () => {
  const missing = Object.assign(new Error(), { code: 'CHANNEL_NOT_ALLOWED' })
  await refreshRemoteProjectAliases('pc', () => Promise.reject(missing))
  // An empty list, unlike undefined, says that the computer was asked.
  expect(shown()).toEqual([])
})
