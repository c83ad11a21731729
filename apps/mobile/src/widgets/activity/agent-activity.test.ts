/*
 * Checks the projection of sessions into one line and the pacing of its delivery. The projection
 * tests build rows that carry their own phase and attention, which the stubbed lookup reads back.
 * The pacing tests run on a manual clock, change the state that read returns and compare what the
 * target received, with a stale mark recorded as 'stale'.
 */
import { expect, test } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { createAgentActivitySync } from './agent-activity-sync'
import { type AgentActivityState, projectAgentActivity } from './project-agent-activity'

const DETAILS = { attention: 'Needs you', error: 'Failed', completed: 'Done', running: 'Works' }
type Row = Parameters<typeof projectAgentActivity>[0][number] & { phase?: string; attention?: boolean }

const row = (id: string, phase: string, more: Partial<Row> = {}): Row =>
  ({ id, title: id, status: 'active', deviceLinkDeviceId: 'mac', phase, attention: false, ...more }) as Row
const project = (...rows: Row[]) =>
  projectAgentActivity(
    rows,
    ({ phase, attention = false }) => (phase ? { phase: phase as 'running', attention } : null),
    DETAILS,
    ({ id }) => `zephyn://${id}`,
  )

test('shows the most urgent task and counts the others', () => {
  // b has ended without attention and drops out, so two remain: c waiting and a running.
  expect(project(row('a', 'running'), row('b', 'completed'), row('c', 'needs-interaction'))).toMatchObject({
    ...{ status: 'attention', title: 'c', detail: 'Needs you', url: 'zephyn://c' },
    ...{ count: 2, runningCount: 1, attentionCount: 1 },
  })
  const ended = [row('b', 'completed', { attention: true }), row('e', 'error', { attention: true })]
  // Completed and error rank alike, so the earlier row wins.
  expect(project(row('a', 'running'), ...ended)?.title).toBe('b')
  // Each emoji is two UTF-16 units but one code point; the cut keeps 100 whole ones of 150.
  expect(project(row('a', 'running', { title: '🌱'.repeat(150) }))?.title).toBe('🌱'.repeat(100))
})

test.each([
  { cacheSeeded: true },
  { pendingLocalCreation: true },
  { deviceLinkDeviceId: undefined },
  { status: 'archived' },
  { phase: undefined },
])('leaves out a task with %o', (more) => {
  expect(project(row('a', 'running', more as Partial<Row>))).toBeNull()
})

const state = (title: string) => ({ title }) as AgentActivityState

function startSync(first: AgentActivityState | null | undefined) {
  const clock = new ManualClock()
  const shown: unknown[] = []
  const now = { state: first, allowed: true }
  const target = { setState: (next: unknown) => shown.push(next), markStale: () => void shown.push('stale') }
  const { sync, dispose } = createAgentActivitySync(
    () => now.state,
    target,
    () => now.allowed,
    clock,
  )
  // A known first state goes out at once, so shown already holds one entry when the test goes on.
  sync()
  return { clock, shown, now, sync, dispose }
}

test('sends changes once a second, with what holds then, and repeats what stays after a minute', async () => {
  const [a, b, c] = [state('a'), state('b'), state('c')]
  const { clock, shown, now, sync } = startSync(a)
  await clock.advance(300)
  now.state = b
  sync()
  now.state = c
  // 300 + 699 = 999 ms, one short of the spacing; the next one sends c, and b is never shown.
  await clock.advance(699)
  expect(shown).toEqual([a])
  await clock.advance(1)
  expect(shown).toEqual([a, c])
  await clock.advance(59_999)
  sync()
  expect(shown).toHaveLength(2)
  await clock.advance(1)
  sync()
  sync(true)
  expect(shown).toEqual([a, c, c, c])
})

test('an end is told at once and only once', () => {
  const { shown, now, sync } = startSync(state('a'))
  now.state = null
  // No time has passed since the first state went out, yet an end skips the spacing.
  sync()
  sync()
  expect(shown).toEqual([expect.anything(), null])
})

test('marks what it cannot vouch for, once, and mends it as soon as it can', () => {
  const a = state('a')
  const { shown, now, sync } = startSync(a)
  now.state = undefined
  sync()
  sync()
  now.state = a
  // The same object as before, sent again because the stale mark has to be replaced.
  sync()
  expect(shown).toEqual([a, 'stale', a])
})

test('a change that waits is dropped once nothing may be sent', async () => {
  for (const end of ['forbidden', 'disposed']) {
    const { clock, shown, now, sync, dispose } = startSync(state('a'))
    now.state = state('b')
    sync()
    if (end === 'disposed') dispose()
    else now.allowed = false
    // Dispose clears the timer itself; when sending is forbidden, this sync does.
    sync()
    expect(clock.pending).toBe(0)
    expect(shown).toHaveLength(1)
  }
})
