/*
 * Checks how pictures in a markdown text get their address, title and drawn size, and how parsed
 * blocks are grouped for selection or split at pictures. The tests on collecting, grouping and
 * splitting run real text through the parser first, so a change in the parser can fail them too.
 * The address table compares whole strings, which makes the order of the query members part of
 * what is tested. Two tests let a text grow: one looks at the identity of unchanged groups, the
 * other compares each stage with a parse of the same text at once.
 */
import { expect, test } from 'vitest'
import { appendMobileMarkdown, parseMobileMarkdown, parseMobileMarkdownIncremental } from './markdown-document'
import {
  collectMobileMarkdownImages,
  mobileMarkdownImageAltChipText,
  mobileMarkdownImageTitle,
  mobileMarkdownImageUrlForWorkdir,
  mobileMarkdownInlineImageSize,
  mobileMarkdownManagedImagePreviewUrl,
} from './markdown-images'
import { mobileMarkdownPreviewText } from './markdown-plain-text'
import { splitAtPictures } from './picture-parts'
import { groupMobileMarkdownSelectableBlocks, type TextRunOptions } from './text-runs'

type Place = Parameters<typeof mobileMarkdownImageUrlForWorkdir>
/**
 * The members a remote picture adds to its query, already encoded and in the order in which the
 * code appends them.
 */
const REMOTE = '&sessionId=s1&remoteHostId=h1&workdir=%2Fw'

// A row holds the arguments, the address to load from and the preview address. A remote host
// without a session gives null for both. "../a.png" can be loaded but has no preview, because it
// leads out of "/w". In an address that is already complete the old "v" is replaced and the
// "sessionId" dropped, as no remote host is given.
test.each<[Place, string | null, string | null]>([
  [
    ['img/a.png', '/w', 'k1'],
    'zqt-file://open?path=%2Fw%2Fimg%2Fa.png&v=k1',
    'zqt-file://open?path=%2Fw%2Fimg%2Fa.png&v=k1&baseDir=%2Fw',
  ],
  [
    ['img/a.png', '/w', 'k1', 'h1', 's1'],
    `zqt-file://open?path=%2Fw%2Fimg%2Fa.png${REMOTE}&v=k1`,
    `zqt-file://open?path=%2Fw%2Fimg%2Fa.png${REMOTE}&v=k1&baseDir=%2Fw`,
  ],
  [['img/a.png', '/w', 'k1', 'h1'], null, null],
  [['img/a.png'], null, null],
  [['notes', '/w'], null, null],
  [['../a.png', '/w'], 'zqt-file://open?path=%2Fw%2F..%2Fa.png', null],
  [['zqt-file://open', '/w'], null, null],
  [['zqt-file://open?path=%2Fa.png&v=old&sessionId=x', null, 'k2'], 'zqt-file://open?path=%2Fa.png&v=k2', null],
  [['ZQT-IMAGE://A'], 'zqt-image://A', 'zqt-image://A'],
  [['HTTPS://a.b/c'], 'https://a.b/c', null],
])('the picture %j is loaded from %s', (place, url, previewUrl) => {
  expect(mobileMarkdownImageUrlForWorkdir(...place)).toBe(url)
  expect(mobileMarkdownManagedImagePreviewUrl(...place)).toBe(previewUrl)
})

test('titles and chips are short and readable', () => {
  expect(mobileMarkdownImageTitle('x', '  Chart ')).toBe('Chart')
  // The query is cut off before the name is decoded, a broken escape leaves the name as written,
  // and an address that ends in a slash has no name and gets the fallback.
  expect(['a/a%20b.png?x=1', 'a/bad%E0.png', 'a/'].map((url) => mobileMarkdownImageTitle(url))).toEqual([
    'a b.png',
    'bad%E0.png',
    'Image',
  ])
  // The limit of 256 includes the ellipsis, so 255 letters remain.
  expect(mobileMarkdownImageAltChipText('a'.repeat(300))).toBe(`${'a'.repeat(255)}…`)
  // The emoji fills units 254 and 255. A cut after 255 units would leave half of it, so it goes as
  // a whole.
  expect(mobileMarkdownImageAltChipText(`${'a'.repeat(254)}😀${'b'.repeat(9)}`)).toBe(`${'a'.repeat(254)}…`)
})

// With both sides known the proportions are kept, as in 220 * 200 / 400 = 110. The last row shows
// the exception: a height of 1000 is cut to 220 while the width stays 100.
test.each([
  [{ width: 400, height: 200 }, [220, 110]],
  [{ width: 100 }, [100, 75]],
  [{ height: 500 }, [150, 220]],
  [{}, [150, 113]],
  [{ width: 100, height: 1000 }, [100, 220]],
])('a picture of %j is drawn in %j', (image, size) => {
  expect(Object.values(mobileMarkdownInlineImageSize(image))).toEqual(size)
})

