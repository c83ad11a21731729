/*
 * Pins down what is read out of a tool result's text: media, card ids, file names and failed image
 * deliveries, and also how process media are packed into a result and read back. Inputs are JSON
 * or prose, handed straight to the functions under test. Small helpers reduce media and files to
 * the fields that the expectations compare.
 */
import { absoluteToolFilePath, extractPayloadToolResultFiles } from 'tamber-shared/tool-calls/tool-result-files'
import {
  extractPayloadToolCardIds,
  extractPayloadToolResultMedia,
  extractPayloadTurnEndCardIds,
  readFailedImageDelivery,
} from 'tamber-shared/tool-calls/tool-result-payload'
import { expect, test } from 'vitest'
import { readToolProcessMedia, readToolProcessText, withToolProcessMedia } from '../media/process-media'

const BLOB = `zephyn-media://blobs/${'a'.repeat(64)}`
const media = (record: object) =>
  extractPayloadToolResultMedia(JSON.stringify(record)).map(({ kind, url }) => [kind, url])
const files = (text: string) => extractPayloadToolResultFiles(text).map(({ title }) => title)

test('media are read by the field that names them, each address once', () => {
  const actions = { provider: 'mivo', jobId: 'j', buttons: [{ customId: 'x', label: '' }, { customId: '' }, null] }
  const result = { zqt_image_url: 'zqt-image://a', zqt_media_produced: ['zqt-image://a', `${BLOB}.mp4`, `${BLOB}.glb`] }
  // The image address stands in two fields and comes out once, and the `.glb` address yields no
  // medium. Of the three buttons only the one with a filled `customId` stays, without its empty
  // label.
  expect(extractPayloadToolResultMedia(JSON.stringify({ ...result, _zqt_actions: actions }))).toEqual([
    {
      ...{ kind: 'image', url: 'zqt-image://a', previewable: false },
      actions: { provider: 'mivo', jobId: 'j', buttons: [{ customId: 'x' }] },
    },
    { kind: 'video', url: `${BLOB}.mp4`, previewable: false },
  ])
  // The field decides the kind, not the ending: an `.mp4` in an image field is still an image. The
  // `http` address and the number are dropped.
  expect(media({ zqt_image_url: `${BLOB}.mp4`, zqt_image_urls: ['http://x', 4] })).toEqual([['image', `${BLOB}.mp4`]])
  const audio = {
    zqt_audio_tracks: [{ zqt_audio_url: '', audioUrl: 'zqt-audio://1' }],
    zqt_audio_urls: ['zqt-audio://2'],
  }
  // Tracks win over the plain list, so the second address is left out here. An empty track gives
  // nothing, and then the list counts again.
  expect(media(audio)).toEqual([['audio', 'zqt-audio://1']])
  expect(media({ ...audio, zqt_audio_tracks: [{}] })).toEqual([['audio', 'zqt-audio://2']])
  // The inner flag of `false` holds although the outer one says `true`, and it hides the files
  // along with the media.
  const hidden = { ok: true, result: { ...result, _zqt_render_image: false }, _zqt_render_image: true }
  expect([media(hidden), files(JSON.stringify(hidden))]).toEqual([[], []])
})

test('cards are named by ids of a sane length', () => {
  const text = JSON.stringify({
    ok: true,
    result: { zqt_card_id: 'c', zqt_anchor_card_id: 'c', zqt_card_turn_end: true },
  })
  expect([extractPayloadToolCardIds(text), extractPayloadTurnEndCardIds(text)]).toEqual([['c'], ['c']])
  // An id of 129 characters is too long, so only the anchor's `d` is left. The turn end must be a
  // real `true`; the string does not count.
  const odd = JSON.stringify({ zqt_card_id: 'c'.repeat(129), zqt_anchor_card_id: 'd', zqt_card_turn_end: 'true' })
  expect([extractPayloadToolCardIds(odd), extractPayloadTurnEndCardIds(odd)]).toEqual([['d'], []])
})

