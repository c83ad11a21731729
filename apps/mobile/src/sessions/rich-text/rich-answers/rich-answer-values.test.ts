/*
 * Exercises the values of a rich answer from expression to output: resolving slots, evaluating
 * operations, button actions, charts and ranges, and the text, compact and media forms. Most cases
 * build nodes by hand; those that need a whole document serialise them and run them through the
 * parser. Slot names such as '__proto__' and 'constructor' recur because a lookup on a plain
 * object would find inherited members under them.
 */
import { expect, test } from 'vitest'
import { richChart, richLinePlot } from './rich-answer-charts'
import { RICH_ANSWER_KINDS, type RichNode, type RichNodeKind } from './rich-answer-nodes'
import { parseRichAnswer } from './rich-answer-stream'
import { richVector, richVisualStyle } from './rich-answer-style'
import { compactRichAnswer, richAnswerMediaSources, richAnswerText, richMarkdown } from './rich-answer-text'
import {
  type RichValues,
  richAction,
  richCalculationUnavailable,
  richEvaluate,
  richLabel,
  richRange,
  richResolvedValues,
  richSendText,
} from './rich-answer-values'

const node = (kind: RichNodeKind, props: Record<string, unknown> = {}, id = 'n'): RichNode => ({
  id,
  kind,
  props,
  children: [],
})
/**
 * Numbers the operations from 1 in the order given, so the nodes of the document come out in that
 * order too.
 */
const documentOf = (...nodes: RichNode[]) =>
  parseRichAnswer(
    nodes
      .map(({ id, kind, props }, index) => JSON.stringify({ seq: index + 1, op: 'create', id, kind, props }))
      .join('\n'),
  )
const none: RichValues = new Map()
const op = (name: string, ...args: unknown[]) => ({ op: name, args })
const ref = (name: string) => ({ ref: name })

test('computed values follow what was chosen, whatever a slot is called', () => {
  const document = documentOf(
    node('input', { bind: '__proto__', default: '2' }, 'a'),
    node('input', { default: 3 }, 'constructor'),
    node('stat', { value: op('add', ref('__proto__'), ref('constructor')), suffix: ' €' }, 'sum'),
    node('text', { value: ref('two') }, 'one'),
    node('text', { value: ref('one') }, 'two'),
    node('text', { value: ref('toString') }, 'three'),
  )
  // The first two nodes are inputs, so the labels start at the sum.
  const labels = (chosen: RichValues) => {
    const values = richResolvedValues(document, chosen)
    return [...document.nodes.values()].slice(2).map((each) => richLabel(each, values))
  }
  // The text '2' and the number 3 add up to 5. The nodes 'one' and 'two' refer to each other and
  // so have no value, and 'toString' names neither a slot nor a node.
  expect(labels(none)).toEqual(['5 €', '—', '—', '—'])
  // The text 'x' is no number, which makes the sum unavailable. A chosen value for 'two' breaks
  // the cycle, so 'one' follows it.
  expect(
    labels(
      new Map([
        ['constructor', 'x'],
        ['two', 'set'],
      ]),
    ),
  ).toEqual(['—', 'set', 'set', '—'])
})

/**
 * Seventeen nested operations sit on levels 0 to 16, the deepest level allowed. The literal at
 * level 17 still counts because literals are returned before the level is checked. One more
 * wrapper pushes an operation to level 17 and the whole has no value.
 */
let deep: unknown = 1
for (let level = 0; level < 17; level++) deep = op('add', deep)

// Equality does not convert, so 1 and '1' differ, while 'lt' compares 2 with 10 as numbers, not as
// text. Empty text is a false condition, and the missing reference does no harm as that branch is
// not evaluated. '0x10' reads as 16 and true as 1, giving 16.
test.each([
  [op('eq', 1, '1'), false],
  [op('lt', '2', '10'), true],
  [op('add', 1, ' '), undefined],
  [op('div', 1, 0), undefined],
  [op('concat', 1.5, true), '1.5true'],
  [op('if', '', ref('missing'), 'else'), 'else'],
  [op('constructor', 1), undefined],
  [op('mul', '0x10', true), 16],
  [deep, 1],
  [op('add', deep), undefined],
  [null, undefined],
  [[1], undefined],
])('%j gives %j', (expression, value) => {
  expect(richEvaluate(expression, none)).toBe(value)
})

test('a button sends and assigns only what can be computed', () => {
  const send = (text: unknown) => richSendText(node('button', { send: text }), none)
  expect([send(' go '), send('x'.repeat(16_001)), send(' '), send(1)]).toEqual(['go', null, null, null])
  // JSON.parse creates '__proto__' as an own member; in an object literal it would set the
  // prototype and the case would test nothing. The name with a space is left out as no valid slot.
  const set = JSON.parse('{"__proto__": 1, "a b": 2, "c": 3}')
  expect([...richAction(node('button', { set }), none)]).toEqual([
    ['__proto__', 1],
    ['c', 3],
  ])
  // One part that cannot be computed cancels the whole assignment, including the valid 'a'.
  expect(richAction(node('button', { set: { a: 1, b: ref('missing') } }), none).size).toBe(0)
})

