/*
 * Feeds short texts to the inline parser and compares the complete list of inlines, so text that
 * should stay plain is checked as strictly as links, pictures and marks. The small builders below
 * keep the expected lists readable, and extra members such as "marks" or "bare" are spread onto
 * their results. A last test covers a text that starts within a comment.
 */
import { expect, test } from 'vitest'
import { parseMobileMarkdownInlines } from './markdown-inlines'

const text = (value: string) => ({ type: 'text', text: value })
/**
 * The address defaults to the label, as for links that are written out in the text.
 */
const link = (label: string, url = label) => ({ type: 'link', text: label, url })
const image = (alt: string, url: string) => ({ type: 'image', alt, url })
/**
 * 64 hexadecimal digits, the form of name used in the media addresses below.
 */
const HASH = 'a1'.repeat(32)

// Many rows come in pairs of what is read and what only looks like it. "$x+1$" is a formula, but
// "$5 to $10" stays text. Underscores within a word and stars between blanks mark nothing. A
// ".webm" media address becomes a video link, while the same name with ".png" is left as written.
// In "***a** b*" the emphasis reaches further than the strong part, so it comes first in "marks".
test.each([
  [
    '**a** *b* ~~c~~ __d__',
    [
      { type: 'strong', text: 'a' },
      text(' '),
      { type: 'emphasis', text: 'b' },
      text(' '),
      { type: 'strikethrough', text: 'c' },
      text(' '),
      { type: 'strong', text: 'd' },
    ],
  ],
  ['**重点：**后面', [{ type: 'strong', text: '重点：' }, text('后面')]],
  [
    '***a** b*',
    [
      { type: 'text', text: 'a', marks: ['emphasis', 'strong'] },
      { type: 'emphasis', text: ' b' },
    ],
  ],
  ['snake_case_name 2 * 3 * 4 ~5', [text('snake_case_name 2 * 3 * 4 ~5')]],
  [
    '**a `b` [c](https://d.e)**',
    [
      { type: 'strong', text: 'a ' },
      { type: 'code', text: 'b', marks: ['strong'] },
      { type: 'strong', text: ' ' },
      { ...link('c', 'https://d.e'), marks: ['strong'] },
    ],
  ],
  ['\\*a\\* `` ` `` \\\\', [text('*a* '), { type: 'code', text: '`' }, text(' \\')]],
  ['from $5 to $10, but $x+1$', [text('from $5 to $10, but '), { type: 'math', text: 'x+1' }]],
  ['a<br> b <https://c.d/>', [text('a\nb '), link('https://c.d/')]],
  [
    '[w](https://x.org/a_(b)) [doc](https://x.org/y.).',
    [link('w', 'https://x.org/a_(b)'), text(' '), link('doc', 'https://x.org/y'), text('.')],
  ],
  [
    '[`a.ts`](src/a.ts:12) [x](<my dir/b c.txt> "t")',
    [link('a.ts', 'src/a.ts:12'), text(' '), link('x', 'my dir/b c.txt')],
  ],
  ['[mail](mailto:a) [n](notes)', [text('[mail](mailto:a) [n](notes)')]],
  [
    `[v](zephyn-media://blobs/${HASH}.webm)`,
    [{ ...link('v', `zephyn-media://blobs/${HASH}.webm`), managedMediaKind: 'video' }],
  ],
  [`[v](zephyn-media://blobs/${HASH}.png)`, [text(`[v](zephyn-media://blobs/${HASH}.png)`)]],
  [
    '(see https://x.org/a_(b), **https://y.org/c_d**)',
    [
      text('(see '),
      link('https://x.org/a_(b)'),
      text(', '),
      { ...link('https://y.org/c_d'), marks: ['strong'] },
      text(')'),
    ],
  ],
  [
    '访问https://x.org查看 zephyn://session/s%2E1?message=m.',
    [text('访问'), link('https://x.org'), text('查看 '), link('zephyn://session/s%2E1?message=m'), text('.')],
  ],
  ['in src/a.txt:12, then', [text('in '), { ...link('src/a.txt:12'), bare: true }, text(', then')]],
  ["![a b](HTTPS://X.org/P 'title')", [image('a b', 'https://X.org/P')]],
  ['![x](<docs/a b.png>) ![n](notes)', [image('x', 'docs/a b.png'), text(' ![n](notes)')]],
  ['[![badge](https://x.org/b.svg)](https://x.org)', [image('badge', 'https://x.org/b.svg')]],
  ['a [[1]](https://x.y)\\\nb', [text('a '), link('[1]', 'https://x.y'), text('\nb')]],
  ['\\![x](https://x.org/a.png)', [text('!'), link('x', 'https://x.org/a.png')]],
  ['<b>![x](a/b.png)</b>', [text('<b>'), image('x', 'a/b.png'), text('</b>')]],
  ['<div>![x](a/b.png)</div>', [text('<div>![x]('), { ...link('a/b.png'), bare: true }, text(')</div>')]],
  [
    "<img SRC='https://x.org/a.png' width=120 height=x alt='a &amp; b'> <img src='a/b.png'>",
    [{ ...image('a & b', 'https://x.org/a.png'), width: 120 }, text(" <img src='a/b.png'>")],
  ],
  ["<span title='src/a.txt'> <!-- src/a.txt -->", [text("<span title='src/a.txt'> <!-- src/a.txt -->")]],
])('%j has its inlines', (source, inlines) => {
  // toEqual treats a missing member like an undefined one, so optional members need not be listed.
  expect(parseMobileMarkdownInlines(source)).toEqual(inlines)
})

test('a text that begins within a comment links nothing before its end', () => {
  // The flag stands for a comment opened earlier. The first path lies before "-->" and stays text,
  // while the second becomes a link.
  expect(parseMobileMarkdownInlines('src/a.txt --> src/b.txt', true)).toEqual([
    text('src/a.txt --> '),
    { ...link('src/b.txt'), bare: true },
  ])
})
