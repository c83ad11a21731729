/*
 * Fills an empty store and disk with projects, providers and past conversations, once for each
 * computer. Folders and providers are written first; then one transaction saves every task as a
 * session with its messages. What belongs to lists of its own, such as pull requests, helpers and
 * schedules, is gathered during the loop and stored after it. The mark that ends later calls early
 * is set as the last step of that transaction.
 */
import type { PullRequest } from '../channels/pull-requests.ts'
import { BENCH_TASKS } from '../channels/remote-desktop.ts'
import type { TaskTag } from '../channels/tags.ts'
import type { PluginCards } from '../collections/plugin-results.ts'
import { newSession, previewOf } from '../data/sessions.ts'
import { TEAMMATES, type Teammate } from '../data/teammates.ts'
import type { Desktop } from '../desktop.ts'
import { join } from '../paths.ts'
import type { Schedule, StoredRun } from '../schedules/scheduler.ts'
import { seedGroup } from './group.ts'
import { IMPORTABLE_SESSIONS } from './importable.ts'
import { seedOwnProviders } from './own-providers.ts'
import { createProject, type ProjectName } from './projects.ts'
import { MAIN_TASKS, type SeedTask, SPARE_TASKS } from './tasks.ts'

const STEP_MS = 30_000
const DAY_MS = 86_400_000
const TAGS: TaskTag[] = [
  { id: 'tag-garden', name: 'Garden', color: 'green', revision: 1, sortOrder: 0, favoriteOrder: 0 },
  { id: 'tag-urgent', name: 'Urgent', color: 'red', revision: 1, sortOrder: 1, favoriteOrder: null },
]

/** Not every morning went well, but the last one did. */
function weekOfRuns(of: Pick<StoredRun, 'scheduleId' | 'sessionId'>, latest: number): StoredRun[] {
  const missingPlugin = { wispId: 'weather', pluginId: 'weather', name: 'Weather' }
  // The keys are days before the latest run. A day without an entry spreads undefined, which adds
  // nothing, so its run stays a success.
  const mishaps: Record<number, Partial<StoredRun>> = {
    2: { status: 'interrupted', errorMsg: 'The computer was switched off.' },
    3: { status: 'failed', failureKind: 'rate-limit', errorMsg: 'Too many requests' },
    5: { status: 'failed', failureKind: 'precheck', missingPlugin, errorMsg: 'The plugin “Weather” is missing.' },
  }
  // The newest run comes first: index 0 fired at the given time and index 6 six days earlier. The
  // mishaps are spread last, since they have to replace the status.
  return Array.from({ length: 7 }, (_, daysAgo): StoredRun => {
    const firedAt = latest - daysAgo * DAY_MS
    const finishedAt = firedAt + STEP_MS
    // Only the newest run is still unread; the others count as read the moment they finished.
    const readAt = daysAgo === 0 ? null : finishedAt
    return {
      ...of,
      id: globalThis.crypto.randomUUID(),
      firedAt,
      finishedAt,
      readAt,
      status: 'success',
      ...mishaps[daysAgo],
    }
  })
}

