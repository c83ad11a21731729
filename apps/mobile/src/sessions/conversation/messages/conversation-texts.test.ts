/*
 * Checks the texts, pictures and plugin lists that are derived from the messages of a
 * conversation. Most cases build raw rows with `row` and compare the result with literal values.
 * The gallery test goes the longer way: rows become render items, these become a gallery, and the
 * lightbox is then asked about payloads of that gallery.
 */
import { expect, test } from 'vitest'
import { getMobileAutoResumePresentation, summarizeMobileInterruption } from '../errors/auto-resume'
import { buildMobileMessageRenderItems } from '../items/mobile-render-items'
import { collectCompanionPluginInvocations, companionPluginSourceMessages } from '../work/plugin-invocations'
import { isProductTurnCompletionTailEvent, isTurnContinuationBoundaryEvent } from '../work/turn-events'
import { collectMobileMessageGalleryImages, pendingSendGalleryImage } from './gallery-images'
import { galleryImageIndexForPayload, lightboxImagesForPayload } from './lightbox'
import {
  mobileSessionMessageDisplayText,
  sentSessionMessageChipLabel,
  splitAnchoredSessionMessageLinks,
} from './message-display-text'

/**
 * The id doubles as the creation time, and `more` is spread last, so it can add fields or replace
 * any of the others.
 */
const row = (id: string, role: string, content: unknown, more = {}) => ({ id, role, content, createdAt: id, ...more })

// The prefix goes and the first sentence stays, but the dot in `v1.5` ends no sentence. A hundred
// letters become 71 and an ellipsis, 72 in all. The redacted value takes its full stop with it, so
// `Sorry` is kept.
test.each([
  ['API Error: Busy now. Try later.', 'Busy now.'],
  ['Needs v1.5 of the tool', 'Needs v1.5 of the tool'],
  ['x'.repeat(100), `${'x'.repeat(71)}…`],
  ['Rejected token=abc. Sorry', 'Rejected token=[REDACTED] Sorry'],
  [' ', undefined],
])('%s is told as %s', (text, summary) => {
  expect(summarizeMobileInterruption(text)).toBe(summary)
})

// An outcome of `failed` wins over `live`, and a pending switch for `auth` makes a separator in
// spite of the error. An error while running reads as live, but running alone does not.
test.each([
  [{}, true, 'separator'],
  [{ live: true }, false, 'live'],
  [{ reason: 'usage-limit-reset', attempt: 2, maxAttempts: 3 }, false, 'neutral'],
  [{ error: 'x' }, true, 'live'],
  [{ error: 'x', outcome: 'failed', live: true }, true, 'failed'],
  [{ error: 'x', groupSwitchPending: { cause: 'auth' } }, false, 'separator'],
])('a resume with %j (running: %s) is %s', (data, inFlight, state) => {
  expect(getMobileAutoResumePresentation(data, inFlight).state).toBe(state)
})

test('the end of a turn is not that of its continuations', () => {
  const done = { type: 'done' }
  // Zero is a valid continuation id, so a check for truthiness would break the first case.
  expect([0, -1, 1.5].map((id) => isTurnContinuationBoundaryEvent({ ...done, turnContinuationId: id }))).toEqual([
    ...[true, false, false],
  ])
  const status = { type: 'status', data: { isRunning: false, status: 'Done' } }
  expect(isProductTurnCompletionTailEvent(status)).toBe(true)
  expect(isProductTurnCompletionTailEvent({ ...status, turnScope: 'background' })).toBe(false)
})

test('a message is named by what was typed, else by its files', () => {
  const text = (content: object) => mobileSessionMessageDisplayText(row('1', 'user', JSON.stringify(content)))
  const quote = '> <!-- zephyn-composer-quote -->\n> quoted'
  expect(text({ text: `${quote}\n\nMine`, quotesEncoded: true })).toBe('Mine')
  // The quote does not count as typed text. Images are named before files, although the files come
  // first in the input, and a path is cut to its last part.
  expect(
    text({ text: quote, quotesEncoded: true, files: [{ path: 'a/b.pdf' }], images: [{ url: 'x', name: 'a.png' }] }),
  ).toBe('a.png · b.pdf')
  expect(text({ text: quote, quotesEncoded: true })).toBeNull()
})

// Length is counted in visible characters: 24 flags fit, while 25 become 23 and an ellipsis. A
// flag takes several code units, and the family is joined from several emoji, so a cut by units
// could split them.
test.each([
  ['**bold `code` here**', 'bold code here'],
  ['![a cat](zqt-image://1)', 'a cat'],
  ['zqt-image://1', ''],
  ['🇫🇷'.repeat(24), '🇫🇷'.repeat(24)],
  ['🇫🇷'.repeat(25), `${'🇫🇷'.repeat(23)}…`],
  ['👩‍👩‍👧'.repeat(25), `${'👩‍👩‍👧'.repeat(23)}…`],
])('the chip of %s reads %s', (text, label) => {
  expect(sentSessionMessageChipLabel(text)).toBe(label)
})

test('a picture whose data stand in the text reads as its name, however large it is', () => {
  expect(sentSessionMessageChipLabel(`![a cat](data:image/png;base64,${'A'.repeat(9_000)})`)).toBe('a cat')
})

