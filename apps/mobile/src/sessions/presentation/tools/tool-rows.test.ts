/*
 * Checks the text and status of single tool rows, which outputs count as failures, and the titles
 * of tool groups and plan cards. Raw tool names and inputs mostly pass through the shared
 * descriptor step first, so a change there can break these expectations too.
 */
import { describeToolUse } from 'tamber-shared/tool-calls/tool-descriptor'
import { isToolResultFailureLike } from 'tamber-shared/tool-calls/tool-failure'
import { expect, test } from 'vitest'
import { summarizeTodoCardPresentation, summarizeToolGroupPresentation } from '../work/panel-headers'
import { summarizeToolRowPresentation } from './tool-row'
import { formatToolRowText } from './tool-row-text'
import type { ToolRowWording } from './tool-row-wording'

/**
 * Echoes the requested verb in angle brackets, so the expectations show which word was asked for
 * and do not depend on a language.
 */
const wording: ToolRowWording = {
  verb: (verb) => `<${verb}>`,
  intentVerb: (action) => `<${action}>`,
  updateFilesLabel: (count) => `<${count} files>`,
}
const change = (type: string, path: string, move_path?: string) => ({ path, diff: '', kind: { type, move_path } })

// The Bash rows walk down the fallbacks: description, intent, plain command, and at last the bare
// tool name. The two Read rows differ only in whether the path says more than the file name.
test.each([
  ['Bash', { command: 'ls -la', description: 'List files' }, 'List files', 'ls -la'],
  ['Bash', { command: 'ls src' }, '<list> src', 'ls src'],
  ['Bash', { command: 'mkdir a' }, '<runCommand>', 'mkdir a'],
  ['Bash', {}, 'Bash', undefined],
  ['Read', { file_path: '/src/a.ts' }, '<read> a.ts', '/src/a.ts'],
  ['Read', { file_path: 'a.ts' }, '<read> a.ts', undefined],
  ['file_change', { changes: [change('add', 'a'), change('add', 'b')] }, '<2 files>', undefined],
  ['file_change', { changes: [change('update', 'a/x.ts', 'b/y.ts')] }, '<rename> x.ts → y.ts', 'a/x.ts → b/y.ts'],
  ['mcp__github__create_issue', {}, '<use> github · create issue', undefined],
])('%s with %j', (name, input, label, detail) => {
  expect(formatToolRowText(describeToolUse(name, input), wording)).toEqual({ label, ...(detail && { detail }) })
})

// Where an error stands matters: `Error:` at the start fails a read, but on the second line it may
// be part of the file's content. A failed status outweighs `ok: true`, whatever its case.
test.each([
  ['Read', 'Error: ENOENT', true],
  ['Read', 'const a = 1\nError: x', false],
  ['Grep', '搜索失败', true],
  ['mcp:a:b', 'MCP error -32603: no', true],
  ['Read', 'fine\n<tool_use_error>', true],
  ['Bash', 'exit code 2', true],
  ['Bash', 'exit code 0', false],
  ['Bash', '0 errors', false],
  ['Bash', '{"error": false}', true],
  ['Bash', '{"errors": []}', false],
  ['Read', '{"ok": true, "status": "FAILED"}', true],
])('%s that returned %s', (name, result, failed) => {
  // One input serves all the tools here, since it holds both a pattern and a path.
  expect(isToolResultFailureLike(describeToolUse(name, { pattern: 'x', path: 'x' }), result)).toBe(failed)
})

const tool = (toolName: string, input: unknown, more = {}) => ({
  ...{ source: { role: 'tool_use', createdAt: '', content: { toolName, input } }, ...more },
})

test('a call runs only while its session does', () => {
  const row = tool('Bash', { command: 'sleep 1' }, { toolSettled: false })
  expect(summarizeToolRowPresentation(row, { isSessionStreaming: true }).status).toBe('running')
  // Without options the session counts as not streaming, so the same unsettled row is done.
  expect(summarizeToolRowPresentation(row).status).toBe('done')
})

test('a group names what was done most varied first, and counts the rest', () => {
  const names = ['Read', 'Edit', 'Write', 'Grep', 'WebFetch', 'WebSearch', 'TodoWrite']
  const tools = names.map((name) => tool(name, { path: 'a', pattern: 'a', url: 'a', query: 'a' }))
  // The first tool is added again, which makes eight calls and two reads. Five kinds of work are
  // named, and the web search and the plan update make up the `2 more`.
  expect(summarizeToolGroupPresentation({ tools: [...tools, tools[0] as (typeof tools)[0]] }).title).toBe(
    'Read 2 files, edited 1 file, created 1 file, searched once, read 1 web page and 2 more',
  )
})

test('a plan card shows how far it is', () => {
  const todos = [...'ab'].map((content) => ({ content, status: 'completed' }))
  // Two steps are already completed. The title names the step in progress, or the pending one if
  // none is, so the cases give `2/4 · c` and `2/3 · d`.
  const title = (...more: { content: string; status: string }[]) =>
    summarizeTodoCardPresentation({ todos: [...todos, ...more] }).title
  expect(title({ content: 'c', status: 'in_progress' }, { content: 'd', status: 'pending' })).toBe('2/4 · c')
  expect(title({ content: 'd', status: 'pending' })).toBe('2/3 · d')
  expect(summarizeTodoCardPresentation({ todos: [] }).title).toBe('0/0')
})
