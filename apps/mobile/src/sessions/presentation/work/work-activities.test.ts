/*
 * Checks how tool calls are projected into activities, and how this folder's helpers sum up,
 * segment and name that work. The builders call, read and tools make up messages, which the tests
 * pass through the projections before comparing keys, counts and kinds. A shared counter gives
 * every built call its own client id.
 */
import { readPathKey } from 'tamber-shared/tool-calls/read-path-key'
import {
  projectRecentWorkActivities,
  projectWorkActivities,
  type WorkChild,
} from 'tamber-shared/tool-calls/work-activities'
import { expect, test } from 'vitest'
import { segmentTeammateWork, summarizeTeammateWork } from './teammate-work'
import { isCompactingWorkingStatus, publicToolPhase } from './working-phases'

// Paths in Windows style lose their case and backslashes, while others keep their case. Climbing
// above the root stops there, but a relative path without a folder keeps its "..". A blank path
// has no key.
test.each([
  ['src/a.md', '/Users/me/proj/', '/Users/me/proj/src/a.md'],
  ['./src/../lib/B.md', '/repo', '/repo/lib/B.md'],
  ['..\\x\\y.txt', 'C:\\Work\\Proj', 'c:/work/x/y.txt'],
  ['/a/../../b', '', '/b'],
  ['../a', '', '../a'],
  ['\\\\Server\\Share\\F.txt', '', '//server/share/f.txt'],
  ['a', '/', '/a'],
  [' ', '/x', null],
])('%s in "%s" is %s', (path, folder, key) => {
  expect(readPathKey(path, folder)).toBe(key)
})

/**
 * Never reset, so ids depend on how many calls were built before. Tests therefore compare with a
 * call's own clientId, not with a fixed text.
 */
let id = 0
const nextId = () => {
  id += 1
  return id
}
const call = (toolName: string, toolInput: object) => ({
  clientId: `${toolName}${nextId()}`,
  content: '',
  toolName,
  toolInput,
})
const read = (path = 'a') => call('Read', { path })
const tools = (...toolCalls: ReturnType<typeof call>[]): WorkChild => ({ kind: 'tools', key: `k${id}`, toolCalls })

test('of repeated reads the newest stays, unless something else was done between', () => {
  // "a" and "./a" lead to the same read key, so all three count as one file.
  const [first, second, third] = [read(), read('./a'), read()]
  const child = tools(first, second, third)
  const { activities, explorationCounts, isPureExploration } = projectWorkActivities([child], false)
  expect(activities.map(({ key }) => key)).toEqual([third.clientId])
  expect([explorationCounts.read, isPureExploration]).toEqual([1, true])
  // With the third argument true, the repeats are counted too: 3 instead of 1.
  expect(projectWorkActivities([child], false, true).explorationCounts.read).toBe(3)
  // The mkdir splits the reads: the first two still merge, which leaves a read, the command and
  // the third read.
  const between = tools(first, second, call('Bash', { command: 'mkdir b' }), third)
  expect(projectWorkActivities([between], false).activities).toHaveLength(3)
  // The two newest come back in their old order, oldest first. The check on kind is there to
  // narrow the union type.
  expect(projectRecentWorkActivities([between], false, 2).map(({ key }) => key)).toEqual([
    between.kind === 'tools' ? between.toolCalls[2]?.clientId : '',
    third.clientId,
  ])
})

test('a command that tells its steps gives one activity for each', () => {
  const step = (name: string) => ({ type: 'read', name, path: name, command: `cat ${name}` })
  const exec = (commandActions: unknown[]) =>
    projectWorkActivities([tools(call('exec', { command: 'cat a && cat b', commandActions }))], true).activities
  expect(exec([step('a'), step('b')])).toMatchObject([
    { key: expect.stringMatching(/:action:0$/), status: 'running', exploration: { kind: 'read', readKey: 'a' } },
    { key: expect.stringMatching(/:action:1$/), exploration: { readKey: 'b' } },
  ])
  // One step that is not understood is enough to keep the whole command as a single activity
  // without exploration, although the other step is a plain read.
  expect(exec([step('a'), { type: 'other' }])).toEqual([
    expect.not.objectContaining({ exploration: expect.anything() }),
  ])
})

test('a teammate’s work reads in one line', () => {
  const failing = call('Bash', { command: 'make' })
  const child: WorkChild = {
    ...{ kind: 'tools', key: 'k', toolCalls: [call('Bash', { command: 'ls' }), failing] },
    resultMap: new Map([[failing.clientId, 'exit code 2']]),
  }
  // "ls" has no result and so is still running, while the result of "make" reads as a failure.
  expect(summarizeTeammateWork(projectWorkActivities([child], true).activities)).toMatchObject({
    ...{ kinds: ['read', 'command'], toolCount: 2, failedCount: 1, running: true, latestTool: { command: 'make' } },
    runningTool: { command: 'ls' },
  })
  const items = ['w1', 'w2', 'A', 'B', 'w3'].map((key) => ({ key }))
  expect(segmentTeammateWork(items, ({ key }) => key.startsWith('w')).map(({ key }) => key)).toEqual([
    ...['segment:start', 'A', 'B', 'segment:B'],
  ])
})

// Covers a memory call inside a wrapper, a command whose description must not hide its aim, and
// names that lead nowhere, such as "__proto__" or null.
test.each([
  ['bot_memory', { action: 'write' }, 'saving-memory'],
  ['mcp__zephyn_memory__call_tool', { name: 'memory_search' }, 'reading-memory'],
  ['Bash', { command: 'npx eslint src', description: 'Check' }, 'checking'],
  ['WebSearch', { query: 'x' }, 'searching'],
  ['__proto__', null, 'processing'],
  [null, null, 'processing'],
])('%s with %j looks like %s', (name, input, phase) => {
  expect(publicToolPhase(name, input)).toBe(phase)
})

test('a status text that tells of compacting is known', () => {
  // Outer spaces and case are ignored, but further words after "context" are not accepted.
  const texts = ['Compacting context…', ' compacting...', 'compacting context now', null]
  expect(texts.map(isCompactingWorkingStatus)).toEqual([true, true, false, false])
})