test('a text is cut at the links to single messages', () => {
  const link = 'zephyn://session/s%2E1?message=m1'
  // The comma after the link stays outside it, `%2E` in the session id is decoded to a dot, and a
  // session link that names no message remains plain text.
  expect(splitAnchoredSessionMessageLinks(`see ${link}, and zephyn://session/other`)).toEqual([
    { kind: 'text', text: 'see ' },
    { kind: 'message-link', url: link, sessionId: 's.1', messageClientId: 'm1' },
    { kind: 'text', text: ', and zephyn://session/other' },
  ])
  expect(splitAnchoredSessionMessageLinks('')).toEqual([{ kind: 'text', text: '' }])
})

test('a gallery shows each picture of a row once', () => {
  // The entry without an address yields no picture and takes no index: the picture named `2` is
  // asked about with index 1.
  const images = [{ url: 'https://a.example/1.png', name: '1' }, {}, { url: 'zqt-image://2', name: '2' }]
  const items = buildMobileMessageRenderItems([
    row('1', 'user', { text: '![again](https://a.example/1.png)', images }),
    row('2', 'assistant', '![again](https://a.example/1.png)'),
  ])
  const asked: (string | number)[][] = []
  const gallery = collectMobileMessageGalleryImages(items, {}, (clientId, index, name) => {
    asked.push([clientId, index, name])
    return name === '2' ? { attachmentId: 'x' } : null
  })
  // The Markdown picture of the first row repeats an address of that row and is dropped. The
  // second row shows the same address again, because repeats are judged row by row.
  expect(gallery.map(({ key }) => key)).toEqual([...['message-1:attachment:0', '1-attachment:x', 'message-2:mdimg:0']])
  expect(asked).toEqual([
    ['1', 0, '1'],
    ['1', 1, '2'],
  ])
  const [first, sent] = gallery
  if (!first || !sent) throw new Error('nothing collected')
  expect(galleryImageIndexForPayload(gallery, sent.payload)).toBe(1)
  // Without a group key the lightbox holds just the picture asked for; with one it holds both
  // pictures of that row.
  expect(lightboxImagesForPayload(gallery, first.payload)).toHaveLength(1)
  expect(lightboxImagesForPayload(gallery, first.payload, { groupKey: 'message-1' })).toHaveLength(2)
  // An empty gallery gives nothing for a group, but a lone payload still opens by itself.
  expect(lightboxImagesForPayload([], sent.payload, { groupKey: 'message-1' })).toEqual([])
  expect(lightboxImagesForPayload([], first.payload)).toMatchObject([{ key: 'lightbox:payload' }])
})

test('a picture on its way is shown from the phone', () => {
  const thumb = { key: 'k', uri: 'content://1', ossRef: 'zephyn-attach-oss://x' }
  // An undefined preview lets the phone's copy be looked up; null says that there is none, and the
  // `ossRef` used here cannot be shown directly.
  expect(pendingSendGalleryImage(thumb, undefined, 0)).toMatchObject({ url: 'content://1', previewUri: 'content://1' })
  expect(pendingSendGalleryImage(thumb, null, 0)).toBeNull()
})

test('a turn names the plugins that it used', () => {
  const call = (id: string, tool: string, input: object, more = {}) =>
    row(id, 'tool_use', { toolUseId: `u${id}`, toolName: `mcp:x:${tool}`, input: { wisp_id: 'w', ...input } }, more)
  const result = (id: string, content: unknown) => row(`r${id}`, 'tool_result', content, { toolUseId: `u${id}` })
  const wrap = (text: string) => JSON.stringify({ content: [{ type: 'text', text }] })
  const info = JSON.stringify({ ok: true, wisp: { id: 'w', name: 'Weather', more: 'x' } })
  // Call 0 comes before the user's message and so belongs to no turn of `c1`. Row 4 steers the
  // running turn instead of starting another, which keeps call 5 in it. Calls 6 and 7 use a tool
  // `no` that must not be listed: one is for a grant alone, the other has a parent.
  const plugins = (description: string) =>
    collectCompanionPluginInvocations([
      call('0', 'wisp_call', {}),
      row('1', 'user', 'hi', { clientId: 'c1' }),
      ...[call('2', 'wisp_info', {}), result('2', description)],
      ...[call('3', 'wisp_call', { tool: 'now' }), result('3', 'ok')],
      row('4', 'user', 'and', { agentMeta: { delivery: 'steer' } }),
      call('5', 'wisp_call', { tool: 'now' }),
      call('6', 'wisp_call', { grant_only: true, tool: 'no' }),
      call('7', 'wisp_call', { tool: 'no' }, { agentMeta: { parentUuid: 'u' } }),
    ]).get('c1')
  // `now` was called twice and is listed once; call 5 has no result, so calls are pending.
  expect(plugins(wrap(wrap(info)))).toEqual([{ id: 'w', name: 'Weather', tools: ['now'], hasPendingCalls: true }])
  // Cutting five characters leaves invalid JSON, from which the name is still read. At three
  // wrappings it is no longer found, and the id stands in for it.
  expect(plugins(info.slice(0, -5))?.[0]?.name).toBe('Weather')
  expect(plugins(wrap(wrap(wrap(info))))?.[0]?.name).toBe('w')
  const reduced = companionPluginSourceMessages([
    call('1', 'a', {}),
    row('2', 'assistant', 'x'),
    row('3', 'assistant', 'y'),
  ])
  // The tool call stays, while the two assistant rows after it shrink to one.
  expect(reduced.map(({ id }) => id)).toEqual(['1', ''])
})
