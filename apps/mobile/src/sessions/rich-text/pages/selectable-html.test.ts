import { expect, test } from 'vitest'
import { i18n } from '@/i18n/i18n'
import { CODE_HIGHLIGHT_LIMITS, tokenizeCode } from '../markdown/code-tokens'
import { buildSelectableMarkdownFragmentHtml as html } from './selectable-html'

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
  expect(html(markdown, { sessionLinkTitles: new Map([['s1', 'Title']]) })).toBe(
    expected.replace('FALLBACK', i18n.t('message.renderer.sessionChipFallback')),
  )
})

test('only pictures that were read beforehand are shown', () => {
  const imageSources = new Map([
    ['a/b.png', { uri: 'data:image/png;base64,AA' }],
    ['a/c.png', { uri: 'file:///c.png' }],
  ])
  expect(html('![b](a/b.png)![c](a/c.png)![d](https://x.y/d.png)', { imageSources })).toBe(
    '<p><img src="data:image/png;base64,AA" alt="b"><span class="zqt-image-chip">c</span><span class="zqt-image-chip">d</span></p>',
  )
})

test.each([
  ['ts', 'const a = b.c(0x1F) // d', 'keyword:const function:c number:0x1F comment:// d'],
  ['PY', "def f(x): # n\n  return 'a\\'b'", "keyword:def function:f comment:# n keyword:return string:'a\\'b'"],
  ['json', '{"a": [1, true, "b"]}', 'property:"a" number:1 keyword:true string:"b"'],
  ['sql', 'SELECT a -- b', 'keyword:SELECT comment:-- b'],
  ['css', '.a { color: red }', 'property:color'],
  ['html', '<a href="b">c</a>', 'keyword:a property:href string:"b" keyword:a'],
  ['constructor', 'x "y"', 'string:"y"'],
])('%s code has its colours', (language, code, tokens) => {
  const all = tokenizeCode(code, language)
  expect(all.flatMap(({ kind, text }) => (kind === 'plain' ? [] : [`${kind}:${text}`])).join(' ')).toBe(tokens)
  expect(all.map(({ text }) => text).join('')).toBe(code)
})

test('long code stays whole', () => {
  for (const code of ['"a" '.repeat(2_000), '"a" '.repeat(6_000)]) {
    const tokens = tokenizeCode(code, 'ts')
    expect(tokens.length).toBeLessThanOrEqual(CODE_HIGHLIGHT_LIMITS.maxTokens)
    expect(tokens.map(({ text }) => text).join('')).toBe(code)
  }
})
