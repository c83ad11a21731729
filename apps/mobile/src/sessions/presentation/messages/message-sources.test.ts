/*
 * Checks how message senders are read, cleaned and worded, along with the neighbouring labels,
 * forwarded requests and team cards. The tests are tables of input and exact output, so a change
 * of wording or precedence shows up here first. They call pure functions and share no state.
 */
import { expect, test } from 'vitest'
import { buildBrumeDispatchCard, classifyBrumeDispatchTool, parseBrumePersistedMessage } from '../work/brume-cards'
import { forwardedRequestDisplayText } from './forwarded-request'
import {
  messageSourceIdEntries,
  messageSourceSenderFromMeta,
  parseSourceSessionTarget,
  sanitizeSourceName,
} from './message-source'
import { isSourceDeviceRemoved, sourceDeviceDisplayName, sourceIdText } from './message-source-labels'
import { describeMessageSourceSender, formatSourceRef } from './message-source-notes'

test('a name from outside cannot break out of its place', () => {
  expect(sanitizeSourceName('a\u0000\n「b」')).toBe('a "b"')
  // The two sides of the limit: 80 letters pass untouched, and the 81st costs two letters, as the
  // ellipsis takes a place too.
  expect([sanitizeSourceName('x'.repeat(80)), sanitizeSourceName('x'.repeat(81))]).toEqual([
    ...['x'.repeat(80), `${'x'.repeat(79)}…`],
  ])
  expect(sanitizeSourceName(' \n')).toBeUndefined()
  // The name keeps its brackets in full width, while the id loses them together with its space.
  expect(formatSourceRef('a] (b', 'id', '「x) y')).toBe('「a］ （b」(id: xy)')
  expect(formatSourceRef(null, 'id', 'x')).toBe(' (id: x)')
})

// Each row gives metadata, the expected sender kind and the expected ids. The first shows that a
// plugin beats a session origin; the last two show that a bridge count of 2 hides the session
// while 1 keeps it.
test.each([
  [{ sourcePlugin: { pluginId: 'mcp-app:x' }, origin: { kind: 'session' } }, 'plugin', [{ kind: 'mcpApp', id: 'x' }]],
  [{ origin: { kind: 'session', senderSessionId: ' s ' } }, 'session', [{ kind: 'session', id: 's' }]],
  [{ sharedTaskAuthor: { memberId: ' ' } }, undefined, []],
  [{ origin: { kind: 'scheduler', scheduleId: 'hook:1' } }, undefined, []],
  [{ origin: { kind: 'scheduler', scheduleId: '1' } }, undefined, [{ kind: 'automation', id: '1' }]],
  [{ origin: { kind: 'brume', autoBridge: true, autoBridgeBatchCount: 2, senderSessionId: 's' } }, undefined, []],
  [
    { origin: { kind: 'brume', autoBridge: true, autoBridgeBatchCount: 1, senderSessionId: 's' } },
    undefined,
    [{ kind: 'session', id: 's' }],
  ],
])('%j was sent by a %s', (meta, kind, entries) => {
  expect(messageSourceSenderFromMeta(meta)?.kind).toBe(kind)
  expect(messageSourceIdEntries(meta)).toEqual(entries)
})

test('senders read in words', () => {
  expect(describeMessageSourceSender({ kind: 'session' })).toBe('由其他任务发送')
  expect(sourceIdText({ sourcePlugin: { pluginId: 'mcp-app:x' } })).toBe('MCP Server ID: x')
  // The names differ only in case and outer spaces, which counts as the same name, so the label
  // needs the first six characters of the id to tell them apart.
  const devices = [
    { deviceId: 'abcdefgh', name: 'Mac' },
    { deviceId: 'other', name: ' mac ' },
  ]
  expect(sourceDeviceDisplayName({ deviceId: 'abcdefgh' }, devices)).toBe('Mac (abcdef)')
  // An empty device list proves nothing, so it must not mark a device as removed.
  expect([isSourceDeviceRemoved('x', devices), isSourceDeviceRemoved('x', [])]).toEqual([true, false])
  expect(['::s', 'd::', 'd::s::t', 's'].map(parseSourceSessionTarget)).toEqual([
    ...[null, null, { deviceId: 'd', sessionId: 's::t' }, { sessionId: 's' }],
  ])
})

test('a forwarded request shows the words that were encoded, and nothing that only looks alike', () => {
  // The quoted words are JSON strings, so "\n" within them has to come out as a real line break.
  const request = (words: string) => `[来源] A\n用户原话：${words}\nAgent补充："c"`
  expect(forwardedRequestDisplayText(request('"a\\nb"'))).toBe('[来源] A\n\n用户原话：\n\na\nb\n\nAgent补充：\n\nc')
  const task = `[任务来源] T\n\n任务 ID： 1\n\n${request('"a"')}`
  expect(forwardedRequestDisplayText(task)).toMatch(/^\[任务来源\] T\n\n任务 ID： 1\n\n\[来源\] A\n\n用户原话：/)
  // These nearly match: an escaped slash that JSON encoding would not produce, an extra line feed
  // at the end, and a task heading with the wrong word. Each must come back unchanged.
  for (const other of [request('"a\\/b"'), `${request('"a"')}\n`, task.replace('任务来源', '来源'), 'hello'])
    expect(forwardedRequestDisplayText(other)).toBe(other)
})

test('what a team’s agents hand out and report reads as cards', () => {
  // A server prefix before the tool name is accepted, but longer names that merely contain a known
  // one are not.
  const names = ['mcp__x__create_workers', 'send_to_worker', 'recreate_worker', 'create_worker_now']
  expect(names.map(classifyBrumeDispatchTool)).toEqual(['create-batch', 'send', null, null])
  // The null entry still takes a line, numbered by its place in the list, and a blank task leaves
  // just the role.
  const workers = [{ label: 'A', initial_task: 'do' }, null, { role: 'R', initial_task: ' ' }]
  expect(buildBrumeDispatchCard('create_workers', { workers })?.body).toBe('A: do\nworker 2\nR')
  expect(buildBrumeDispatchCard('send_to_worker', { message: ' ', target_session_id: 's' })?.body).toBe('→ s')
  const report = (content: unknown) => parseBrumePersistedMessage(content, 'Worker')
  expect(report('{"brumeSource":"worker","content":" x "}')).toMatchObject({ variant: 'report', body: 'x' })
  // "constructor" is a name that plain objects inherit, so a careless table lookup would take it
  // for a known source.
  for (const other of ['[]', '{', 5, { brumeSource: 'constructor' }]) expect(report(other)).toBeNull()
})
