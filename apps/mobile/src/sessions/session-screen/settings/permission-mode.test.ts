/*
 * Checks that entering full access needs a confirmation, even from an unknown or missing mode,
 * while staying in it or going back to asking does not.
 */
import { expect, test } from 'vitest'
import { requiresFullAccessConfirmation } from './permission-mode'

test('only the step into full access asks', () => {
  const asks = (from: unknown) => requiresFullAccessConfirmation(from, 'bypassPermissions')
  expect([asks('ask'), asks('unheard of'), asks(undefined), asks('bypassPermissions')]).toEqual([
    true,
    true,
    true,
    false,
  ])
  expect(requiresFullAccessConfirmation('bypassPermissions', 'ask')).toBe(false)
})
