/*
 * Measures how much of the home list is built again when a single session changes. A store is
 * filled once, then each round renames one task and times two builds: one with the memory of the
 * rounds before, one without any. Comparing the rows before and after by identity shows how many
 * became new objects. The counts are asserted, whereas the times are only reported, since they
 * depend on the machine.
 */
import { expect, test } from 'vitest'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { createRemoteSessionStore } from '@/sessions/store/remote-session-store'
import { median, reportFigure } from '../../../../testing/figures'
import { normalizeHomeViewPreferences } from '../preferences/home-view-preferences'
import { buildHomeList, createHomeListMemory, type HomeListInput } from './home-list'
import type { HomeRow } from './home-rows'

const COMPUTERS = 8
/**
 * Makes 250 tasks for each computer. `PUSHES` must not exceed that, because the number of the push
 * also serves as the number of the task to rename.
 */
const TASKS = 2_000
const PROJECTS = 12
const PUSHES = 200
const NOW = Date.parse('2026-03-01T12:00:00.000Z')

const view = normalizeHomeViewPreferences(null)
const devices = Array.from({ length: COMPUTERS }, (_, at) => ({ deviceId: `pc-${at}`, name: `Computer ${at}` }))

function filledStore() {
  const store = createRemoteSessionStore()
  devices.forEach(({ deviceId, name }, computer) => {
    const sessions = Array.from({ length: TASKS / COMPUTERS }, (_, at) => {
      // Tasks of one computer lie seven minutes apart, and computers are shifted by a second each,
      // so no two tasks share a time.
      const time = new Date(NOW - at * 7 * 60_000 - computer * 1_000).toISOString()
      const workingDir = `/home/me/project-${at % PROJECTS}`
      const title = `Task ${at} of ${name}`
      return { id: `${deviceId}-${at}`, title, status: 'active' as const, workingDir, createdAt: time, updatedAt: time }
    })
    store.setDeviceSessions(deviceId, name, sessions)
  })
  return store
}

/**
 * The clock stands still, so no row becomes new merely because its age reads differently.
 */
const inputOf = (sessions: readonly RemoteSession[]): HomeListInput => ({ sessions, devices, view, now: NOW })
function timed(work: () => void): number {
  const start = performance.now()
  work()
  return performance.now() - start
}

test('one push among 2,000 tasks of eight computers', () => {
  const store = filledStore()
  const memory = createHomeListMemory()
  const rowsNow = () => buildHomeList(inputOf(store.getHomeSessions()), memory).sections.flatMap(({ data }) => data)
  const itemsOf = (row: HomeRow) => (row.kind === 'session' ? [row.item] : row.project.sessions)
  let before = rowsNow()
  const kept: number[] = []
  const anew: number[] = []
  let folders = 0
  let tasks = 0
  for (let push = 0; push < PUSHES; push++) {
    const deviceId = `pc-${push % COMPUTERS}`
    const time = new Date(NOW + push).toISOString()
    // Push 9, for example, renames `pc-1-9`. The numbers differ each time, so no task is renamed
    // twice.
    store.applySessionPatch(deviceId, `${deviceId}-${push}`, { title: `Renamed ${push}`, updatedAt: time })
    let after = before
    kept.push(
      timed(() => {
        after = rowsNow()
      }),
    )
    // Copies are new objects, so nothing remembered by a session's identity can speed up the full
    // build. They are made outside the timed part.
    const unknownSessions = store.getHomeSessions().map((session) => ({ ...session }))
    anew.push(timed(() => buildHomeList(inputOf(unknownSessions))))
    const known = new Set(before)
    const knownItems = new Set(before.flatMap(itemsOf))
    // Compares by identity, as a memoized row would: an equal but new object counts as drawn
    // again.
    const drawn = after.filter((row) => !known.has(row))
    folders += drawn.length
    tasks += drawn.flatMap(itemsOf).filter((item) => !knownItems.has(item)).length
    before = after
  }
  // Each push may replace one row of the list and one task within it, hence 200 of both.
  expect([folders, tasks]).toEqual([PUSHES, PUSHES])
  const [update, build] = [median(kept), median(anew)]
  console.log(
    `home list, ${TASKS} tasks: ${update.toFixed(2)} ms for a push, ${build.toFixed(2)} ms for the whole list`,
  )
  const name = `home, ${TASKS} tasks of ${COMPUTERS} computers:`
  reportFigure({ name: `${name} rows that one push draws again`, value: tasks / PUSHES, unit: 'rows', goal: '≤ 1' })
  reportFigure({ name: `${name} a push against the whole list`, value: update / build, unit: '×', goal: '≤ 0.5' })
})