/** Gives a new computer the projects and tasks of one that has been in use for a while. */
export function seedComputer({ store, options, inputs, activities, files }: Desktop): void {
  const { accountId, clock } = options
  files.disk.makeFolder(files.root)
  // The root folder is made before this check, so it comes back even on a computer that was seeded
  // earlier.
  if (store.value<unknown>('seeded', null) !== null) return
  // This has to be asked before the computer sets its own mark below, which holds the same account
  // id. The first computer of an account gets the main tasks, a later one the spare ones.
  const tasks = store.countHolders('seeded', accountId) === 0 ? MAIN_TASKS : SPARE_TASKS
  for (const { project } of tasks) if (project) createProject(options.machine, files.root, project)
  seedOwnProviders(options)
  const pathOf = (project: ProjectName) => join(files.root, project)

  // Tasks and mark are stored together, so a seeding that fails halfway can be tried again.
  // Project folders that exist by then are passed over.
  store.transaction(() => {
    const schedules: Schedule[] = []
    const runs: StoredRun[] = []
    const pullRequests: PullRequest[] = []
    const teammates: Teammate[] = []
    const followed: { by: string; id: string }[] = []
    const pluginCards: PluginCards = {}
    for (const task of tasks) {
      const { id, end } = addTask(task)
      if (task.unseen) activities.mark(id, task.unseen)
      if (task.waitingInput) inputs.add(id, { clientId: globalThis.crypto.randomUUID(), text: task.waitingInput })
      if (task.pullRequest) {
        // These values come before the task's own, which add the number, the status and, where
        // given, the provider and host.
        const place = { owner: 'garden', repo: 'diary', pinned: false, priority: 0 }
        pullRequests.push({
          id: globalThis.crypto.randomUUID(),
          sessionId: id,
          lastSeenAt: end,
          ...place,
          ...task.pullRequest,
        })
      }
      // The key is a JSON pair of session id and card id, so equal card ids in two sessions do not
      // collide.
      for (const [cardId, blocks] of Object.entries(task.cards ?? {}))
        pluginCards[JSON.stringify([id, cardId])] = blocks
      // Stores a list with this one id. A second task with usesPhone would replace the first.
      if (task.usesPhone) store.setValue(BENCH_TASKS, [id])
      if (task.followedBy) followed.push({ by: task.followedBy, id })
      if (task.teammate) teammates.push({ ...task.teammate, sessionId: id })
      // Everything below is for scheduled tasks alone; a step meant for all tasks belongs above
      // this line.
      if (!task.schedule) continue
      const scheduleId = globalThis.crypto.randomUUID()
      // The latest run fired when the conversation ended, so a task that ended seven hours ago
      // fires next in seventeen.
      const nextFireAt = end + DAY_MS
      const clockwork = { cronExpr: '0 7 * * *', prompt: 'What is thirsty today?' }
      schedules.push({
        ...{ id: scheduleId, name: task.schedule, status: 'active', targetSessionId: id, nextFireAt },
        ...clockwork,
      })
      runs.push(...weekOfRuns({ scheduleId, sessionId: id }, end))
    }
    store.setValue('tags', TAGS)
    store.setValue('pull requests', pullRequests)
    // Helpers are joined with what they follow only after the loop, because a followed task can
    // stand before its helper in the list, as the spring beds do before Fern. The match is by
    // helper id, and the result holds session ids.
    store.setValue(
      TEAMMATES,
      teammates.map((mate) => ({ ...mate, follows: followed.filter(({ by }) => by === mate.id).map(({ id }) => id) })),
    )
    store.setValue('plugin cards', pluginCards)
    store.setValue('schedules', schedules)
    store.setValue('schedule runs', runs)
    if (tasks === MAIN_TASKS) {
      store.setValue('groups', [seedGroup(clock.now())])
      store.setValue('project aliases', [{ projectKey: `local:${pathOf('seed-catalogue')}`, alias: 'Seeds' }])
      store.setValue('importable sessions', IMPORTABLE_SESSIONS)
    }
    store.setValue('seeded', accountId)
  })

  // Counts times back from the end at thirty seconds a row: four rows start two minutes before it,
  // and the last stands thirty seconds before it. The session is saved first, since the messages
  // need its id.
  function addTask({ title, project, minutesAgo, rows, tags = [], session, schedule }: SeedTask) {
    const end = clock.now() - minutesAgo * 60_000
    const start = end - rows.length * STEP_MS
    const timeOf = (row: number) => new Date(start + row * STEP_MS).toISOString()
    // Takes the last row that has a preview at all; a task without rows gets an empty text.
    const preview = rows.map(previewOf).findLast((text) => text !== null) ?? ''
    const folder = project ? pathOf(project) : files.root
    // The task's own session fields are spread last and win, so a helper's source replaces the
    // computed one. Without any row the index of the last user row is -1, which is raised to 0,
    // and the two turn times are left out.
    const { id } = store.saveSession({
      ...newSession(timeOf(0)),
      title,
      source: schedule ? 'scheduler' : null,
      workspaceKind: project ? 'project' : 'dialogue',
      projectDir: project ? folder : null,
      workingDir: folder,
      tags: TAGS.filter((tag) => tags.includes(tag.name)),
      updatedAt: new Date(end).toISOString(),
      userSendAt: timeOf(
        Math.max(
          0,
          rows.findLastIndex(({ role }) => role === 'user'),
        ),
      ),
      ...(rows.length > 0 && { activeTurnStartedAt: end - STEP_MS, lastTurnEndedAt: end }),
      preview,
      _count: { messages: rows.length },
      ...session,
    })
    for (const [at, row] of rows.entries()) store.saveMessage(id, { ...row, createdAt: timeOf(at) })
    return { id, end }
  }
}