test('charts and ranges keep their bounds', () => {
  expect(richLinePlot([], 100)).toMatchObject({ width: 180, min: -0.1, max: 1.1, ticks: { length: 4 } })
  // A single point still needs a scale with some height, here 5 plus and minus 0.025.
  const single = richLinePlot([{ label: 'a', value: 5 }], 300)
  expect([single.min, single.max]).toEqual([4.975, 5.025])
  // The distance between these values exceeds the largest double and becomes Infinity, so a plain
  // subtraction would put the points outside the drawing.
  const huge = richLinePlot(
    [
      { label: '', value: -1.7e308 },
      { label: '', value: 1.7e308 },
    ],
    300,
  )
  expect(huge.points.every(({ y }) => y >= 0 && y <= 220)).toBe(true)
  // The blank first entry makes the chart unavailable, and 150 entries are cut to 100.
  const chart = node('chart', { data: [{ value: '' }, ...Array(149).fill({ value: 1 })] })
  expect(richChart(chart, none)).toHaveLength(100)
  expect(richCalculationUnavailable(chart, none)).toBe(true)
  expect(richRange(node('range'), undefined)).toEqual({ min: 0, max: 100, step: 1, value: 0 })
  // A maximum below the minimum is raised to 5 + 1 = 6, and the text '9' is read as a number and
  // held to that.
  expect(richRange(node('range', { min: 5, max: 0 }), '9')).toMatchObject({ max: 6, value: 6 })
})

/**
 * The block has no closing fence, so these tests also cover an answer that breaks off inside a
 * block.
 */
const answer = (...nodes: RichNode[]) =>
  `Before\n\`\`\`zephyn-ui\n${nodes.map(({ id, kind, props }, index) => JSON.stringify({ seq: index + 1, op: 'create', id, kind, props })).join('\n')}\n`

test('an answer can be written out as text, and anew', () => {
  const text = answer(
    node('heading', { text: 'Title' }, 'h'),
    node('check', { default: true, label: 'done' }, 'c'),
    node('image', { caption: 'none' }, 'i'),
    node('stack', { label: 'Box', children: [{ kind: 'stat', props: { label: 'n', value: 2 } }] }, 's'),
  )
  // The line break after 'Before' adds to the two that join the segments. The image has no source,
  // so its empty markdown leaves one more break before the caption.
  expect(richAnswerText(text)).toBe('Before\n\n\n### Title\n\n☑ done\n\n\nnone\n\nBox\n\nn: 2')
  const compact = compactRichAnswer(text)
  expect(compact.endsWith('\n```\n')).toBe(true)
  // Compacting its own output must change nothing.
  expect(compactRichAnswer(compact)).toBe(compact)
  // The nested child is given an id made from its parent's, and is the fifth line because it
  // follows the stack.
  expect(compact).toContain(
    '{"version":1,"seq":5,"op":"create","id":"s-1","kind":"stat","parent":"s","props":{"label":"n","value":2}}',
  )
  expect(richMarkdown(node('code', { text: 'a `````', language: 'c"s' }))).toBe('``````cs\na `````\n``````')
})

test('media come from known places only', () => {
  const sources = [
    'HTTPS://a.b/C.png',
    'data:image/png;base64,',
    'mailto:a',
    'C:\\a.png',
    'a/b.png',
    'a/b.png',
    'zqt-file://x\n',
  ]
  const text = answer(...sources.map((src, index) => node('image', { src }, `i${index}`)))
  // The duplicate path appears once, and the last source passes because it is trimmed before line
  // breaks are looked for.
  expect([...richAnswerMediaSources(text)]).toEqual(['https://a.b/C.png', 'C:\\a.png', 'a/b.png', 'zqt-file://x'])
})

// Puts each odd value under all the names at once, for each kind. Apart from the ticks and the
// text 'Before', the calls are expected merely not to throw.
test('a node can hold anything without harm', () => {
  const names = [
    'value',
    'text',
    'default',
    'bind',
    'options',
    'data',
    'set',
    'send',
    'src',
    'style',
    'viewBox',
    'shapes',
    'min',
    'ticks',
    'height',
    'decimals',
  ]
  const odd = [
    null,
    [],
    [null],
    {},
    '__proto__',
    { ref: 'constructor' },
    { op: 'add', args: [{}] },
    -1,
    1e308,
    [{ label: 1, value: {}, type: 'text', text: [] }],
  ]
  const palette = { primary: '', secondary: '', tertiary: '', success: '', warning: '', danger: '', border: '' }
  for (const kind of RICH_ANSWER_KINDS) {
    for (const value of odd) {
      const each = node(kind, Object.fromEntries(names.map((name) => [name, value])), 'constructor')
      const values = richResolvedValues(documentOf(each))
      const { ticks } = richLinePlot(richChart(each, values), 300, each.props)
      // The message names the kind and value, as the loops would otherwise hide which pair failed.
      expect(
        ticks.every(({ y }) => Number.isFinite(y)),
        `${kind} ${JSON.stringify(value)}`,
      ).toBe(true)
      expect(compactRichAnswer(richAnswerText(answer(each)))).toContain('Before')
      richAction(each, values)
      richSendText(each, values)
      richRange(each, value)
      richVisualStyle(each, palette)
      richVector(each, palette)
    }
  }
})
