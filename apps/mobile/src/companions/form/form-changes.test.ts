/*
 * Checks the rules for a chain of five models laid out as flat fields: closing up, resetting, and
 * which fields and options are off.
 */
import { expect, test } from 'vitest'
import { changeField, isFieldOff, isOptionTaken } from './form-changes'

const MODELS = { id: 'models' }

test('models laid out as fields close up when one goes', () => {
  const full = Object.fromEntries(
    [0, 1, 2, 3, 4].flatMap((slot) => [
      [`route${slot}`, `m${slot}`],
      [`effort${slot}`, `e${slot}`],
      [`fast${slot}`, slot === 2],
    ]),
  )
  // Only slot 2 is fast at first, so the flag has to turn up in slot 1 together with "m2" and
  // "e2".
  const cleared = changeField(MODELS, 'route1', '', full)
  expect([0, 1, 2, 3, 4].map((slot) => cleared[`route${slot}`])).toEqual(['m0', 'm2', 'm3', 'm4', ''])
  expect(cleared).toMatchObject({ effort1: 'e2', fast1: true, fast2: false, effort4: '', fast4: false })

  const other = changeField(MODELS, 'route2', 'new', full)
  expect(other).toEqual({ ...full, route2: 'new', effort2: '', fast2: false })
  expect(isOptionTaken('models', 'route2', 'm0', full)).toBe(true)
  // Empty slots may repeat, so "none" is never taken.
  expect(isOptionTaken('models', 'route2', '', { route1: '' })).toBe(false)
  expect(isFieldOff('models', 'effort1', cleared)).toBe(false)
  // Closing up has emptied the last slot, so its effort has no model to belong to.
  expect(isFieldOff('models', 'effort4', cleared)).toBe(true)
  expect(isFieldOff('models', 'route0', { ...full, followsDefault: true })).toBe(true)
})
