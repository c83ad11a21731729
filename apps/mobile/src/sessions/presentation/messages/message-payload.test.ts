/*
 * Pins down how payloads read to the user: diffs, one-line tool calls, media descriptions and
 * attachments. The cases lean on edges such as missing fields, rounding, inherited property names
 * and unusual addresses. They compare English wording, so they depend on the texts that the
 * localizer returns.
 */
import { expect, test } from 'vitest'
import { resolveAttachmentPreviewSource } from '../media/attachment-preview-source'
import { describeInlineImage, formatMediaActionButtonLabel } from '../media/payload-media'
import { summarizeMessagePayloadBody } from '../media/payload-summary'
import { formatDiffPayload } from '../tools/diff-payload'
import { buildPayloadToolDiff } from '../tools/tool-diff'
import { formatPayloadToolUseSummary } from '../tools/tool-use-summary'
import { buildAttachmentPayload, buildFilePayload, buildMediaPayload } from './message-payload'

test('a file edit reads as its lines', () => {
  const diff = buildPayloadToolDiff('Edit', { file_path: 'a', old_string: 'x\n', new_string: '' })
  expect(diff).toMatchObject({ insertions: 0, deletions: 1 })
  // The line break at the end of `x\n` shows as an extra empty `- ` line, yet the count stays at
  // one deletion.
  expect(diff && formatDiffPayload(diff)).toBe('a\n\n+0 / -1 lines\n\nEdit 1/1\n- x\n- ')
  // Edits that are not a list still give a diff, with no segments; null is for input without a
  // usable path, as below.
  expect(buildPayloadToolDiff('MultiEdit', { path: 'a', edits: 'x' })?.segments).toEqual([])
  expect(
    buildPayloadToolDiff('edit', { path: 'a', edits: [{ newText: '1' }, { oldText: '2' }] })?.segments,
  ).toMatchObject([
    ...[
      { label: 'Edit 1/2', oldString: '' },
      { label: 'Edit 2/2', newString: '' },
    ],
  ])
  for (const input of [null, [], {}]) expect(buildPayloadToolDiff('Edit', input)).toBeNull()
})

// An empty `file_path` gives way to `path`. A command of 61 characters is cut to 57 and three
// dots, 60 in all. `constructor` must be treated as an unknown tool, not found as an inherited
// property.
test.each([
  ['Read', { file_path: '', path: 'p' }, 'Read(p)'],
  ['Bash', { command: 'c'.repeat(61) }, `Bash(${'c'.repeat(57)}...)`],
  ['constructor', { path: 'p' }, 'constructor()'],
])('%s with %j in one line', (name, input, summary) => {
  expect(formatPayloadToolUseSummary(name, input)).toBe(summary)
})

test('media say how they can be seen', () => {
  const media = (url: string) => ({ kind: 'image' as const, url, previewable: true })
  expect(describeInlineImage(media(`data:image/png;base64,${'A'.repeat(2_046)}==`))).toBe(
    'Inline Image data · PNG · 1.5 KB',
  )
  // 1,398,000 characters are 1,048,500 bytes, about 1,023.9 KB; that rounds to 1024, so the text
  // moves on to MB.
  expect(describeInlineImage(media(`data:image/png,${'A'.repeat(1_398_000)}`))).toContain('1.0 MB')
  expect(describeInlineImage(media('data:image/svg+xml,<svg/>'))).toBeNull()
  expect(summarizeMessagePayloadBody(buildMediaPayload(media('zqt-image://1')))?.media).toMatchObject({
    ...{ directPreviewable: false, needsRemoteFetch: false, canDirectOpen: false },
  })
  // The last id has no `::` parts and is cut to 16 characters.
  const labels = ['x::JOB::upsample::2', 'x::JOB::reroll::0', 'x::JOB::constructor::1', 'a-rather-long-custom-id']
  expect(labels.map((customId) => formatMediaActionButtonLabel({ customId }))).toEqual([
    ...['U2', 'Reroll', 'constructor', 'a-rather-long-cu'],
  ])
})

test('an attachment opens as what it is', async () => {
  // Capitals and the codec parameter must not hide that this is a video, and the type is passed on
  // as given.
  const video = { kind: 'file', name: 'v', mimeType: 'Video/MP4; codecs=x', previewable: false }
  expect(buildAttachmentPayload({ ...video, path: 'zqt-file:///v.mp4' })).toMatchObject({
    media: { kind: 'video', mimeType: video.mimeType },
  })
  // The same type with a plain path stays a file, because the path is not a desktop media address.
  expect(buildAttachmentPayload({ ...video, path: '/v.mp4' })).toMatchObject({ kind: 'file', sourcePath: '/v.mp4' })
  // The stub hands back the address it is given, so the results show what the resolver asked for.
  const source = (path?: string) =>
    resolveAttachmentPreviewSource(buildFilePayload('f', path) as never, async ({ url }) => ({ url }))
  expect(await source('C:\\work\\a b.txt')).toEqual({ url: 'zqt-file://open?path=C%3A%5Cwork%5Ca%20b.txt' })
  expect(await source('zqt-file:///a')).toEqual({ url: 'zqt-file:///a' })
  await expect(source()).rejects.toMatchObject({ code: 'MEDIA_SOURCE_MISSING' })
})
