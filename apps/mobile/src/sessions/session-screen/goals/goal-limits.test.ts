/*
 * Pins down which limits and goal commands are accepted, and how token counts are rounded, using
 * tables of input and expected result.
 */
import { expect, test } from 'vitest'
import { formatTokenPreset, formatUsedTokens, parseGoalCommand, parseGoalLimitsRouteParam } from './goal-limits'

// One unusable value refuses the whole text; a limit that is merely absent comes out as null.
test.each([
  ['', null],
  ['[1]', null],
  ['{"objective":"x"}', null],
  ['{"maxTurns":0}', null],
  ['{"maxTurns":2.5}', null],
  ['{"budgetTokens":"100"}', null],
  ['{"maxTurns":null,"noProgressLimit":4}', { maxTurns: null, budgetTokens: null, noProgressLimit: 4 }],
])('limits %s', (text, limits) => expect(parseGoalLimitsRouteParam(text)).toEqual(limits))

test.each([
  ['  ', { action: 'open-dialog' }],
  [' STOP ', { action: 'clear' }],
  ['Stop the build', { action: 'set', objective: 'Stop the build' }],
])('the goal command %j', (argument, command) => expect(parseGoalCommand(argument)).toEqual(command))

test('tokens', () => {
  expect([1_500_000, 5_000_000, 12].map(formatTokenPreset)).toEqual(['1500K', '5M', '12'])
  // Rounding goes both ways: 1,499 falls to 1K and 1,500 rises to 2K.
  expect([1_250_000, 2_000_000, 1_499, 1_500, 999].map(formatUsedTokens)).toEqual(['1.3M', '2M', '1K', '2K', '999'])
})
