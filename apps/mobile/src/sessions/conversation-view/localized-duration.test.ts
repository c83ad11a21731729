/*
 * Pins how the two duration formatters round, and which units they show, against the English
 * texts, from values that are no number up to more than a day.
 */
import { expect, test } from 'vitest'
import { i18n } from '@/i18n/i18n'
import { formatLocalizedDuration, formatLocalizedSeconds } from './localized-duration'

test('a length of time reads short, in the language of the app', () => {
  i18n.changeLanguage('en')
  expect([Number.NaN, -5, 1499, 1500, 59_500, 61_000, 3_660_000, 90_061_000].map(formatLocalizedDuration)).toEqual([
    ...['1s', '1s', '1s', '2s', '1m', '1m 1s', '1h 1m', '1d 1h 1m'],
  ])
  // Fractions are cut here, not rounded: 59.9 stays 59s.
  expect([59.9, 120, 3599, 86_399].map((seconds) => formatLocalizedSeconds(seconds))).toEqual([
    ...['59s', '2m', '59m 59s', '23h 59m'],
  ])
  expect(formatLocalizedSeconds(120, { alwaysShowSeconds: true })).toBe('2m 0s')
})
