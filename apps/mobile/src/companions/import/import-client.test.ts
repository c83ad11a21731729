/*
 * Runs the import client against canned answers keyed by read id, with no computer behind it.
 * `clientOf` wraps each answer in a block list that starts with an unrelated block, so the client
 * has to find its own. The cases cover joining a reply from pieces, refusing malformed replies,
 * cutting a long selection for sending, and the order of calls that `start` needs.
 */
import { COMPANION_IMPORT_CHUNK_LENGTH as FULL } from 'tamber-shared/companion-import'
import { expect, test } from 'vitest'
import { remoteCompanionImportApi } from './import-client'
import { companionImportSubmissions } from './import-submission'

type Data = Record<string, unknown>
const clientOf = (answers: Record<string, Data | undefined>, submit = async () => undefined) =>
  remoteCompanionImportApi(
    async (readId) => ({ blocks: [{ primitive: 'other' }, { primitive: 'companion-import', data: answers[readId] }] }),
    submit,
  )

/**
 * The name alone fills a whole piece, so the JSON around it spills over into a second one.
 */
const text = JSON.stringify({ sources: [{ id: 'a', name: 'x'.repeat(FULL), kind: 'hermes' }] })
const chunk = (offset: number, more: Data = {}) => ({
  chunk: { id: 'c', offset, total: text.length, text: text.slice(offset, offset + FULL), ...more },
})

test('a long answer is put together from its pieces', async () => {
  const [source] = await clientOf({ sources: chunk(0), [`chunk:c:${FULL}`]: chunk(FULL) }).sources()
  expect(source?.name).toHaveLength(FULL)
})

// Each row breaks one rule of the joining or of the record readers. The short piece has 5
// characters, so its successor is also offered under `chunk:c:5`: the refusal comes from the short
// length, not from a missing answer.
test.each<[string, Data, Data?]>([
  ['a piece of another answer', chunk(0), chunk(FULL, { id: 'd' })],
  ['another length', chunk(0), chunk(FULL, { total: text.length + 1 })],
  ['a gap', chunk(0), chunk(FULL, { offset: FULL + 1 })],
  ['a short piece in the middle', chunk(0, { text: 'short' }), chunk(5)],
  ['more than was announced', chunk(0), chunk(FULL, { text: 'x'.repeat(FULL) })],
  ['too long an answer', chunk(0, { total: 134_217_729 })],
  ['an empty piece', chunk(0, { text: '' })],
  ['a list in pieces', { chunk: { id: 'c', offset: 0, total: 2, text: '[]' } }],
  ['a source of an unknown kind', { sources: [{ id: 'a', name: 'A', kind: 'other' }] }],
])('refuses %s', async (_what, sources, next) => {
  const client = clientOf({ sources, [`chunk:c:${FULL}`]: next, 'chunk:c:5': next })
  await expect(client.sources()).rejects.toThrow('INVALID_IMPORT_RESPONSE')
})

test('a long selection goes out in pieces that make up the whole', () => {
  const submission = (name: string) => ({
    ...{ requestId: 'r', previewId: 'p', name, avatarImageBase64: '', entryIds: [] },
    ...{ takeover: false, deferSetup: true as const },
  })
  // What the name may take up before the JSON passes 8,192 characters. An `x` needs no escaping,
  // so each one adds exactly one character.
  const room = 8_192 - JSON.stringify(submission('')).length
  const fits = submission('x'.repeat(room))
  const tooLong = submission('x'.repeat(room + 1))
  expect(companionImportSubmissions(fits, true)).toEqual([fits])
  // Without the flag the submission stays in one part, whatever its length.
  expect(companionImportSubmissions(tooLong)).toEqual([tooLong])
  const pieces = companionImportSubmissions(tooLong, true).map(
    (part) => 'selectionChunk' in part && part.selectionChunk,
  )
  // 8,193 characters make a full piece of 8,192 and one holding just the closing brace.
  expect(pieces).toMatchObject([
    { id: 'r', offset: 0, total: 8_193 },
    { offset: 8_192, text: '}' },
  ])
})

test('an import starts only from a preview that was read, and with a receipt', async () => {
  const submission = { requestId: 'r', previewId: 'p' } as never
  const preview = { id: 'p', entries: [] }
  // The answer for `result:r` exists but holds no `result`, which reads as no receipt rather than
  // as a failure.
  const client = clientOf({ 'preview:a': { preview }, 'result:r': {} })
  await expect(client.start(submission)).rejects.toThrow('PREVIEW_EXPIRED')
  await client.preview('a')
  await expect(client.start(submission)).rejects.toThrow('IMPORT_RECEIPT_MISSING')
  await expect(clientOf({}).status('r')).rejects.toThrow('IMPORT_UNAVAILABLE')
})
