/*
 * Checks the showcase from its scripts up to a running computer. The first tests call the builders
 * directly with fixed times and roots, so the expected numbers can be worked out by hand. The last
 * one starts a computer with the full showcase and restarts it, to see that seeding again respects
 * an answer already given.
 */
import { expect, test } from 'vitest'
import { startComputer } from '../testing/test-phone.ts'
import { UI_MOCK_SHOWCASE_PROJECTS } from './demo-projects.ts'
import { replayPlan } from './entry-replay.ts'
import { showcase } from './seed-showcase.ts'
import { buildUiMockRows, taskMessageRows, type UiMockTask } from './ui-mock-rows.ts'

const MINUTE = 60_000

test('a script becomes rows a second apart, the last one at the end', () => {
  const messages: UiMockTask['messages'] = [
    { role: 'user', text: 'Look' },
    { role: 'assistant', text: 'Gladly' },
    { role: 'tool', name: 'Read', input: {}, result: 'text' },
  ]
  // Three entries give four rows, since a tool makes two. The first stands at 10,000 - 3 × 1,000 =
  // 7,000. The cast is enough because only `id` and `messages` are read.
  const rows = taskMessageRows({ id: 'one', messages } as UiMockTask, 10_000)
  expect(rows.map(({ createdAt }) => createdAt)).toEqual([7_000, 8_000, 9_000, 10_000])
  // The tool id takes its 3 from the entry's place in the script, not from the row's place, so
  // both rows share it.
  expect(rows.map(({ toolUseId }) => toolUseId)).toEqual([null, null, 'mock-one-tool-3', 'mock-one-tool-3'])
  expect(taskMessageRows({ id: 'none', messages: [] as UiMockTask['messages'] } as UiMockTask, 5)).toEqual([])
})

// Trailing separators are cut before the project is added. A backslash joins only if the root
// holds backslashes and no slash, so the mixed third root gets a slash. '//' shrinks to nothing
// and leaves '/zephyn-demo'.
test.each([
  ['/Users/demo/Projects/', '/Users/demo/Projects/zephyn-demo'],
  ['C:\\demo\\', 'C:\\demo\\zephyn-demo'],
  ['C:\\demo/all', 'C:\\demo/all/zephyn-demo'],
  ['//', '/zephyn-demo'],
])('projects lie in their folder: %s', (projectRoot, folder) => {
  const { sessions } = buildUiMockRows({ now: 100 * MINUTE, projectRoot })
  expect(sessions.find(({ id }) => id === 'ui-mock-bidi')).toMatchObject({
    workingDir: folder,
    workspaceKind: 'project',
  })
  // This task is 60 + 7 = 67 minutes old and has no messages, so its time is 100 - 67 = 33
  // minutes, taken from the task itself and not from a row.
  const dialogue = sessions.find(({ id }) => id === 'visual-entry-replay-7')
  expect(dialogue).toMatchObject({
    workingDir: null,
    workspaceKind: 'dialogue',
    messageCount: 0,
    updatedAt: 33 * MINUTE,
  })
  // Collects one difference for each pinned session, so a single 0 says two things: exactly one
  // task is pinned, and it was pinned at its last update.
  expect(sessions.flatMap(({ pinnedAt, updatedAt }) => (pinnedAt ? [pinnedAt - updatedAt] : []))).toEqual([0])
})

test('the numbers of the demo project agree with each other', () => {
  for (const { files } of UI_MOCK_SHOWCASE_PROJECTS) {
    // Drops the heading line and adds up the second column; the report must name that sum.
    const counts = (files['data/feedback.csv'] ?? '')
      .trimEnd()
      .split('\n')
      .slice(1)
      .map((line) => Number(line.split(',')[1]))
    expect(files['reports/playtest.md']).toContain(String(counts.reduce((sum, count) => sum + count, 0)))
    // The last line must end in 72, the share that the rich answer in tasks.ts shows.
    expect(files['data/completion.csv']).toMatch(/\n04,72\n$/)
  }
})

// The number at the end of the id sets the delay and whether the replay stalls; an id without one
// falls back to 0, with no delay.
test.each([
  ['visual-entry-replay-7', { number: 7, delayMs: 16, stalls: false }],
  ['visual-entry-replay-26', { number: 26, delayMs: 100, stalls: true }],
  ['visual-entry-replay-60', { number: 60, delayMs: 10_000, stalls: true }],
  ['visual-entry-replay-x', { number: 0, delayMs: 0, stalls: false }],
])('%s says by its number when its rows arrive', (id, plan) => expect(replayPlan(id)).toEqual(plan))

test('an answered question is not asked again after a restart', async () => {
  const computer = startComputer({ ...showcase() })
  const pending = () =>
    computer.phone.invoke<{ request: { requestId: string } }[]>('tamber:get-pending-interactions', 'visual-codex-form')
  await computer.phone.open()
  const [form] = await pending()
  const answers = { name: 'Wren', kind: 'Other' }
  await computer.phone.invoke('tamber:resolve-interaction', form?.request.requestId, {
    kind: 'ask_user_question',
    answers,
  })
  expect(await pending()).toEqual([])
  // The seed runs again here and comes to the open questions once more, so the empty list below
  // shows that the answer was kept.
  await computer.restart()
  await computer.phone.open()
  expect(await pending()).toEqual([])
  await computer.end()
})
