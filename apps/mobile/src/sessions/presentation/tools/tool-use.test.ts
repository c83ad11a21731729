/*
 * Checks how calls are paired with results, how message content becomes plain text, and how tool
 * names and inputs are read into descriptors. The pairing tests build small lists of rows and
 * compare, for each call, its text and whether it has a result.
 */
import { messageContentToPreview } from 'tamber-shared/conversation/message-text'
import { describeToolUse } from 'tamber-shared/tool-calls/tool-descriptor'
import { parseMessageToolUse } from 'tamber-shared/tool-calls/tool-use'
import { expect, test } from 'vitest'
import { buildMessageToolResultPairing } from './tool-result-pairing'

/**
 * A call carries its tool use id inside the content, while a result carries it on the row itself.
 */
const call = (id: string, toolUseId: string | undefined, toolName = 'Bash') => ({
  ...{ id, role: 'tool_use', createdAt: '1' },
  content: { toolUseId, toolName, input: {} },
})
const result = (content: unknown, toolUseId?: string, createdAt = '2') => ({
  ...{ id: `r${toolUseId}`, role: 'tool_result', createdAt, toolUseId, content },
})
/**
 * Gives one pair of text and settled flag per call, in the order of the rows.
 */
function resultsOf(rows: Parameters<typeof buildMessageToolResultPairing>[0]) {
  const pairing = buildMessageToolResultPairing(rows)
  return rows
    .filter(({ role }) => role === 'tool_use')
    .map((row) => {
      const parsed = parseMessageToolUse(row)
      return [pairing.resultContentFor(row, parsed), pairing.hasResultFor(row, parsed)]
    })
}

test('calls find their results by id, and by place only where no other call owns the result', () => {
  // Call `b` has no id and is followed by a result without one, so place joins them. Call `a` has
  // no result next to it and finds its own by id.
  expect(resultsOf([call('a', 'u1'), call('b', undefined), result('B'), result('A', 'u1')])).toEqual([
    ...[['A', true]],
    ...[['B', true]],
  ])
  // Two calls side by side, the second answers first and the first is stopped.
  expect(resultsOf([call('b', 'u2'), call('a', 'u1'), result('B', 'u2')])).toEqual([
    ...[['B', true]],
    ...[[undefined, false]],
  ])
  // No call owns the id `gone`, so the result's place decides.
  expect(resultsOf([call('a', 'u1'), result('late', 'gone')])).toEqual([['late', true]])
  // Of two results with the same id, the later text wins.
  expect(resultsOf([call('a', 'u1'), result('1', 'u1'), result('2', 'u1')])).toEqual([['2', true]])
})

test('an acknowledgement between a team’s agents settles its call without a text', () => {
  const sent = call('a', 'u1', 'mcp__brume_worker_bridge__send_to_lead')
  // A hidden text still settles the call, so the pair is undefined and true. The refusal with `ok:
  // false` is kept as text.
  expect(resultsOf([sent, result('{"ok":true,"message":" "}', 'u1')])).toEqual([[undefined, true]])
  expect(resultsOf([sent, result('{"ok":false}', 'u1')])).toEqual([['{"ok":false}', true]])
})

test('any content has a plain text', () => {
  // The empty text and the null leave no line, while the record is printed as indented JSON.
  expect(messageContentToPreview([{ type: 'text', text: 'a' }, '', { x: 1 }, 42, null])).toBe('a\n{\n  "x": 1\n}\n42')
  let nested: unknown = 'deep'
  // A plain recursive walk would overflow the stack at this depth; the test asks only that nothing
  // is thrown.
  for (let depth = 0; depth < 50_000; depth += 1) nested = [nested]
  expect(() => messageContentToPreview(nested)).not.toThrow()
})

// Malformed names and inputs fall back to the generic kind, as `mcp__x__` does with no tool after
// the server. The name `constructor` would be found on an object's prototype, so it guards against
// lookups in plain objects. Its detail is cut to 77 characters and three dots, 80 in all.
test.each([
  [
    'mcp__github__create_issue',
    { title: 'x' },
    { kind: 'mcp', server: 'github', toolLabel: 'create issue', detail: 'x' },
  ],
  ['mcp__a__b__c', null, { kind: 'mcp', server: 'a', tool: 'b__c' }],
  ['mcp__x__', null, { kind: 'generic', toolName: 'mcp__x__' }],
  ['dynamic:t', null, { kind: 'dynamic', tool: 't' }],
  ['dynamic:a:', null, { kind: 'generic' }],
  ['collab:', null, { kind: 'generic' }],
  [
    'zephyn_mcp_call_tool',
    { server: 'fs', tool: 'read', args: { path: '/a' } },
    { toolName: 'mcp:fs:read', detail: '/a' },
  ],
  [
    'zephyn_mcp_call_tool',
    { server: 'fs', tool: 'read', args: [] },
    { kind: 'generic', toolName: 'zephyn_mcp_call_tool' },
  ],
  [
    'mcp:img:make',
    { out_path: '/o.png', from: '/i.png', long: 'x'.repeat(600) },
    { createdPath: '/o.png', sourceCandidates: ['/i.png'] },
  ],
  ['Bash', { command: 'ls src', description: 'List' }, { kind: 'command', command: 'ls src', description: 'List' }],
  ['Bash', ['ls'], { kind: 'command', command: '' }],
  [
    'exec',
    { command: "bash -lc 'cat a.ts'", displayCommand: ' ' },
    { command: 'cat a.ts', intent: { action: 'read', target: 'a.ts', path: 'a.ts' } },
  ],
  ['Read', { path: 'C:\\src\\a.ts' }, { kind: 'file', action: 'read', fileName: 'a.ts' }],
  ['Read', {}, { kind: 'generic', toolName: 'Read' }],
  [
    'file_change',
    { changes: [{ path: 'a/x', diff: '', kind: { type: 'update', move_path: 'b/y' } }] },
    { changes: [{ action: 'move', path: 'a/x', fileName: 'x', movePath: 'b/y', moveFileName: 'y', diff: '' }] },
  ],
  ['file_change', { changes: [{ path: 'a', kind: { type: 'add' } }] }, { kind: 'generic' }],
  ['constructor', { prompt: 'p'.repeat(100) }, { kind: 'generic', detail: `${'p'.repeat(77)}...` }],
])('%s with %j', (toolName, input, descriptor) => {
  // Only the listed fields are compared, so a descriptor may hold more than a row names.
  expect(describeToolUse(toolName, input)).toMatchObject(descriptor)
})
