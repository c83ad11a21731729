/*
 * Checks how rich blocks are cut out of a message and how their line-based operations become a
 * document. Small helpers write numbered operation lines, which are read either whole or in
 * growing prefixes. The cases cover line timing, damaged input, tree edits and limits, and end
 * with a randomised comparison of both ways of reading.
 */
import { hasRichAnswer, splitRichAnswer } from 'tamber-shared/conversation/rich-answer-segments'
import { seededRandom } from 'tamber-shared/seeded-random'
import { expect, test } from 'vitest'
import { parseRichAnswer, RichAnswerStream } from './rich-answer-stream'

/**
 * The operation is spread after the number, so a test can set its own seq to make gaps or repeats.
 */
const lines = (...operations: object[]) =>
  operations.map((operation, index) => `${JSON.stringify({ seq: index + 1, ...operation })}\n`).join('')
const create = (id: string, kind: string, more = {}) => ({ op: 'create', id, kind, ...more })
const idsBelow = (source: string, id: string) => parseRichAnswer(source).nodes.get(id)?.children

const FENCE = '```zephyn-ui\n'

// Each expected row is kind, key, source and completeness. The key is the offset where the segment
// starts, fence included: 2 characters of text, 13 of opening fence, 3 of body and 4 of closing
// fence put "b" at 22. A fence inside another fence, indented by four spaces or written in other
// letter case stays markdown.
test.each([
  ['', []],
  ['plain', [['markdown', 0, 'plain', false]]],
  [
    `a\n${FENCE}{}\n\`\`\`\nb`,
    [
      ['markdown', 0, 'a\n', true],
      ['rich', 2, '{}\n', true],
      ['markdown', 22, 'b', false],
    ],
  ],
  [`~~~\n${FENCE}~~~`, [['markdown', 0, `~~~\n${FENCE}~~~`, false]]],
  [`    ${FENCE}x`, [['markdown', 0, `    ${FENCE}x`, false]]],
  ['````  zephyn-ui \r\n```\n````` ', [['rich', 0, '```\n', true]]],
  [`${FENCE}{"a`, [['rich', 0, '{"a', false]]],
  ['```Zephyn-UI\nx', [['markdown', 0, '```Zephyn-UI\nx', false]]],
])('%j splits into its segments', (text, segments) => {
  expect(splitRichAnswer(text).map(({ kind, key, source, complete }) => [kind, key, source, complete])).toEqual(
    segments,
  )
  expect(hasRichAnswer(text)).toBe(segments.some(([kind]) => kind === 'rich'))
})

test('a line takes effect when its line feed arrives, and once', () => {
  const stream = new RichAnswerStream()
  const body = lines(
    create('s', 'stack'),
    { op: 'append', id: 's', text: 'one ' },
    { op: 'append', id: 's', text: 'two' },
  )
  let before = stream.snapshot()
  // Feeds one more character each time; the revision may move just on a prefix that ends in a line
  // feed.
  for (let end = 0; end <= body.length; end++) {
    const now = stream.update(body.slice(0, end))
    expect(now.revision - before.revision).toBe(body[end - 1] === '\n' ? 1 : 0)
    before = now
  }
  expect(before.nodes.get('s-1')?.props).toEqual({ text: 'one two' })
  expect(before.issues).toBe(0)
  // A body that does not continue the earlier one empties the document, yet the revision goes on
  // from 3 to 4.
  expect(stream.update('other')).toMatchObject({ roots: [], revision: 4 })
})

test('a last line that failed is read again once it is complete', () => {
  const stream = new RichAnswerStream()
  const body = lines(create('a', 'text'))
  // Twenty characters cut the JSON short, so the final read rejects it.
  expect(stream.update(body.slice(0, 20), true).issues).toBe(1)
  expect(stream.update(body)).toMatchObject({ issues: 0, roots: ['a'] })
})

test('lost, repeated and broken lines are counted', () => {
  const text = (id: string, seq: number) => create(id, 'text', { seq })
  // The second number 2 is skipped without an issue; the jump from 2 to 5 counts 3 and 4 as lost.
  expect(parseRichAnswer(lines(text('a', 1), text('b', 2), text('c', 2), text('d', 5)))).toMatchObject({
    issues: 2,
    roots: ['a', 'b', 'd'],
  })
  const rejected = [
    create('a', 'text', { version: 2 }),
    create('a b', 'text'),
    create('a', 'constructor'),
    create('a', 'divider', { props: 'text' }),
    create('a', 'text', { parent: 'none' }),
    create('a', 'text', { props: { text: 'x'.repeat(65_536) } }),
    { op: 'patch', id: '__proto__' },
    { op: 'toString', id: 'a' },
  ]
  for (const operation of rejected) expect(parseRichAnswer(lines(operation))).toMatchObject({ issues: 1, roots: [] })
  expect(parseRichAnswer('x'.repeat(2_000_001)).issues).toBe(1)
})

