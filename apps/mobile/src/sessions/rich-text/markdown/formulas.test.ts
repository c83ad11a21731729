/*
 * Pins down two separate conversions by example: one rewrites bracket-style math delimiters to
 * dollar signs, the other turns a formula into plain Unicode text. Each row pairs an input with
 * its exact output, so a single blank or line break more or less fails the test.
 */
import { expect, test } from 'vitest'
import { latexToUnicodeApproximation } from './latex-approximation'
import { normalizeMathDelimiters } from './math-delimiters'

test.each([
  ['see \\(x+1\\) here', 'see $x+1$ here'],
  ['a \\[x^2\\] b', 'a \n\n$$\nx^2\n$$\n\n b'],
  ['\\(\\) \\\\(x\\)', '\\(\\) \\\\(x\\)'],
  ['\\(a \\(b \\[y\\]', '\\(a \\(b \n\n$$\ny\n$$\n\n'],
  ['`\\(x\\)` ``\\(`\\)`` ` \\( x \\)', '`\\(x\\)` ``\\(`\\)`` ` $x$'],
  ['~~~~\n\\(x\\)\n~~~\n\\(x\\)\n~~~~~\n\\(x\\)', '~~~~\n\\(x\\)\n~~~\n\\(x\\)\n~~~~~\n$x$'],
  ['[label](docs/\\(x\\).md)\n[id]: docs/\\(x\\).md', '[label](docs/\\(x\\).md)\n[id]: docs/\\(x\\).md'],
])('the formulas of %j', (text, expected) => {
  expect(normalizeMathDelimiters(text)).toBe(expected)
})

test('lines can be kept', () => {
  // The display form would add lines around its dollar signs, and the second pair spans a line
  // break, so both stay as written while the last pair is rewritten.
  const text = '\\[x\\] \\(a\nb\\) \\(x\\)'
  expect(normalizeMathDelimiters(text, { preserveLineCount: true })).toBe('\\[x\\] \\(a\nb\\) $x$')
})

test.each([
  ['\\alpha + \\beta', 'α + β'],
  ['x^2 + y_1', 'x² + y₁'],
  ['x^{-1} a_{ij} x^{ab}', 'x⁻¹ aᵢⱼ x^(ab)'],
  ['a\\_b \\{c\\} x^', 'a_b {c} x^'],
  ['\\sin x \\left( x \\right) a \\quad b', 'sin x ( x ) a b'],
  ['p \\rightarrow q \\int \\infty', 'p → q ∫ ∞'],
  ['\\frac{a+1}{\\sqrt{2}} \\hat{x}', '(a+1)/(√2) x\u0302'],
  ['\\alpha\\mathrm{d}x \\text{if } \\constructor', 'αdx if constructor'],
  ['\\frac{a', 'fraca'],
])('the formula %j as text', (latex, text) => {
  expect(latexToUnicodeApproximation(latex)).toBe(text)
})
