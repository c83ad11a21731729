/** Text such as agents write, for tests and measurements. */
export const MARKDOWN_SAMPLE = `## What changed

The parser in [\`src/parse.ts\`](src/parse.ts:42) now keeps **finished blocks** while text arrives, see
https://example.com/docs/streaming_(text). It costs about $5 and $10 more, and *nothing else*.

1. Read \`README.md\` and run \`npm test\`
2. Open src/app/main.ts:12 — 中文说明，**重点：**后面
   and go on
- [x] done with ~~old~~ new
- [ ] open: \\(a^2 + b^2\\) and $c^2$
  - first the one
  - then the other

> **Note** a quote
> with two lines

| File | Lines | State |
|------|------:|-------|
| src/a.ts | 12 | ok |
| docs/b \\| c.md | 7 | *late* |

\`\`\`ts
const values: Record<string, number> = { a: 1 } // \\(not math\\)

export const sum = (list: number[]) => list.reduce((a, b) => a + b, 0)
\`\`\`

The sum is

\\[
\\sum_{i=1}^{n} i = \\frac{n(n+1)}{2}
\\]

![Chart](https://example.com/chart.png) <!-- a remark --> and the rest of the paragraph, which goes on for a while
without anything special in it, as most text does.

---

   \`\`\`mermaid
   graph TD
     A --> B
   \`\`\`
Done.
`

/** Beginnings without an end, each of which makes some naive pattern look through the rest of the text again. */
export const STRAY_BEGINNINGS = [
  '![',
  '![a](https://',
  '[a](',
  '](',
  '[',
  '> **',
  '<img ',
  '<a "',
  "<a '",
  '<!--',
  '<',
  '`',
  '``a`',
  '$a ',
  '$$',
  '\\(',
  '\\[',
  '\\',
  '*a ',
  '**a*',
  '_a',
  '~~a',
  'a/',
  '-a/',
  'a.a/',
  'a?b.c',
  'http://',
  'https://a(',
  '|',
  '| a |\n|-|\n',
  '- ',
  '> ',
  '1. ',
  '#',
  '{',
  '\\frac{',
  '\\hat',
  '^{',
  '"',
  "'",
  '/*',
  'a  ',
  '\t',
  ' "',
  'C:\\',
  ':1',
  '\\<',
  'zephyn://session/a?',
  'A[',
  '![a](<',
  '%% ',
]
