/*
 * Checks that the attachment list and the text of a draft change together: a picture is put in,
 * hidden from the list, removed from both, and shown with its newest preview. The values are built
 * the way the form holds them, with the items as a JSON string.
 */
import { expect, test } from 'vitest'
import { insertMailImage, mailPreviewImages, removeMailAttachment, visibleMailAttachments } from './mail-pictures'

const FIELD = 'attachmentItems'
const fern = { key: 'fern', filename: 'fern & moss.png', mimeType: 'image/png' }
const valuesOf = (bodyHtml: string, ...items: object[]) => ({ bodyHtml, [FIELD]: JSON.stringify(items) })
const keys = (values: Record<string, string>) => visibleMailAttachments(values).map(({ key }) => key)

test('an attached picture moves into the text and out of the list, and goes from both when it is removed', () => {
  const before = valuesOf('<body><p>Hi</p></body>', fern, { key: 'bill', filename: 'bill.pdf' })
  // The item has no content id yet, so it gets the first free one, which the expected HTML shows
  // as `image-1`.
  const placed = insertMailImage(before, FIELD, 'fern')
  expect(placed.bodyHtml).toBe(
    '<body><p>Hi</p><p><img src="cid:image-1@zephyn.mail" alt="fern &amp; moss.png" style="max-width:100%;height:auto"></p></body>',
  )
  expect([keys(before), keys(placed)]).toEqual([['fern', 'bill'], ['bill']])
  expect(removeMailAttachment(placed, FIELD, 'fern').bodyHtml).toBe('<body><p>Hi</p><p></p></body>')
  // The picture's paragraph would add 103 characters and bring the text to 64,053, so the values
  // come back as they were.
  expect(insertMailImage(valuesOf('x'.repeat(63_950), fern), FIELD, 'fern').bodyHtml).toHaveLength(63_950)
})

test('names in brackets, and pictures that only a script mentions', () => {
  const named = { ...fern, contentId: '<fern@b>' }
  expect(keys(valuesOf('<img src="cid:fern@b">', named))).toEqual([])
  // Inside a script the tag is mere text to the parser; no picture is shown, and the file stays in
  // the list.
  expect(keys(valuesOf('<script><img src="cid:fern@b"></script>', named))).toEqual(['fern'])
  // The other picture has its address without quotes and must survive, as its id is a different
  // one.
  expect(
    removeMailAttachment(valuesOf('<img src=cid:moss@b><img src="cid:fern@b">', named), FIELD, 'fern').bodyHtml,
  ).toBe('<img src=cid:moss@b>')
})

test('a newer preview of a picture takes the place of the older', () => {
  const previewUrl = `zephyn-media://blobs/${'a'.repeat(64)}.png`
  const values = valuesOf('', { ...fern, contentId: 'fern@b', previewUrl })
  expect(mailPreviewImages(values, [{ cid: 'fern@b', url: 'old' }])).toEqual([{ cid: 'fern@b', url: previewUrl }])
})
