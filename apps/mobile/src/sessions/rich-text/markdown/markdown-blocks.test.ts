/*
 * Checks how Markdown source is split into blocks and how much a continued parse takes over from
 * the one before. Block shapes are compared through a table of sources and a helper that shortens
 * the result; table rows, code blocks and source lines have tests of their own. The last two tests
 * pass one document into the next parse and look at its counters, at object identity and at
 * equality with a parse from scratch.
 */
import { expect, test } from 'vitest'
import { buildCodeBlock } from './code-blocks'
import { parseMobileMarkdown, parseMobileMarkdownDocument, parseMobileMarkdownIncremental } from './markdown-document'
import { parseTableRow } from './markdown-tables'

/**
 * Drops the keys and joins the inlines of a block with "|", so the kinds and marks of inlines are
 * not compared here. Blocks without `inlines`, such as tables and code, keep their full shape.
 */
const outline = (text: string) =>
  parseMobileMarkdown(text).map((block) => {
    const { key: _key, ...shown } = block
    return 'inlines' in shown
      ? { ...shown, inlines: shown.inlines.map((inline) => ('text' in inline ? inline.text : inline.alt)).join('|') }
      : shown
  })

// Near misses are included: "#hashtag" is no heading, and "2024." within a paragraph starts no
// list. In the nested list, "h" has no depth although it is indented, because the heading before
// it ends the list.
test.each([
  ['a\r\nb\r', [{ type: 'paragraph', inlines: 'a\nb' }]],
  [
    '### Title ##\ntext',
    [
      { type: 'heading', level: 3, inlines: 'Title' },
      { type: 'paragraph', inlines: 'text' },
    ],
  ],
  [
    'Title\n===\na\n== b',
    [
      { type: 'heading', level: 1, inlines: 'Title' },
      { type: 'paragraph', inlines: 'a\n== b' },
    ],
  ],
  ['#hashtag', [{ type: 'paragraph', inlines: '#hashtag' }]],
  ['in\n2024. It was', [{ type: 'paragraph', inlines: 'in\n2024. It was' }]],
  [
    '> a\n> b\nc',
    [
      { type: 'blockquote', inlines: 'a\nb' },
      { type: 'paragraph', inlines: 'c' },
    ],
  ],
  [
    '1. a\n   b\n2) [X] c',
    [
      { type: 'list_item', ordered: true, marker: '1.', inlines: 'a\nb' },
      { type: 'list_item', ordered: true, marker: '2)', checked: true, inlines: 'c' },
    ],
  ],
  [
    '- a\n  1. b\n     - c\n   2. d\n\n- e\n\t- f\n# g\n  - h',
    [
      { type: 'list_item', ordered: false, marker: '-', inlines: 'a' },
      { type: 'list_item', ordered: true, marker: '1.', depth: 1, inlines: 'b' },
      { type: 'list_item', ordered: false, marker: '-', depth: 2, inlines: 'c' },
      { type: 'list_item', ordered: true, marker: '2.', depth: 1, inlines: 'd' },
      { type: 'list_item', ordered: false, marker: '-', inlines: 'e' },
      { type: 'list_item', ordered: false, marker: '-', depth: 1, inlines: 'f' },
      { type: 'heading', level: 1, inlines: 'g' },
      { type: 'list_item', ordered: false, marker: '-', inlines: 'h' },
    ],
  ],
  [
    '- a\n  ```MMD\n  x\n    y\n  ```',
    [
      { type: 'list_item', ordered: false, marker: '-', inlines: 'a' },
      { type: 'mermaid', text: 'x\n  y' },
    ],
  ],
  ['````md\n```\nx\n```\n````', [{ type: 'code', language: 'md', text: '```\nx\n```' }]],
  ['```\nstill open\n', [{ type: 'code', text: 'still open' }]],
  ['``\nPython\nx = 1\n``', [{ type: 'code', language: 'Python', text: 'x = 1' }]],
  [
    'a \\[x^2\\] b',
    [
      { type: 'paragraph', inlines: 'a' },
      { type: 'math', text: 'x^2' },
      { type: 'paragraph', inlines: 'b' },
    ],
  ],
  [
    'a | b\n--- | :-:\nc | d\nend',
    [
      {
        type: 'table',
        header: [[{ type: 'text', text: 'a' }], [{ type: 'text', text: 'b' }]],
        rows: [{ cells: [[{ type: 'text', text: 'c' }], [{ type: 'text', text: 'd' }]] }],
      },
      { type: 'paragraph', inlines: 'end' },
    ],
  ],
  [
    'a\n\n---\n\n***\nb',
    [
      { type: 'paragraph', inlines: 'a' },
      { type: 'paragraph', inlines: 'b' },
    ],
  ],
])('%j has its blocks', (text, blocks) => {
  expect(outline(text)).toEqual(blocks)
})

