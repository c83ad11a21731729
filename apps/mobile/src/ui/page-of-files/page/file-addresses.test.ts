/*
 * Checks how addresses in documents and style sheets are turned into file paths and replaced, with
 * no aliases and queries dropped.
 */
import { expect, test } from 'vitest'
import { documentAddress, filePathOf, withCssAddresses } from './file-addresses'

// A lone "%" cannot be decoded, and that failure gives null too.
test.each([
  ['beds.json?v=2#top', 'site/data/beds.json'],
  ['../../%E8%83%A1.png', '胡.png'],
  ['/', 'index.html'],
  ['pages/', 'site/data/pages/index.html'],
  ['https://example.com/a.png', null],
  ['//thief.example/a.png', null],
  ['%', null],
])('%s within a document means %s', (address, path) => expect(filePathOf(address, 'site/data/a.html')).toBe(path))

test('a name with signs of its own survives being an address', () => {
  const name = 'odd #1?/100% ü.html'
  expect(filePathOf(documentAddress(name), '')).toBe(name)
})

// `url(#hole)` is not passed to `replace`, while `none` is and gets null; both keep their text.
// Replaced addresses come out in double quotes, however they were written.
test('pictures and sheets of a style sheet get other addresses', async () => {
  const css = '@import "a.css"; p { background: url( b.png ), url("c d.png"); mask: url(#hole) } q { src: url(none) }'
  const replace = async (address: string) => (address === 'none' ? null : `blob:${address}`)
  expect(await withCssAddresses(css, replace)).toBe(
    '@import "blob:a.css"; p { background: url("blob:b.png"), url("blob:c d.png"); mask: url(#hole) } q { src: url(none) }',
  )
})