test('pictures are collected from everywhere in a text', () => {
  // The fence at the end is never closed and still counts as code, so "e" is not among the
  // pictures.
  const text = '# ![a](a/a.png)\n> ![b](a/b.png)\n\n|![c](a/c.png)|\n|-|\n|x ![d](a/d.png)|\n```\n![e](a/e.png)'
  expect(collectMobileMarkdownImages(text).map(({ alt }) => alt)).toEqual(['a', 'b', 'c', 'd'])
  expect(mobileMarkdownPreviewText('a\n```\nx\n\ny\n```')).toBe('a x y')
})

/**
 * Writes each group as a short string: the block type for a block that stands alone, else the
 * texts of its blocks joined by "+". Pictures have no "text" and add nothing.
 */
const runs = (text: string, options: TextRunOptions) =>
  groupMobileMarkdownSelectableBlocks(parseMobileMarkdown(text), options).map((group) =>
    group.type === 'single'
      ? group.block.type
      : group.blocks
          .map(({ inlines }) => inlines.map((inline) => ('text' in inline ? inline.text : '')).join(''))
          .join('+'),
  )

test('neighbouring texts are selected together, up to a limit', () => {
  expect(runs('a\n\n# b\n- c\n> d\n\ne\n\n![f](https://x.y/f.png)', {})).toEqual([
    'a+b+c',
    'blockquote',
    'e',
    'paragraph',
  ])
  expect(runs('a\n\nb\n\nc', { maxTextRunBlocks: 2 })).toEqual(['a+b', 'c'])
  expect(runs('x'.repeat(25), { maxTextRunUtf16Length: 10 })).toEqual(['x'.repeat(10), 'x'.repeat(10), 'x'.repeat(5)])
  // A list item gets only 8 characters into its first piece where the paragraph above gets 10; the
  // other 4 follow in the next piece.
  expect(runs(`- ${'x'.repeat(12)}`, { maxTextRunUtf16Length: 10 })).toEqual(['x'.repeat(8), 'x'.repeat(4)])
  // The emoji would fill units 9 and 10 and so pass the limit of 10. The cut comes before it, not
  // through it.
  expect(runs('123456789😀x', { maxTextRunUtf16Length: 10 })).toEqual(['123456789', '😀x'])
  const pieces = groupMobileMarkdownSelectableBlocks(parseMobileMarkdown('x'.repeat(15)), { maxTextRunUtf16Length: 10 })
  // The first piece keeps the plain key, and later ones add their split number to it.
  expect(pieces).toMatchObject([{ key: 'run:p:1:0' }, { key: 'run:p:1:0:split:1', textRunContinuation: true }])
})

test('what did not change while a text grew need not be drawn again', () => {
  const options = { maxTextRunUtf16Length: 10 }
  const first = parseMobileMarkdownIncremental(`${'x'.repeat(25)}\n\n> a\n\nb`)
  const groups = groupMobileMarkdownSelectableBlocks(first.blocks, options)
  const grown = groupMobileMarkdownSelectableBlocks(appendMobileMarkdown(first, 'c').blocks, options)
  // Compares by identity, since an equal copy would still be drawn again. The 25 letters make
  // three groups, the quote is the fourth, and only "b", which became "bc", is new.
  expect(grown.map((group, index) => group === groups[index])).toEqual([true, true, true, true, false])
})

test('a text that grows is grouped at each moment like one that is read at once', () => {
  // Holds constructs that change their meaning while they arrive: "**" without its end, a picture
  // still being written, and "j", which the line of "=" below it affects only later.
  const text = `# a\n\nbb ccc\n- d\n- ![e](https://x.y/e.png)\n\n> f\n\n${'g **h** '.repeat(9)}\n\ni\n\n---\nj\n===\nk`
  const options = { maxTextRunBlocks: 3, maxTextRunUtf16Length: 12, maxTextRunInlineFragments: 4 }
  let document = parseMobileMarkdownIncremental('')
  for (let end = 1; end <= text.length; end++) {
    document = parseMobileMarkdownIncremental(text.slice(0, end), document)
    const atOnce = groupMobileMarkdownSelectableBlocks(parseMobileMarkdown(text.slice(0, end)), options)
    // The second argument is the message of a failure, so it names the beginning of the text that
    // went wrong.
    expect(groupMobileMarkdownSelectableBlocks(document.blocks, options), text.slice(0, end)).toEqual(atOnce)
  }
})

test('pictures part a text, and one that cannot be shown stays among the words', () => {
  const [block] = parseMobileMarkdown('Here it is:\n![a](https://a.b/c.png)\n**Fine**, see ![b](b.png) too')
  const parts = splitAtPictures(block && 'inlines' in block ? block.inlines : [], ({ url }) => url.startsWith('https'))
  // The 4 are the strong word, the text after it, picture "b" and the last text. The line break
  // beside picture "a" is in neither part.
  expect(parts.map((part) => (part.kind === 'picture' ? part.image.alt : part.inlines.length))).toEqual([1, 'a', 4])
  expect(parts[0]).toEqual({ kind: 'text', inlines: [{ type: 'text', text: 'Here it is:' }] })
})
