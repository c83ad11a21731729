/*
 * Pins down three text rewriters by pairs of input and output: one for formula delimiters, one
 * that turns LaTeX into plain Unicode, and one that mends Mermaid diagrams. Many cases show what
 * has to stay as it is, such as code, link targets and quoted labels.
 */
import { expect, test } from 'vitest'
import { latexToUnicodeApproximation } from '../pages/latex-approximation'
import { normalizeMathDelimiters } from '../pages/math-delimiters'
import { repairMermaidSource } from '../pages/mermaid-repair'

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
  const text = '\\[x\\] \\(a\nb\\) \\(x\\)'
  // A display formula would gain lines, and the formula from a to b spans two, so both stay; only
  // the last one, on a single line, is rewritten.
  expect(normalizeMathDelimiters(text, { preserveLineCount: true })).toBe('\\[x\\] \\(a\nb\\) $x$')
})

// Where not every character has a raised form the group falls back to brackets, as in x^(ab). The
// \constructor case makes sure that a command is not looked up among the members every object
// inherits.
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

/**
 * Puts the line under a comment, a blank line and the graph header, so the kind of diagram has to
 * be found past them, and returns only the mended last line.
 */
const flow = (line: string) => repairMermaidSource(`%% x\n\ngraph TD\n${line}`).split('\n').at(-1)

test.each([
  ['A-->|yes|B', 'A-->|"yes"|B'],
  ['A-->| |B', 'A-->| |B'],
  ['A[Start: here] --> B[Start]', 'A["Start: here"] --> B[Start]'],
  ['A[(db: main)] --> B[/in/out/]', 'A[(db: main)] --> B[/in/out/]'],
  ['A(x = 1) --> B{a < b} --> C((circle))', 'A("x = 1") --> B{"a < b"} --> C((circle))'],
  ['A → B["x → y"]', 'A --> B["x → y"]'],
  ['  // note', '  %% note'],
  ['subgraph s1[Group: a]', 'subgraph s1 [Group: a]'],
])('the diagram line %j is mended', (line, mended) => {
  expect(flow(line)).toBe(mended)
})

test('other and very long diagrams keep their lines', () => {
  expect(repairMermaidSource('---\ntitle: T\n---\nflowchart LR\nA→B')).toContain('A-->B')
  expect(repairMermaidSource('sequenceDiagram\n// a\nA → B[x: y]')).toBe('sequenceDiagram\n%% a\nA → B[x: y]')
  // One line of 2,003 characters and a text of more than 20,000 lines both come back untouched,
  // although each starts with a comment that would otherwise be rewritten.
  for (const long of [`// ${'x'.repeat(2_000)}`, '// x\n'.repeat(20_001)]) expect(repairMermaidSource(long)).toBe(long)
})
