/*
 * Checks the list as the screen receives it, from sessions and settings to sections and rows. Most
 * tests reduce the rows to titles, so that an expectation shows order and grouping at a glance;
 * those about reuse compare the row objects themselves. Time is fixed at `NOW` and tasks are dated
 * by minutes before it, which makes order and ages repeatable. Builds without a memory start
 * afresh, except for the hold on the viewed task, which lives in a module and carries over from
 * call to call.
 */
import { expect, test } from 'vitest'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { normalizeHomeViewPreferences } from '../preferences/home-view-preferences'
import { buildHomeList, createHomeListMemory, type HomeListInput } from './home-list'
import type { HomeRow } from './home-rows'

const NOW = Date.parse('2026-03-01T12:00:00.000Z')
const devices = [
  { deviceId: 'a', name: 'Studio' },
  { deviceId: 'b', name: 'Laptop' },
]

/**
 * `more` is spread last, so a test can replace any default, also the computer, the folder or the
 * title.
 */
function task(id: string, minutesAgo: number, more: Partial<RemoteSession> = {}): RemoteSession {
  const time = new Date(NOW - minutesAgo * 60_000).toISOString()
  const place = { deviceLinkDeviceId: 'a', deviceLinkDeviceName: 'Studio', workingDir: '/work/app' }
  return { id, title: id, status: 'active', createdAt: time, updatedAt: time, ...place, ...more }
}
const inputOf = (sessions: RemoteSession[], more: Partial<HomeListInput> = {}): HomeListInput => ({
  sessions,
  devices,
  view: normalizeHomeViewPreferences(null),
  now: NOW,
  ...more,
})
const view = (choices: object) => ({ view: normalizeHomeViewPreferences(choices) })
/** "title: tasks" for a folder, the title for a task. */
const describe = (row: HomeRow): string =>
  row.kind === 'session'
    ? row.item.title
    : `${row.project.title}: ${row.project.sessions.map((item) => item.title).join(' ')}`
/**
 * Puts the key of each section before its rows. No memory is passed, so one call can't lend rows
 * to the next.
 */
const rowsOf = (input: HomeListInput) =>
  buildHomeList(input).sections.map(({ key, data }) => [key, ...data.map(describe)])

test('pinned tasks come first, then the projects and the tasks without one, the latest first', () => {
  const sessions = [
    task('old', 90),
    task('new', 5),
    task('kept', 300, { pinnedAt: '2026-01-01T00:00:00.000Z' }),
    task('talk', 20, { workspaceKind: 'dialogue' }),
    task('site', 10, { workingDir: '/work/site/' }),
    task('elsewhere', 1, { deviceLinkDeviceId: 'b', deviceLinkDeviceName: 'Laptop' }),
    task('worktree', 30, { workingDir: '/work/app/.zephyn/worktrees/fix' }),
    task('gone', 0, { status: 'deleted' }),
    task('helper', 0, { brumeRole: 'worker' }),
  ]
  // The projects follow their latest task, at 1, 5 and 10 minutes. The worktree counts as part of
  // `/work/app`, and the folder of the same name on the other computer stays a project of its own.
  // `gone` and `helper` are the newest of all and would lead if they were listed.
  expect(rowsOf(inputOf(sessions))).toEqual([
    ['pinned', 'kept'],
    ['main', 'app: elsewhere', 'app: new worktree old', 'site: site', 'talk'],
  ])
  // The pinned task belongs to the other computer, so its whole section disappears.
  const narrowed = inputOf(sessions, { selectedDeviceId: 'b' })
  expect(rowsOf(narrowed)).toEqual([['main', 'app: elsewhere']])
})

test('a project stands where its user put it, whatever happens in the others', () => {
  const sessions = [task('new', 1), task('site', 10, { workingDir: '/work/site' })]
  // `/gone` matches no project and leaves no gap. The project `app` isn't in the order and comes
  // after those that are, although its task is newer.
  const order = { projectOrder: 'custom', manualProjectOrder: ['device:a:/work/site', 'device:a:/gone'] }
  expect(rowsOf(inputOf(sessions, view(order)))).toEqual([['main', 'site: site', 'app: new']])
})

