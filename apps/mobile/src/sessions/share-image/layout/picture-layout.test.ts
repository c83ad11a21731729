/*
 * Checks the arithmetic of the shared picture without drawing anything: how text is broken and
 * joined, where gaps, bubbles and pictures stand, what is masked and how large the result becomes.
 * Most cases lay out whole messages at a width of 390, which leaves 358 for content between
 * margins of 16.
 */
import { describe, expect, test } from 'vitest'
import { joinTextBlocks } from '../drawing/joined-text'
import type { ConversationShareMessage } from '../records/share-message'
import { shareColors as colors, record } from '../share-samples'
import { buildConversationShareSvgLayout, conversationShareSvgRenderSize } from './picture-layout'
import { layoutConversationShareRichBody } from './rich-body'
import { buildConversationShareContentWidth } from './share-geometry'
import { flowText, textWidthEm, wrapSvgText } from './text-flow'

const layOut = (messages: ConversationShareMessage[], ids = messages.map(({ clientId }) => clientId)) =>
  buildConversationShareSvgLayout({ allShareableIds: ids, colors, messages, width: 390 })
/**
 * One string for each bubble, with a line break between blocks as well as between lines, so runs
 * of different style on one line appear apart.
 */
const wordsOf = ({ bubbles }: ReturnType<typeof layOut>) =>
  bubbles.map(({ textBlocks }) => textBlocks.flatMap(({ lines }) => lines).join('\n'))
const picture = (side: number) => ({ uri: `data:image/png,${side}`, width: side, height: side })

test('the width is that of the column in which the conversation is read', () => {
  const widths = [
    [1200, 800],
    [360, 800],
    [200, 800],
  ].map(([width = 0, height = 0]) => buildConversationShareContentWidth({ width, height }))
  expect(widths).toEqual([760, 360, 280])
})

describe('text', () => {
  const run = { color: 'primary' }
  test('a line ends before the character that does not fit', () => {
    expect(textWidthEm('Hello')).toBeCloseTo(2.71)
    const lines = (text: string, bold = false) =>
      flowText([{ ...run, text, bold }], { x: 0, y: 0, width: 100, fontSize: 16 }).textBlocks.map(
        ({ lines }) => lines[0],
      )
    // A width of 100 at size 16 is 6.25 em, enough for five of these signs but not for six.
    expect(lines('@@@@@@')).toEqual(['@@@@@', '@'])
    expect(lines('@@@@@@', true)).toEqual(['@@@@@', '@'])
    // A carriage return with a line feed is one break, not two, and a carriage return alone is a
    // break too.
    expect(lines('a\r\nb\rc')).toEqual(['a', 'b', 'c'])
    // 100 at size 12 is about 8.3 em, so the ninth letter moves down. The blanks at the end make
    // no line of their own.
    expect(wrapSvgText('WWWWWWWWW  ', 100, 12)).toEqual(['WWWWWWWW', 'W'])
  })

  test('words of several styles on a line are drawn as one text, cells of a table are not', () => {
    const textsOf = (body: string) =>
      joinTextBlocks(layoutConversationShareRichBody(record('a', body), colors, 0, 0, 358).textBlocks).map((joined) =>
        joined.map(({ lines }) => lines[0]),
      )
    // Three styles give three blocks, joined because each begins where the last one ended. Table
    // cells begin at their columns instead.
    expect(textsOf('Sow **early** beds')).toEqual([['Sow ', 'early', ' beds']])
    expect(textsOf('| a | b |\n| - | - |\n| 1 | 2 |')).toEqual([['a'], ['b'], ['1'], ['2']])
  })

  test('code keeps its indentation, its quotation marks and its colours', () => {
    const { textBlocks, rectangles } = layoutConversationShareRichBody(
      record('a', '```ts\nif (dry) {\n  water("fern")\n}\n```'),
      colors,
      0,
      0,
      358,
    )
    // The baseline of the second line lies one inset of 12, one line height and one font size
    // below the top. Colouring splits the line into several blocks, which are put together again
    // to compare it.
    const second = textBlocks.filter(({ y, fontSize, lineHeight }) => y === 12 + lineHeight + fontSize)
    expect(second.map(({ lines }) => lines[0]).join('')).toBe('  water("fern")')
    expect(textBlocks.find(({ lines }) => lines[0] === '"fern"')).toMatchObject({ color: 'string', monospace: true })
    expect(rectangles).toMatchObject([{ fill: 'code', width: 358 }])
  })
})

