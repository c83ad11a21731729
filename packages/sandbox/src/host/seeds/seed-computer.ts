/*
 * Furnishes a new computer with project folders, tasks and the records that hang on them. Which of
 * two task lists it gets depends on whether a holder of the seeded mark is already counted for the
 * account. The folders are made first; then one transaction saves each task through addTask,
 * gathers schedules, pull requests, teammates and cards under the new session ids, and stores them
 * as whole lists at the end. The mark is set last and keeps later starts from seeding again.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { PullRequest } from '../channels/pull-requests.ts'
import type { PluginCards, Teammate } from '../channels/resources.ts'
import type { Schedule, StoredRun } from '../channels/schedules.ts'
import type { TaskTag } from '../channels/tags.ts'
import { newSession, previewOf } from '../data/sessions.ts'
import type { Desktop } from '../desktop.ts'
import { IMPORTABLE_SESSIONS } from './importable.ts'
import { createProject, type ProjectName } from './projects.ts'
import { MAIN_TASKS, type SeedTask, SPARE_TASKS } from './tasks.ts'

const STEP_MS = 30_000
const DAY_MS = 86_400_000
const TAGS: TaskTag[] = [
  { id: 'tag-garden', name: 'Garden', color: 'green', revision: 1, sortOrder: 0, favoriteOrder: 0 },
  { id: 'tag-urgent', name: 'Urgent', color: 'red', revision: 1, sortOrder: 1, favoriteOrder: null },
]

/** Gives a new computer the projects and tasks of one that has been in use for a while. */
export function seedComputer({ store, options, inputs, activities, files }: Desktop): void {
  const { accountId, clock } = options
  // Stands before the check for the mark, so the root folder is there on every start, even if it
  // was removed after seeding.
  mkdirSync(files.root, { recursive: true })
  if (store.value<unknown>('seeded', null) !== null) return
  const tasks = store.countHolders('seeded', accountId) === 0 ? MAIN_TASKS : SPARE_TASKS
  // File system work is not part of the transaction below; folders stay even if that is rolled
  // back.
  for (const { project } of tasks) if (project) createProject(files.root, project)
  const pathOf = (project: ProjectName) => join(files.root, project)

  store.transaction(() => {
    const schedules: Schedule[] = []
    const runs: StoredRun[] = []
    const pullRequests: PullRequest[] = []
    const teammates: Teammate[] = []
    // Pairs of follower and session, kept aside because a teammate may come later in the list than
    // the tasks it follows. They are joined once all tasks have been seen.
    const followed: { by: string; id: string }[] = []
    const pluginCards: PluginCards = {}
    for (const task of tasks) {
      const { id, end } = addTask(task)
      if (task.unseen) activities.mark(id, task.unseen)
      if (task.waitingInput) inputs.add(id, { clientId: randomUUID(), text: task.waitingInput })
      if (task.pullRequest) {
        const place = { owner: 'garden', repo: 'diary', pinned: false, priority: 0 }
        pullRequests.push({ id: randomUUID(), sessionId: id, lastSeenAt: end, ...place, ...task.pullRequest })
      }
      // Cards are keyed by the JSON text of session and card id, so equal card ids in two sessions
      // do not collide.
      for (const [cardId, blocks] of Object.entries(task.cards ?? {}))
        pluginCards[JSON.stringify([id, cardId])] = blocks
      if (task.followedBy) followed.push({ by: task.followedBy, id })
      if (task.teammate) teammates.push({ ...task.teammate, sessionId: id })
      // Only schedule work may come after this line; anything for all tasks has to stand above it.
      if (!task.schedule) continue
      const scheduleId = randomUUID()
      // Counted from the end of the task and not from now: a task that ended an hour ago fires
      // next in 23 hours.
      const nextFireAt = end + DAY_MS
      schedules.push({ id: scheduleId, name: task.schedule, status: 'active', targetSessionId: id, nextFireAt })
      runs.push({ id: randomUUID(), scheduleId, sessionId: id, firedAt: end, status: 'success', readAt: null })
    }
    store.setValue('tags', TAGS)
    store.setValue('pull requests', pullRequests)
    store.setValue(
      'teammates',
      teammates.map((mate) => ({ ...mate, follows: followed.filter(({ by }) => by === mate.id).map(({ id }) => id) })),
    )
    store.setValue('plugin cards', pluginCards)
    store.setValue('schedules', schedules)
    store.setValue('schedule runs', runs)
    // Compares the list itself, not its contents, so this holds only when the main tasks were
    // chosen above.
    if (tasks === MAIN_TASKS) {
      store.setValue('project aliases', [{ projectKey: `local:${pathOf('seed-catalogue')}`, alias: 'Seeds' }])
      store.setValue('importable sessions', IMPORTABLE_SESSIONS)
    }
    // The value is the account id rather than a plain true, because the count at the top asks for
    // holders by that id.
    store.setValue('seeded', accountId)
  })

  function addTask({ title, project, minutesAgo, rows, tags = [], session, schedule }: SeedTask) {
    const end = clock.now() - minutesAgo * 60_000
    // Four rows begin two minutes before the end and are dated 0, 30, 60 and 90 seconds after that
    // start.
    const start = end - rows.length * STEP_MS
    const timeOf = (row: number) => new Date(start + row * STEP_MS).toISOString()
    // Takes the last row that yields a preview, passing over those that give null; a task without
    // such a row gets an empty text.
    const preview = rows.map(previewOf).findLast((text) => text !== null) ?? ''
    const folder = project ? pathOf(project) : files.root
    // Defaults come first and the seed's own session fields last, so these win. The time of the
    // last user message falls back to row 0 when there is none, and the turn times are left to the
    // defaults for a task without rows.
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
    // Runs after the session is saved, since the id under which the messages go comes from that
    // call.
    for (const [at, row] of rows.entries()) store.saveMessage(id, { ...row, createdAt: timeOf(at) })
    return { id, end }
  }
}