test('what waits for the user stands before what runs and what is only recent', () => {
  const sessions = [task('recent', 0), task('runs', 50), task('waits', 90)]
  // By age alone the order would be the exact reverse.
  const priority = inputOf(sessions, {
    ...view({ sortBy: 'priority', groupByProject: false }),
    runningSessionIds: new Set(['runs']),
    pendingInteractionIndex: new Map([['waits', 1]]),
  })
  expect(rowsOf(priority)).toEqual([['main', 'waits', 'runs', 'recent']])
})

test('the runs of one automation are one row, and a filter that leaves one of them shows that one', () => {
  const run = (id: string, minutesAgo: number, agentKind: string) =>
    task(id, minutesAgo, { title: '[Schedule] Nightly', source: 'scheduler', agentKind })
  // The vendors differ within one automation, so the filter has to take runs out of a group that
  // was already formed.
  const sessions = [run('1', 10, 'codex'), run('2', 20, 'cc'), run('3', 30, 'cc')]
  const first = (input: HomeListInput) => {
    const row = buildHomeList(input).sections[0]?.data[0]
    return row?.kind === 'project'
      ? row.project.sessions.map((item) => item.automationGroup?.sessionIds ?? item.session.id)
      : null
  }
  expect(first(inputOf(sessions))).toEqual([['1', '2', '3']])
  expect(first(inputOf(sessions, view({ vendorFilter: 'cc' })))).toEqual([['2', '3']])
  // A single run left over is no group any more, which is why a plain session id is expected here
  // and not a list.
  expect(first(inputOf(sessions, view({ vendorFilter: 'codex' })))).toEqual(['1'])
})

test('two computers with the same automation keep their runs apart', () => {
  // The id doubles as the age in minutes, so the runs of the two computers alternate in time.
  // Grouping by title alone would put all four into one row.
  const run = (id: string, deviceLinkDeviceId: string) =>
    task(id, Number(id), { title: '[Schedule] Nightly', deviceLinkDeviceId, workingDir: null })
  const rows = buildHomeList(inputOf([run('1', 'a'), run('2', 'b'), run('3', 'a'), run('4', 'b')])).sections[0]?.data
  expect(rows?.map((row) => row.kind === 'session' && row.item.automationGroup?.sessionIds)).toEqual([
    ['1', '3'],
    ['2', '4'],
  ])
  // The rows look alike, but equal keys would make the list confuse them.
  expect(new Set(rows?.map(({ key }) => key)).size).toBe(2)
})

test('a project keeps its name when its computer was set up again and still lists tasks under its old id', () => {
  // Both tasks resolve to computer `a`, because the canonical id goes before the linked one.
  // Without that, `old` would form a second project that the alias doesn't reach.
  const sessions = [
    task('new', 1, { canonicalDeviceId: 'a' }),
    task('old', 2, { deviceLinkDeviceId: 'old', canonicalDeviceId: 'a' }),
  ]
  const aliases = { platform: 'linux', aliases: [{ projectKey: 'local:/work/app', alias: 'Garden' }] }
  const projectAliases = new Map([['a', aliases]])
  expect(rowsOf(inputOf(sessions, { projectAliases }))).toEqual([['main', 'Garden: new old']])
})

test('what the list adds to a task speaks the language of the app', () => {
  // The second image has no path, so it can't be named and appears as `+1`.
  const lastMessageContent = { text: 'Look', images: [{ path: '/tmp/fern.png' }, {}] }
  // The last title has nothing behind its prefix: the task then takes the unnamed label and the
  // schedule a general name.
  const sessions = [
    task('photo', 1, { lastMessageContent }),
    task('nameless', 2, { title: '', workingDir: null }),
    task('run', 3, { title: '[Schedule] ', workingDir: null }),
  ]
  const { data = [] } = buildHomeList(inputOf(sessions, { unnamedLabel: 'New task' })).sections[0] ?? {}
  const items = data.flatMap((row) => (row.kind === 'session' ? [row.item] : row.project.sessions))
  expect(items.map((item) => [item.title, item.messagePreview, item.scheduleInfo?.scheduleName])).toEqual([
    ['photo', 'Look · Images: fern.png +1', undefined],
    ['New task', null, undefined],
    ['New task', null, 'Automation'],
  ])
})