test('a mark stands where messages were left out', () => {
  // Two messages are missing between a and d, yet they make one gap. An id that the conversation
  // doesn't know makes none.
  const some = ['a', 'd', 'e', 'unknown'].map((id) => record(id, id))
  expect(layOut(some, ['a', 'b', 'c', 'd', 'e']).gaps).toHaveLength(1)
})

test('a secret is masked, and the picture behind it stays behind it', () => {
  const images = new Map([['fern.png', picture(100)]])
  const body = 'Use **sk-1234567890abcdef** for it.\n\n![Fern](fern.png)\n\nThen go on.'
  const masked = layOut([record('a', body, { images }), record('b', 'Nothing `secret`')])
  // The first message loses its bold type because masking sends it through the plain layout. The
  // second has nothing to mask and keeps its inline code as a separate block.
  expect(wordsOf(masked)).toEqual(['Use [REDACTED_KEY] for it.\nThen go on.', 'Nothing \nsecret'])
  // Text, picture and text must follow each other downwards as they do in the body.
  const places = [masked.bubbles[0]?.textBlocks[0], masked.images[0], masked.bubbles[0]?.textBlocks[1]].map(
    (shape) => shape?.y,
  )
  expect(places).toEqual(places.toSorted((one = 0, other = 0) => one - other))
})

test('a rich block shows what was chosen, and a film its cover', () => {
  const parts = [
    { kind: 'range', id: 'area', props: { label: 'Area', default: 6 } },
    {
      kind: 'stat',
      id: 'water',
      props: { label: 'Water', value: { op: 'mul', args: [{ ref: 'area' }, 5] }, suffix: ' l' },
    },
    { kind: 'video', id: 'film', props: { src: 'film.mp4' } },
  ]
  const lines = parts.map((part, at) => JSON.stringify({ seq: at + 1, op: 'create', ...part }))
  const shown = layOut([
    record('a', `\`\`\`zephyn-ui\n${lines.join('\n')}\n\`\`\``, {
      richValues: { 0: { area: 8 } },
      images: new Map([['film.mp4', { ...picture(1), width: 1000, height: 2000 }]]),
    }),
  ])
  expect(wordsOf(shown)).toEqual(['Area: 8\nWater\n40 l'])
  // At the full width of 358 this cover would be 716 high; it is held to four thirds of the width.
  expect(shown.images[0]).toMatchObject({ height: (358 * 4) / 3 })
  expect(shown.bubbles[0]?.vectors).toMatchObject([{ overlay: true, width: 56 }])
})

test('attached pictures stand on the side of who sent them, others by their name', () => {
  const attachments = [
    { kind: 'image' as const, name: 'fern.png', uri: 'fern' },
    { kind: 'image' as const, name: 'moss.png', uri: 'moss' },
    { kind: 'file' as const, name: 'list.txt' },
  ]
  // Only the fern has a picture to show. The moss is an image without one and falls back to its
  // name, like the file.
  const images = new Map([['fern', picture(1000)]])
  const sent = layOut([{ ...record('a', ''), kind: 'user', attachments, images }])
  expect(sent.images).toMatchObject([{ width: 180, height: 180, x: 390 - 16 - 180 }])
  expect(wordsOf(sent)).toEqual(['▧ moss.png', '▤ list.txt'])
})

// 400 × 1000 at three dots a point gives the scale √(12,000,000 / 3,600,000) ≈ 1.826, at one dot
// the upper limit of 2. 400 × 30,001 is just over twelve million and is refused.
test.each([
  [400, 1_000, 3, { width: 730, height: 1_825, sourceTooLarge: false }],
  [400, 1_000, 1, { width: 800, height: 2_000, sourceTooLarge: false }],
  [400, 30_001, 1, { width: 1, height: 1, sourceTooLarge: true }],
])('%d × %d at %d dots a point', (width, height, ratio, size) => {
  expect(conversationShareSvgRenderSize({ width, height }, ratio)).toMatchObject(size)
})
