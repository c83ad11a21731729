/*
 * Pins how token rates and counts are rounded into short texts, with null for a rate that is
 * missing or not a number.
 */
import { expect, test } from 'vitest'
import { formatTokenCount, formatTokenRate } from './activity-texts'

test.each([
  [null, null],
  [Number.NaN, null],
  [0, '0'],
  [0.05, '<0.1'],
  [12, '12'],
  [12.34, '12.3'],
  [99.96, '100'],
  [150.4, '150'],
])('%s tokens a second read %s', (rate, text) => expect(formatTokenRate(rate)).toBe(text))

test.each([
  [999, '999'],
  [1_000, '1.0k'],
  [1_500, '1.5k'],
])('%s tokens read %s', (tokens, text) => expect(formatTokenCount(tokens)).toBe(text))