test('waiting tasks are found by the word for it, others by what they say', () => {
  const sessions = [task('a', 1), task('b', 2, { preview: 'The tests pass now' })]
  // Only `a` has something pending. No text of it contains the word, so the first search can only
  // succeed through the state.
  const search = (searchQuery: string) =>
    rowsOf(inputOf(sessions, { searchQuery, pendingInteractionIndex: new Map([['a', 1]]) }))
  expect(search(' WAITING ')).toEqual([['main', 'app: a']])
  expect(search('tests pass')).toEqual([['main', 'app: b']])
})

test('only what changed is another row, also when time goes by', () => {
  const memory = createHomeListMemory()
  // At 90 and 95 minutes both read as one hour. A minute later that still holds, while after 30
  // minutes `two` is 125 minutes old and has passed the second hour.
  const [one, two] = [task('one', 90), task('two', 95, { workingDir: '/work/site' })]
  const rows = (sessions: RemoteSession[], now = NOW) =>
    buildHomeList(inputOf(sessions, { now }), memory).sections[0]?.data ?? []
  const [app, site] = rows([one, two])
  expect(rows([one, two], NOW + 60_000)).toEqual([app, site])
  const renamed = rows([{ ...one, title: 'renamed' }, two])
  expect(renamed[0]).not.toBe(app)
  // `toBe` matters here: an equal copy would pass `toEqual` and yet be drawn again.
  expect(renamed[1]).toBe(site)
  // "1 h ago" has become "2 h ago".
  expect(rows([one, two], NOW + 30 * 60_000)[1]).not.toBe(site)
})

test('a shared task leaves the lists for the group of shared ones', () => {
  // The first share refers to a session that is in the list, the second to one that isn't. Their
  // rows get keys of different form: host and session for the one, the id of the share for the
  // other.
  const sharedTask = { sharedTaskId: 's', sessionId: 'mine', hostDeviceId: 'a', title: 'mine', source: null }
  const away = { ...sharedTask, sharedTaskId: 't', sessionId: 'away', title: 'away' }
  const list = buildHomeList(inputOf([task('mine', 1)], { sharedTasks: [sharedTask, away] }))
  // The section itself remains, with no rows.
  expect(list.sections[0]?.data).toEqual([])
  expect(list.sharedRows.map(({ key }) => key)).toEqual(['shared:a:mine', 'shared:t'])
})

test('by priority, a task keeps its place while it is read, and then leads those at rest', () => {
  const sessions = [task('read', 50), task('newer', 5), task('works', 20)]
  const activity = { phase: 'completed', attention: true } as never
  // The three calls below depend on their order, since the hold on the viewed task survives
  // between them.
  const order = (viewedSessionId: string | null, unread: boolean) =>
    buildHomeList(
      inputOf(sessions, {
        ...view({ sortBy: 'priority', groupByProject: false }),
        ...{ viewedSessionId, runningSessionIds: new Set(['works']) },
        liveActivityIndex: new Map(unread ? [['read', activity]] : []),
      }),
    ).sections.flatMap(({ data }) => data.map(describe))
  expect(order('read', true)).toEqual(['read', 'works', 'newer'])
  // The activity is gone, as after reading, but the task is still open and must not jump away
  // under the reader.
  expect(order('read', false)).toEqual(['read', 'works', 'newer'])
  // Once it is closed, the running task overtakes it. It still stands before `newer`, which is 45
  // minutes more recent.
  expect(order(null, false)).toEqual(['works', 'read', 'newer'])
})

test('a filter holds for shared tasks, too', () => {
  const sessions = [task('own', 1), task('moss', 2), task('shared', 3), task('shared by moss', 4)]
  const share = (sessionId: string) => ({ sharedTaskId: sessionId, sessionId, hostDeviceId: 'a', title: sessionId })
  const input = inputOf(sessions, {
    ...view({ teammateFilter: ['moss'] }),
    sharedTasks: [share('shared'), share('shared by moss')],
    // `shared` gets null and drops out, while `shared by moss` passes the filter but belongs to
    // the shared rows, not to the sections.
    teammateKey: ({ session }) => (session.id.includes('moss') ? 'moss' : null),
  })
  expect(rowsOf(input)).toEqual([['main', 'app: moss']])
  expect(buildHomeList(input).sharedRows.map(({ item }) => item?.title)).toEqual(['shared by moss'])
})
