/*
 * Compares whole HTML strings with the Markdown they come from: escaping, nested marks, list rows,
 * links, code, formulas, tables and pictures. The second test passes prepared picture sources,
 * which switches images to another way of rendering.
 */
import { expect, test } from 'vitest'
import { i18n } from '@/i18n/i18n'
import { buildSelectableMarkdownFragmentHtml as html } from './selectable-html'

// Marks around mixed content are repeated for each piece, so bold text with code in it gives two
// strong elements. The last two rows differ by the shape of the picture: 500 / 100 = 5 lies beyond
// the limit of 4 and loses its height, while 400 / 100 = 4 keeps it.
test.each([
  ['it\'s "a" `b`', '<p>it&#39;s &quot;a&quot; <code>b</code></p>'],
  ['**a `b`**', '<p><strong>a </strong><strong><code>b</code></strong></p>'],
  ['# <b>', '<h1>&lt;b&gt;</h1>'],
  [
    '- [x] a\n- [ ] b\n1. c\n- d',
    ['✓', '□', '1.', '•']
      .map(
        (marker, index) =>
          `<div class="list-row"><span class="list-marker">${marker}</span><span class="list-text">${'abcd'[index]}</span></div>`,
      )
      .join(''),
  ],
  ['[a](https://x.y/`z) [b](src/c.ts)', '<p><a href="https://x.y/&#96;z">a</a> b</p>'],
  [
    'zephyn://session/s1 zephyn://session/s2',
    '<p><span class="zqt-session-chip">›&nbsp;Title</span> <span class="zqt-session-chip">›&nbsp;FALLBACK</span></p>',
  ],
  ['```mmd\nA\n```', '<pre><code data-mermaid-source="A">// mermaid\nA</code></pre>'],
  [
    '```ts\nlet a = "<"\n```',
    '<pre><code><span class="syn-keyword">let</span> a = <span class="syn-string">&quot;&lt;&quot;</span></code></pre>',
  ],
  ['$$\nx\n$$', '<div class="zqt-math-block" data-katex-display="1" data-latex="x"><pre>x</pre></div>'],
  ['|a|\n|-|\n|b|', '<table><thead><tr><th>a</th></tr></thead><tbody><tr><td>b</td></tr></tbody></table>'],
  ['![](a/b.png)', '<p><span class="zqt-image-chip" data-zqt-src="a/b.png" data-zqt-alt="">Image</span></p>'],
  [
    '<img src="https://a.b/c" width=100 height=500>',
    '<p><img src="https://a.b/c" data-zqt-src="https://a.b/c" alt="Image" width="100"></p>',
  ],
  [
    '<img src="https://a.b/c" width=100 height=400>',
    '<p><img src="https://a.b/c" data-zqt-src="https://a.b/c" alt="Image" width="100" height="400"></p>',
  ],
])('%j as HTML', (markdown, expected) => {
  // Only `s1` has a title. The link to `s2` shows the translated fallback, which is filled in here
  // so that the test holds in any language.
  expect(html(markdown, { sessionLinkTitles: new Map([['s1', 'Title']]) })).toBe(
    expected.replace('FALLBACK', i18n.t('message.renderer.sessionChipFallback')),
  )
})

test('only pictures that were read beforehand are shown', () => {
  // The second source is present but is no image data, and the third picture has no source at all;
  // both shrink to a chip with their alternative text.
  const imageSources = new Map([
    ['a/b.png', { uri: 'data:image/png;base64,AA' }],
    ['a/c.png', { uri: 'file:///c.png' }],
  ])
  expect(html('![b](a/b.png)![c](a/c.png)![d](https://x.y/d.png)', { imageSources })).toBe(
    '<p><img src="data:image/png;base64,AA" alt="b"><span class="zqt-image-chip">c</span><span class="zqt-image-chip">d</span></p>',
  )
})
