/*
 * These cases check which permission modes are offered for a given mode in force.
 */
import { expect, test } from 'vitest'
import { permissionOptionsForDisplay } from './permission-options'

const options = (...ids: string[]) => ids.map((id) => ({ id, label: id }))

// With `acceptEdits` in force neither way of asking is active, so `ask` wins over `default`. In
// the last case `ask` is in force but not on offer, and it isn't added.
test.each([
  [['default', 'ask', 'acceptEdits'], 'default', ['default', 'acceptEdits']],
  [['default', 'ask', 'acceptEdits'], 'acceptEdits', ['ask', 'acceptEdits']],
  [['ask', 'plan', 'bypassPermissions'], 'plan', ['ask', 'bypassPermissions']],
  [['ask', 'default'], 'default', ['default']],
  [['acceptEdits', 'newer'], 'ask', ['acceptEdits', 'newer']],
])('of %j with %s in force, %j can be chosen', (ids, active, shown) =>
  expect(permissionOptionsForDisplay(options(...ids), active).map(({ id }) => id)).toEqual(shown),
)
