/*
 * Checks single flowchart lines against their mended forms, and then sources in which just
 * comments, or nothing at all, may change.
 */
import { expect, test } from 'vitest'
import { repairMermaidSource } from './mermaid-repair'

/**
 * The comment and the blank line in front must be skipped for `graph` to be found; just the last
 * line is compared.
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
  // One line of 2,003 characters exceeds the line limit, and 20,001 lines of 5 make 100,005
  // characters, beyond the limit for a source. Both come back untouched.
  for (const long of [`// ${'x'.repeat(2_000)}`, '// x\n'.repeat(20_001)]) expect(repairMermaidSource(long)).toBe(long)
})