// Addresses in prose or JSON name files, while the same addresses inside code, comments or triple
// quotes do not. A relative address gives no file either.
test.each([
  ['Saved zqt-file:///Users/me/out.png and zqt-file://open?path=%2Ftmp%2Fa.txt', ['out.png', 'a.txt']],
  ['The picture is "zqt-file:///a/b.png"', ['b.png']],
  ["Files: 'zqt-file:///a/1.png','zqt-file:///a/2.png'.", ['1.png', '2.png']],
  [JSON.stringify({ note: 'see zqt-file:///a/b.png' }), ['b.png']],
  [
    JSON.stringify({ zqt_media_produced: ['zqt-file://open?path=C%3A%5Cwork%5Cm.glb', `${BLOB}.glb`] }),
    ['m.glb', `${'a'.repeat(64)}.glb`],
  ],
  ['zqt-file://relative/a.png', []],
  ['const p = "zqt-file:///a/b.png";', []],
  ['// written to zqt-file:///a/b.png\n/* zqt-file:///c.png */', []],
  ['open("zqt-file:///a/b.png")', []],
  ['return `zqt-file:///a/b.png`', []],
  ["{ path: 'zqt-file:///a/b.png' }", []],
  ['ok ? "x" : "zqt-file:///a/b.png"', []],
  ['p = ["zqt-file:///a/1.png", "zqt-file:///a/2.png"]', []],
  ['x = """\nzqt-file:///a/b.png\n"""', []],
])('%s names the files %j', (text, titles) => {
  expect(files(text)).toEqual(titles)
})

// A stray `%` that is no valid escape leaves the path as written, and the `open` form needs an
// absolute path.
test.each([
  ['zqt-file:///home/ada/50%25%20off.txt', '/home/ada/50% off.txt'],
  ['zqt-file:///home/ada/50%.txt', '/home/ada/50%.txt'],
  ['zqt-file:///C:/work/a.txt', 'C:/work/a.txt'],
  ['zqt-file://open?path=%2Fhome%2Fa.txt&v=3', '/home/a.txt'],
  ['zqt-file://open?path=a.txt', null],
])('%s is the file %s', (url, path) => {
  expect(absoluteToolFilePath(url)).toBe(path)
})

test('a result with its process media stays within its size', () => {
  // Each `é😀` takes 2 + 4 = 6 bytes, so the text alone has 48,000 and must be cut. The inline
  // image, with 9,000 characters of data, is over the limit by itself and is counted as omitted.
  const image = { kind: 'image', url: 'https://example.org/a.png' } as const
  const cut = withToolProcessMedia('é😀'.repeat(8_000), [
    { kind: 'image', data: 'x'.repeat(9_000), mimeType: 'image/png' },
    image,
  ])
  expect(new TextEncoder().encode(cut).length).toBeLessThanOrEqual(8_192)
  // The lower bound shows that the cut uses nearly all of the room.
  expect(new TextEncoder().encode(cut).length).toBeGreaterThan(8_180)
  expect(JSON.parse(cut)).toMatchObject({ zephyn_process_media: [image], zephyn_process_media_omitted: 1 })
  // `encodeURIComponent` throws on a lone surrogate, so this fails if the cut splits an emoji in
  // half.
  expect(() => encodeURIComponent(readToolProcessText(cut))).not.toThrow()
  expect(readToolProcessMedia(cut)).toEqual([image])
  expect(readToolProcessText(withToolProcessMedia('done', []))).toBe('done')
  expect(readToolProcessText('{"a":1}')).toBe('{"a":1}')
})

test('a failed delivery is known by a whole id', () => {
  const delivery = (id: string) =>
    readFailedImageDelivery(JSON.stringify({ kind: 'generation', native_image_delivery: { state: 'failed', id } }))
  expect([delivery('a'.repeat(64)), delivery('A'.repeat(64))]).toEqual(['a'.repeat(64), null])
})
