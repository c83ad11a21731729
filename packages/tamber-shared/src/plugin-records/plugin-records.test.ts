/*
 * Checks by example where the readers of plugin records draw their lines: which answers are small
 * and plain enough, where a readme's pictures are found, and which configuration and phone-page
 * records are refused. The functions are called directly on literal values, with no state shared
 * between tests. Refusal shows as false or null, so the expectations compare return values and
 * expect no throw.
 */
import { expect, test } from 'vitest'
import { isBoundedPluginResponse } from './bounded-answer.ts'
import { inlineWispReadmeReferenceImages, resolveWispReadmeAssetPath } from './readme.ts'
import { parsePluginConfigurationSummary } from './summary.ts'
import { parsePluginMobileDeclaration } from './surfaces.ts'

/**
 * Wraps 1 in the given number of arrays: nested(2) is [[1]].
 */
const nested = (depth: number): unknown => (depth === 0 ? 1 : [nested(depth - 1)])
test.each([
  [{ a: [1, null, 'x', false] }, true],
  [nested(24), true],
  [nested(25), false],
  [Array(49_999).fill(0), true],
  [Array(50_000).fill(0), false],
  ['x'.repeat(8_000_001), false],
  [JSON.parse('{"__proto__":1}'), false],
  [{ a: Number.NaN }, false],
])('an answer is plain data of a bounded size (%#)', (value, isBounded) =>
  expect(isBoundedPluginResponse(value)).toBe(isBounded),
)

// In the last row "b" is pushed and then popped by "..", which leaves a/logo.png.
test.each([
  ['docs/readme.md', 'logo%20a.png?raw=1', 'logo a.png'],
  ['docs/readme.md', '/docs/logo.png', 'logo.png'],
  ['docs/readme.md', '../logo.png', null],
  ['docs/readme.md', 'https://example.com/logo.png', null],
  ['readme.md', './a//b/../logo.png', 'a/logo.png'],
])('a picture of %s is found: %s', (readme, address, path) =>
  expect(resolveWispReadmeAssetPath(readme, address)).toBe(path),
)

test('pictures named elsewhere in a readme stand where they are shown', () =>
  expect(inlineWispReadmeReferenceImages('![Logo] ![It][ LOGO ] ![None][x]\n\n[logo]: <a.png> "Title"')).toContain(
    '![Logo](a.png) ![It](a.png) ![None][x]',
  ))

test('what a plugin wants to be told names each thing once', () => {
  const item = (id: string) => ({ id, label: id, kind: 'secret', state: 'missing' })
  const read = (items: unknown[], alternatives: unknown[] = []) =>
    parsePluginConfigurationSummary({ items, alternatives })
  expect(read([item('a'), item('b')], [['a', 'b']])).not.toBeNull()
  expect(read([item('a'), item('a')])).toBeNull()
  // A group of one leaves nothing to choose, and below, "c" names no item.
  expect(read([item('a'), item('b')], [['a']])).toBeNull()
  expect(read([item('a'), item('b')], [['a', 'c']])).toBeNull()
})

test('a plugin’s pages for phones lie in its own folder', () => {
  // The name is doubled on purpose: the result must hold it once.
  const channels = ['mail', 'mail']
  expect(parsePluginMobileDeclaration({ channels, panel: 'pages/index.html' })).toEqual({
    channels: ['mail'],
    panel: 'pages/index.html',
  })
  expect(parsePluginMobileDeclaration({ channels, panel: '../index.html' })).toBeNull()
  expect(parsePluginMobileDeclaration({ channels, panel: 'index.js' })).toBeNull()
})
