/*
 * Checks how the lines of the home are built, reused from one list to the next, and given a
 * readable preview. Most of it goes through entriesOf, which runs the list builder and then the
 * entry builder on made-up tasks of one computer. The time is fixed, so that the age of a task
 * does not depend on the day of the run.
 */
import { expect, test } from 'vitest'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { buildHomeList, createHomeListMemory } from '../../data/list/home-list'
import { normalizeHomeViewPreferences } from '../../data/preferences/home-view-preferences'
import { buildHomeListEntries, type HomeListEntry, keepUnchangedEntries } from './home-list-entries'
import { plainPreview } from './plain-preview'

const NOW = Date.parse('2026-03-10T12:00:00.000Z')
const DAY = 86_400_000
function task(id: string, daysAgo: number, more: Partial<RemoteSession> = {}): RemoteSession {
  const time = new Date(NOW - daysAgo * DAY).toISOString()
  const place = { deviceLinkDeviceId: 'a', deviceLinkDeviceName: 'Studio', workingDir: '/work/app' }
  return { id, title: id, status: 'active', createdAt: time, updatedAt: time, ...place, ...more }
}
const UNFOLDED = {
  pinnedCollapsed: false,
  sharedCollapsed: false,
  collapsedProjectKeys: [] as string[],
  expandedAutomationGroups: [] as string[],
  openedLists: [] as string[],
}
/**
 * One memory for all calls in the file, so a list is built with whatever the earlier calls left in
 * it.
 */
const memory = createHomeListMemory()
function entriesOf(sessions: RemoteSession[], folds = {}, running: string[] = []) {
  const view = normalizeHomeViewPreferences(null)
  const list = buildHomeList({ sessions, devices: [{ deviceId: 'a', name: 'Studio' }], view, now: NOW }, memory)
  const isRunning = (id: string) => running.includes(id)
  return buildHomeListEntries({ ...list, folds: { ...UNFOLDED, ...folds }, isRunning, now: NOW })
}
/**
 * Short forms for the assertions: a task by its title, a folder as /app, a line with three hidden
 * tasks as +3, and anything else by its key.
 */
const describe = (entry: HomeListEntry): string => {
  if (entry.kind === 'task') return entry.item.title
  if (entry.kind === 'more') return `+${entry.count}`
  return entry.kind === 'folder' ? `/${entry.row.project.title}` : entry.key
}

test('a long folder shows its first and its running tasks, and the rest when it is asked for', () => {
  // The ages run from 2 to 10 days, so t0 is the newest.
  const sessions = Array.from({ length: 9 }, (_, at) => task(`t${at}`, at + 2))
  const first = ['/app', 't0', 't1', 't2', 't3', 't4']
  // The first five and the running t7 make six of nine, which leaves t5, t6 and t8 behind the last
  // line.
  expect(entriesOf(sessions, {}, ['t7']).map(describe)).toEqual([...first, 't7', '+3'])
  const more = entriesOf(sessions).at(-1)
  const openedLists = [more?.kind === 'more' ? more.listKey : '']
  // The folder and all nine tasks make ten; an opened list has no line for more.
  expect(entriesOf(sessions, { openedLists })).toHaveLength(10)
})

test('of two thousand tasks, a change touches the line of its own task', () => {
  // Forty folders of fifty tasks each; t7 falls into /work/7.
  const sessions = Array.from({ length: 2_000 }, (_, at) => task(`t${at}`, 0, { workingDir: `/work/${at % 40}` }))
  const before = keepUnchangedEntries(entriesOf(sessions), [])
  const renamed = sessions.map((session) => (session.id === 't7' ? { ...session, title: 'other' } : session))
  const after = keepUnchangedEntries(entriesOf(renamed), before)
  const changed = after.filter((entry) => !before.includes(entry))
  // The folder's line changes as well, because its entry holds the row with the project's
  // sessions.
  expect(changed.map(describe)).toEqual(['/7', 'other'])
  expect(keepUnchangedEntries(entriesOf(renamed), after)).toBe(after)
})

test.each([
  ['## The plan\nSow **early** beds, ~~not~~ *late* ones', 'The plan Sow early beds, not late ones'],
  ['See [the notes](https://x.example/a) for `snake_case * 2`', 'See the notes for snake_case * 2'],
])('a preview reads as text: %j', (text, shown) => expect(plainPreview(text)).toBe(shown))
