/*
 * Checks the selection rules and the reading of failure codes as plain functions on small made-up
 * data.
 */
import { expect, test } from 'vitest'
import { companionImportErrorCode, companionImportIssueKey } from './import-codes'
import {
  areCompanionImportEntriesSelected,
  compactCompanionImportSelection,
  toggleCompanionImportEntries,
} from './import-selection'

/**
 * `old` and `new` exclude each other in both directions; `free` is bound to nothing.
 */
const entries = [{ id: 'old', exclusiveWith: ['new'] }, { id: 'new', exclusiveWith: ['old'] }, { id: 'free' }]

test('of entries that exclude each other at most one is chosen', () => {
  const all = entries.map(({ id }) => id)
  expect(toggleCompanionImportEntries(entries, ['old', 'free'], ['new'], true)).toEqual(['free', 'new'])
  // Switched on together, `old` and `new` each rule the other out, so neither is added. In the
  // next case `old` was chosen before and simply stays.
  expect(toggleCompanionImportEntries(entries, [], all, true)).toEqual(['free'])
  expect(toggleCompanionImportEntries(entries, ['old'], all, true)).toEqual(['old', 'free'])
  expect(toggleCompanionImportEntries(entries, ['old', 'free'], all, false)).toEqual([])
  expect(areCompanionImportEntriesSelected(entries, ['old', 'free'])).toBe(true)
  // Neither of the excluding pair is chosen here, so nothing makes up for the two that are
  // missing.
  expect(areCompanionImportEntriesSelected(entries, ['free'])).toBe(false)
})

test('a selection goes out in its shorter form', () => {
  // One-character ids keep the list of ids as short as it can be, which makes it hard for ranges
  // to win on length.
  const ids = (count: number) => Array.from({ length: count }, (_, at) => String.fromCodePoint(0x4e00 + at))
  const preview = { selectionRanges: true, entries: ids(400).map((id) => ({ id })) }
  // 200 ids with no two adjacent: enough to try ranges, but each becomes its own pair such as
  // `[0,0]`. That takes at least 1,201 characters against 801 for the ids, so the ids go out.
  const everySecond = ids(400).filter((_, at) => at % 2 === 0)
  expect(compactCompanionImportSelection(preview, ids(199))).toEqual({ entryIds: ids(199) })
  // 200 is the first count at which ranges are tried; 199 stays with ids although one range would
  // be shorter.
  expect(compactCompanionImportSelection(preview, ids(200))).toEqual({ entryIds: [], entryRanges: [[0, 199]] })
  expect(compactCompanionImportSelection(preview, everySecond)).toEqual({ entryIds: everySecond })
})

test.each([
  [new Error('[IMPORT_DISK_FULL] no room'), 'IMPORT_DISK_FULL'],
  [new Error('INVALID_SELECTION'), undefined],
  [new Error('INVALID_IMPORT_RESPONSE'), undefined],
  [{ code: 'PREVIEW_EXPIRED' }, 'PREVIEW_EXPIRED'],
  [{ code: 'x MEMORY_CHANGED', message: 'SOURCE_CHANGED' }, undefined],
  ['no error', undefined],
])('the code of %s is %s', (failure, code) => {
  expect(companionImportErrorCode(failure)).toBe(code)
})

test('an entry whose delivery failed is not told as one that could not be read', () => {
  // The first code fits two patterns and so pins their order.
  const codes = ['DELIVERY_READ_FAILED', 'AUTOMATION_DATA_READ_FAILED', undefined]
  expect(codes.map(companionImportIssueKey)).toEqual(['deliveryFailed', 'readFailed', 'itemAttention'])
})
