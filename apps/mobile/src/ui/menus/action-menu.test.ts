/*
 * Checks that positions in an iOS action sheet lead back to the right item keys.
 */
import { expect, test } from 'vitest'
import { buildIosActionSheetSpec, resolveIosActionSheetResult } from './action-menu'

test('a press leads back to its item, however many disabled ones were left out', () => {
  const spec = buildIosActionSheetSpec({
    items: [
      { key: 'a', label: 'A', disabled: true },
      { key: 'b', label: 'B' },
      { key: 'c', label: 'C', destructive: true },
    ],
    cancelLabel: 'Cancel',
    title: '',
  })
  // Without `a`, the destructive `c` moves from index 2 to 1, and Cancel follows at 2.
  expect(spec).toEqual({
    options: ['B', 'C', 'Cancel'],
    cancelButtonIndex: 2,
    destructiveButtonIndex: 1,
    enabledKeys: ['b', 'c'],
  })
  // Cancel at 2 and the positions outside the list, -1 and 3, yield no action.
  const results = [-1, 0, 1, 2, 3].map((index) => resolveIosActionSheetResult(spec, index))
  expect(results.map((result) => (result.kind === 'action' ? result.key : null))).toEqual([null, 'b', 'c', null, null])
})
