/*
 * Checks how pull request addresses are built and parsed, and which short items describe a status.
 * Building answers a bad host with an empty text, whereas parsing throws an error with a code as
 * its message. The status items are compared as a list, so their order is tested too.
 */
import { expect, test } from 'vitest'
import { parseGithubPr, sessionPrUrl } from './pr-address'
import type { PrStatus } from './pr-status'
import { prStatusItemKeys } from './pr-status-items'

/**
 * Only the host varies, and the cast lets undefined through. The slash in the owner must survive,
 * while the space in the repo is encoded.
 */
const at = (host: unknown) =>
  sessionPrUrl({ provider: 'gitlab', host: host as string, owner: 'a/sub', repo: 'my repo', prNumber: 5 })

test('a merge request opens only where the host is nothing but a host', () => {
  expect(at('Code.Example')).toBe('https://code.example/a/sub/my%20repo/-/merge_requests/5')
  for (const host of [
    'code.example:8443',
    'me@code.example',
    'code_x.example',
    'code.example.',
    '127.1',
    '',
    undefined,
  ])
    expect(at(host)).toBe('')
  expect(sessionPrUrl({ owner: 'a', repo: 'b', prNumber: 5 })).toBe('https://github.com/a/b/pull/5')
})

test('only addresses of pull requests are read as such', () => {
  // Folds the address and the error message into one text, so both outcomes compare alike.
  const read = (value: unknown) => {
    try {
      return parseGithubPr(value).url
    } catch (error) {
      return (error as Error).message
    }
  }
  const known = 'https://github.com/a/b.c/pull/12'
  // Owner and repo are lower-cased, and the further path, query and fragment are dropped.
  expect(read({ url: 'https://github.com/A/b.C/pull/12/files/?w=1#x' })).toBe(known)
  expect(read({ repo: 'A/b.C', number: 12 })).toBe(known)
  expect(read({ repo: 'a/b', number: 12, provider: 'gitlab' })).toBe('UNSUPPORTED_PROVIDER')
  for (const url of [
    'http://github.com/a/b/pull/12',
    'https://github.com:444/a/b/pull/12',
    'https://github.com/a/b/pull/012',
  ])
    expect(read({ url })).toBe('INVALID_PR')
  // The last value is refused although repo and url are each well formed: the two may not come
  // together.
  for (const value of [
    null,
    [],
    { repo: 'a/b', number: '12' },
    { repo: 'a/b', number: 0 },
    { repo: 'a/b', url: known },
  ])
    expect(read(value)).toBe('INVALID_PR')
})

test('a pull request is told in a few words, the worst of its checks first', () => {
  const told = (status: object) =>
    prStatusItemKeys({ ok: true, owner: 'a', repo: 'b', prNumber: 1, ...status } as Extract<
      PrStatus,
      { ok: true }
    >).map(({ key, count }) => (count === undefined ? key : `${key} ${count}`))
  const checks = { total: 8, failed: 2, pending: 1, passed: 5, skipped: 0 }
  expect(told({ status: 'open', checks, unresolvedCount: 0, mergeState: 'DIRTY' })).toEqual([
    ...['checksFailed 2', 'checksPending 1', 'checksPassed 5', 'threadsNone', 'mergeConflict'],
  ])
  // A total of 0 hides the checks even though failed is still 2.
  expect(told({ status: 'open', checks: { ...checks, total: 0 }, unresolvedCount: 3 })).toEqual(['threadsOpen 3'])
  expect(told({ status: 'open', mergeState: 'BLOCKED', reviewDecision: 'CHANGES_REQUESTED' })).toEqual(['mergeChanges'])
  // A null merge state reads as waiting, while a missing one, as in the case with three open
  // threads, adds no item.
  expect(told({ status: 'open', mergeState: null })).toEqual(['mergeWaiting'])
  // Once merged, a conflict no longer matters.
  expect(told({ status: 'merged', mergeState: 'DIRTY' })).toEqual(['merged'])
})
