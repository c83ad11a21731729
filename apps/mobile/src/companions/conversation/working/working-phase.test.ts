/*
 * Feeds short message histories to the phase reader and checks the phase it ends on. The cases
 * cover where a turn begins, which rows count as work and how results are matched to their calls.
 */
import type { MessageRow } from 'tamber-shared/records'
import { expect, test } from 'vitest'
import { companionWorkingPhase } from './working-phase'

const row = (role: string, content: unknown = '', more: object = {}) =>
  ({ id: role, role, content, ...more }) as MessageRow
/**
 * The tool id stands both in the content and on the row. Extra fields come last, so a case can
 * mark the call as a subagent's.
 */
const call = (id: string, more: object = {}) =>
  row('tool_use', { toolName: 'Read', toolUseId: id, input: { file_path: 'a' } }, { toolUseId: id, ...more })
const result = (id: string) => row('tool_result', 'text', { toolUseId: id })

// Without a user row there is no turn to read, so even an answer gives "thinking". In the last
// case the call stands before the newest user row, so its late result finds no match and changes
// nothing.
test.each([
  ['nobody has written', [row('assistant', 'Hi')], 'thinking'],
  ['it reads', [row('user'), call('a')], 'reading-file'],
  ['it has read', [row('user'), call('a'), result('a')], 'reviewing-files'],
  ['it has said nothing yet', [row('user'), row('assistant', '  ')], 'thinking'],
  ['it speaks to itself', [row('user'), row('assistant', 'Hm', { agentMeta: { botPrivateReply: true } })], 'thinking'],
  ['it asks', [row('user'), row('assistant', 'Well'), row('ask_user')], null],
  ['a subagent reads', [row('user'), call('a', { agentMeta: { parentToolUseId: 'toolu_1' } })], 'thinking'],
  ['an earlier call ends late', [row('user'), call('a'), row('user'), result('a')], 'thinking'],
])('while %s', (_, rows, phase) => {
  expect(companionWorkingPhase(rows).phase).toBe(phase)
})
