/*
 * Checks the ledger over a Map that stands for the disk and a clock that stands still, so ages and
 * stored texts can be compared exactly. Most tests put a text on that disk, call the ledger, and
 * look at what the disk holds afterwards, since what is left untouched matters as much as what is
 * written. The rest check the account keys and the reading of the computer's answer to a discard.
 */
import { expect, test } from 'vitest'
import { createWorktreeLedger, parseDiscardPrecreatedAck, worktreeLedgerKey } from './worktree-ledger'

const NOW = 1_800_000_000_000
const DAY = 86_400_000
const KEY = worktreeLedgerKey('abc') as string
/**
 * One second old and with a valid recovery key, so it is sound unless a test overrides a field.
 */
const record = (sessionId: string, more: object = {}) => ({
  ...{ sessionId, deviceId: 'desk', createdAt: NOW - 1_000, phase: 'precreated' as const },
  ...{ recoveryKey: 'key-of-16-letters' },
  ...more,
})

function ledgerOver(stored?: unknown) {
  const disk = new Map<string, string>()
  // A string goes to the disk as it is, anything else as JSON.
  if (stored !== undefined) disk.set(KEY, typeof stored === 'string' ? stored : JSON.stringify(stored))
  const ledger = createWorktreeLedger(
    {
      getItem: async (key) => disk.get(key) ?? null,
      setItem: async (key, value) => void disk.set(key, value),
      removeItem: async (key) => void disk.delete(key),
    },
    () => NOW,
  )
  const stays = () =>
    JSON.parse(disk.get(KEY) ?? '{"records":[]}').records.map((kept: { sessionId: string }) => kept.sessionId)
  return { ledger, disk, stays }
}

test('each account has a key of its own, however odd its id', () => {
  expect(KEY).toBe('zqt.mobile.precreated-worktree-recovery.v1.abc.1a47e90b')
  expect(worktreeLedgerKey(' abc ')).toBe(KEY)
  // Both ids share their first 48 characters, which is all the key shows of them, so the hash
  // alone tells them apart.
  const long = 'x'.repeat(60)
  expect(worktreeLedgerKey(`${long}1`)).not.toBe(worktreeLedgerKey(`${long}2`))
})

test('a later phase of a worktree replaces the earlier one, also when a creation is taken back', async () => {
  const { ledger, disk } = ledgerOver()
  await ledger.registerPendingPrecreatedWorktree('abc', record('a', { phase: 'session-create-started' }))
  // Both records have the same createdAt, and by phase alone the earlier one would lose;
  // registering replaces the session's record whatever its phase.
  expect(await ledger.registerPendingPrecreatedWorktree('abc', record('a'))).toBe(true)
  expect(JSON.parse(disk.get(KEY) as string)).toEqual({ version: 1, records: [record('a')] })
  // The session is right but the recovery key is not, so nothing may be forgotten.
  await ledger.forgetPendingPrecreatedWorktree('abc', { sessionId: 'a', recoveryKey: 'another-key-of-16' })
  expect(await ledger.listPendingPrecreatedWorktrees('abc')).toHaveLength(1)
  await ledger.forgetPendingPrecreatedWorktree('abc', record('a'))
  // With the last record gone the key itself is removed, not left with an empty list.
  expect(disk.has(KEY)).toBe(false)
})

test.each([
  [
    'a short recovery key',
    { version: 1, records: [record('old'), record('bad', { recoveryKey: 'short' })] },
    ['new', 'old'],
  ],
  ['a session twice', { version: 1, records: [record('old'), record('old')] }, ['new', 'old']],
  ['a clock that was ahead', { version: 1, records: [record('bad', { createdAt: NOW + DAY })] }, ['new']],
])('%s does not end worktrees on this phone', async (_what, stored, left) => {
  const { ledger, disk, stays } = ledgerOver(stored)
  await ledger.listPendingPrecreatedWorktrees('abc')
  // Whoever only reads leaves it alone.
  expect(disk.get(KEY)).toBe(JSON.stringify(stored))
  expect(await ledger.registerPendingPrecreatedWorktree('abc', record('new', { createdAt: NOW }))).toBe(true)
  expect(stays()).toEqual(left)
  expect(disk.get(`${KEY}.damaged`)).toBe(JSON.stringify(stored))
})

test('what a newer version has written stays as it is', async () => {
  const stored = { version: 2, records: [] }
  const { ledger, disk } = ledgerOver(stored)
  // False because nothing reached the disk; the record was put in memory before the disk was read.
  expect(await ledger.registerPendingPrecreatedWorktree('abc', record('new'))).toBe(false)
  expect(disk.get(KEY)).toBe(JSON.stringify(stored))
  // For this run it is known all the same.
  expect(await ledger.listPendingPrecreatedWorktrees('abc')).toEqual([record('new')])
})

test('worktrees older than 30 days are let go', async () => {
  const { ledger, stays } = ledgerOver({
    version: 1,
    records: [record('young'), record('old', { createdAt: NOW - 31 * DAY })],
  })
  await ledger.listPendingPrecreatedWorktrees('abc')
  // Age does not make a text damaged, so listing may write it back without the old record.
  expect(stays()).toEqual(['young'])
})

test.each([
  [{ discarded: true }, true],
  [{ discarded: true, branchDeleted: false }, true],
  [{ discarded: 'yes' }, false],
  [{ discarded: true, branchDeleted: 'no' }, false],
  [{ discarded: true, more: 1 }, false],
  [null, false],
])('%j acknowledges: %s', (answer, isAck) => expect(parseDiscardPrecreatedAck(answer) !== null).toBe(isAck))