test('a tree is built, changed and pruned', () => {
  const tree = [
    create('s', 'stack'),
    create('r', 'row', { parent: 's' }),
    create('t', 'text', { parent: 'r', props: 'x' }),
  ]
  // Moving s below its own child is refused, so the tree stays as it was.
  expect(idsBelow(lines(...tree, { op: 'move', id: 's', parent: 'r' }), 's')).toEqual(['r'])
  // A negative index is taken as 0.
  expect(idsBelow(lines(...tree, { op: 'move', id: 't', parent: 's', index: -3 }), 's')).toEqual(['t', 'r'])
  expect(idsBelow(lines(...tree, create('u', 'text', { parent: 't' })), 't')).toEqual([])
  const removed = parseRichAnswer(lines(...tree, { op: 'remove', id: 'r' }))
  expect([...removed.nodes.keys(), ...(removed.nodes.get('s')?.children ?? [])]).toEqual(['s'])
  const own = {
    children: [
      { kind: 'row', children: [{ kind: 'text', text: 'in' }, 7] },
      { kind: 'text', id: 's' },
    ],
  }
  const nested = parseRichAnswer(lines(create('s', 'stack', { props: own })))
  // The bare 7 is skipped as the one issue, and the last child gets a made id because s is already
  // taken. All of it is a single operation, hence revision 1.
  expect([...nested.nodes.keys()]).toEqual(['s', 's-1', 's-1-1', 's-2'])
  expect(nested).toMatchObject({ issues: 1, revision: 1 })
  // The second text must follow t, so it cannot join s-1 and gets a node of its own.
  expect(
    idsBelow(
      lines(create('s', 'stack'), { op: 'append', id: 's', text: 'a' }, create('t', 'text', { parent: 's' }), {
        op: 'append',
        id: 's',
        text: 'b',
      }),
      's',
    ),
  ).toEqual(['s-1', 't', 's-1-2'])
})

test('a document has its limits', () => {
  const many = Array.from({ length: 2_049 }, (_, index) => create(`n${index}`, 'text'))
  expect(parseRichAnswer(lines(...many))).toMatchObject({ issues: 1, nodes: { size: 2_048 } })
  // Each stack lies in the one before; the 33rd is one level too deep.
  const deep = Array.from({ length: 33 }, (_, index) =>
    create(`n${index}`, 'stack', index > 0 ? { parent: `n${index - 1}` } : {}),
  )
  expect(parseRichAnswer(lines(...deep))).toMatchObject({ issues: 1, nodes: { size: 32 } })
})

test('however a body arrives, damaged or not, its document is the same', () => {
  // The patch goes through JSON.parse because __proto__ in an object literal would set the
  // prototype and never reach the line.
  const whole = lines(
    create('s', 'stack', { props: { children: [{ kind: 'form', text: 1 }] } }),
    { op: 'append', id: 's', text: 'x\n' },
    create('t', 'tabs', { parent: 's', style: { constructor: 1, gap: 2 } }),
    { op: 'patch', id: 't', props: JSON.parse('{"__proto__":{"a":1},"label":"l"}') },
    { op: 'move', id: 't', parent: 'root', index: 0 },
    { op: 'remove', id: 's' },
  )
  for (let seed = 1; seed <= 300; seed++) {
    const random = seededRandom(seed)
    const at = Math.floor(random() * whole.length)
    const odd = ['"', '}', '[', '\n', 'null', '"__proto__"', '-1', '1e999'][Math.floor(random() * 8)]
    // Puts an odd piece at a random place and drops up to 8 characters after it. The seed in the
    // failure message repeats the case.
    const body = whole.slice(0, at) + odd + whole.slice(at + Math.floor(random() * 9))
    const stream = new RichAnswerStream()
    for (let end = 0; end < body.length; end += 1 + Math.floor(random() * 30)) stream.update(body.slice(0, end))
    const { nodes, roots, issues } = stream.update(body, true)
    expect({ nodes, roots, issues }, `seed ${seed}`).toEqual(
      (({ revision: _, ...rest }) => rest)(parseRichAnswer(body)),
    )
  }
})
