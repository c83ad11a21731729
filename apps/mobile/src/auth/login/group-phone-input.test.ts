/*
 * Checks the 3-4-4 grouping of a phone number as its text changes. Rows give the text before, the
 * text typed and the text shown; in the last, twelve digits are cut to eleven and regrouped.
 */
import { expect, test } from 'vitest'
import { groupCnPhoneInput } from './group-phone-input'

test.each([
  ['typed at the end', '138 001', '138 0013', '138 0013'],
  ['the last group begins', '138 0013', '138 00138', '138 0013 8'],
  ['deleted at the end', '138 0', '138 ', '138'],
  ['pasted with the country code', '', '+86 138-0013-8000', '138 0013 8000'],
  // Grouped anew, the text would take the caret to its end.
  ['corrected in the middle', '138 0013 800', '1398 0013 800', '1398 0013 800'],
  ['more than a number holds', '138 0013 8000', '138 90013 8000', '138 9001 3800'],
])('%s', (_name, before, typed, shown) => {
  expect(groupCnPhoneInput(before, typed)).toBe(shown)
})