// An escaped bar stays in its cell even at the end of the row, and a row of bars alone still gives
// one empty cell.
test.each([
  ['| a \\| b | c |', ['a | b', 'c']],
  ['| a \\|', ['a |']],
  ['|', ['']],
  ['||', ['']],
])('the row %j has its cells', (line, cells) => {
  expect(parseTableRow(line)).toEqual(cells)
})

test('a language on the first line counts only below a marker that is too short', () => {
  const record = { text: ' Python \nx', startLine: 4 }
  expect(buildCodeBlock({ ...record, markerLength: 2 }, 1)).toEqual({
    type: 'code',
    key: 'code:4:1',
    language: 'Python',
    text: 'x',
  })
  // With three markers the same line is code, and its blanks are kept.
  expect(buildCodeBlock({ ...record, markerLength: 3 }, 1)).toMatchObject({ text: ' Python \nx' })
})

test('source lines match the text that was given', () => {
  const blocks = parseMobileMarkdown('a\n\n\\[\nx\n\\]\n\n# b', { preserveLineCount: true })
  expect(blocks.map(({ srcLine }) => srcLine)).toEqual([0, 2, 6])
  expect(blocks[1]).toMatchObject({ inlines: [{ type: 'math', text: 'x' }] })
})

test('a longer text goes on from the last checkpoint, and tells what it took over', () => {
  const first = parseMobileMarkdownIncremental('para one\n\npara')
  const second = parseMobileMarkdownIncremental('para one\n\nparamore', first)
  // The checkpoint lies behind the blank line, so just the 8 characters of "paramore" are parsed.
  expect(second).toMatchObject({ incremental: true, reusedBlockCount: 1, parsedSourceUtf16Length: 8 })
  // The very same object has to come back, not an equal one.
  expect(second.blocks[0]).toBe(first.blocks[0])
  expect(parseMobileMarkdownIncremental('other', second)).toMatchObject({ incremental: false, reusedBlockCount: 0 })
  // While a "\(" is still open, the longer text is parsed afresh instead of being continued.
  const open = parseMobileMarkdownIncremental('para one\n\nsee \\(x')
  expect(parseMobileMarkdownIncremental('para one\n\nsee \\(x + 1', open).incremental).toBe(false)
})

test('a long paragraph keeps its settled beginning, and reads like a short one', () => {
  // One piece has 42 characters, so 40 of them make 1680, well above the 1024 from which a
  // paragraph keeps its settled beginning.
  const words = 'some **bold words** and `code span` here, '.repeat(40)
  const first = parseMobileMarkdownIncremental(words)
  const second = parseMobileMarkdownIncremental(`${words}with src/a.ts:3`, first)
  expect(second.reusedInlineUtf16Length).toBeGreaterThan(1600)
  const pieces = words.match(/.{42}/g)?.map((piece) => parseMobileMarkdown(`x${piece}x`)) ?? []
  // Each of the 40 pieces gives four inlines: text, bold, text and code. The last text and the
  // path link add two, which makes 162.
  expect(second.blocks[0]).toMatchObject({ inlines: { length: pieces.length * 4 + 2 } })
  // Reuse must not show in the result: the blocks equal those of a parse without a previous
  // document.
  expect(second.blocks).toEqual(parseMobileMarkdownDocument(`${words}with src/a.ts:3`).blocks)
})
