/*
 * Gathers the shared tasks of all known sharing services, and of the cloud where legacy use is
 * allowed, into one list. listSharedTasks syncs the origins first, reads the services in parallel
 * through readAll, and merges the readings in order. A service that fails gives a null reading,
 * and the tasks known from it are reported as unavailable instead of vanishing. While merging,
 * isWithinReach may store a new membership for a task that another device has joined.
 */
import { isIdentifier } from 'tamber-shared/skein/certificates'
import { skeinSharingSubject } from 'tamber-shared/skein/sharing/invitations'
import type { SkeinSharingOrigin } from 'tamber-shared/skein/sharing/origins'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { mobileSkeinAllowsLegacy } from '@/device-link/skein/skein-preferences'
import type { SharedTaskRequest } from '@/invitations/shared-task-api'
import { abortAfter } from '@/lib/abort'
import { CodedError } from '@/lib/coded-error'
import { asRecord, readFitting, type UnknownRecord } from '@/lib/read-record'
import { createSlots } from '@/lib/slots'
import { servicesOf, syncOrigins } from './known-origins'
import { remember } from './memberships'
import { newSeed, newSeedId } from './seeds'
import { originKey, originOf } from './sharing-records'
import { business, isOwnNetwork, localRegion, type SkeinSharingState } from './sharing-state'

const LIST_PATH = '/api/device-link/shared-tasks'
const DEADLINE_MS = 12_000
const DISCOVERY_MS = 3_000
const AT_ONCE = 4
const MAX_TASKS = 10_000

interface Reading {
  /** Null for the cloud. */
  origin: SkeinSharingOrigin | null
  /**
   * Null when the source failed or gave no valid list; an empty array is a real answer without
   * tasks.
   */
  tasks: readonly unknown[] | null
}

/** What all services together share with the account. One that doesn't answer costs only what it keeps. */
export async function listSharedTasks(
  state: SkeinSharingState,
  request: SharedTaskRequest,
  plainly: () => Promise<unknown>,
): Promise<unknown> {
  // Comes before servicesOf, so that services learned from other devices are already asked in this
  // round.
  await syncOrigins(state)
  state.guard()
  const services = [...new Map(servicesOf(state).map((origin) => [originKey(origin), origin])).values()]
  if (services.length === 0) {
    if (mobileSkeinAllowsLegacy()) return null
    throw new CodedError('SKEIN_SHARING_SERVICES_UNAVAILABLE')
  }
  const readings = await readAll(state, services, request, plainly)
  state.guard()
  // A single empty list is enough to go on; only silence from every source is an error.
  if (readings.every(({ tasks }) => tasks === null)) throw new CodedError('SKEIN_SHARING_SERVICES_UNAVAILABLE')

  // The first source to list a task wins. Readings keep the order in which they were asked for,
  // with the cloud last, so a service's entry goes before the cloud's.
  const found = new Map<string, unknown>()
  // May hold tasks that turn up elsewhere: if one service is silent about a task and another lists
  // it within reach, the final filter takes it out again.
  const unavailable = new Set<string>()
  for (const { origin, tasks } of readings) {
    if (!tasks && origin) for (const id of tasksAt(state, origin)) unavailable.add(id)
    for (const task of readFitting(tasks ?? [], asRecord)) {
      const id = task.sharedTaskId
      // A service that names somebody else's task gets no say in it.
      if (!isIdentifier(id) || found.has(id)) continue
      // Tasks from the cloud need no membership and are taken as they are.
      if (!origin || (await isWithinReach(state, origin, id, task))) found.set(id, task)
      else unavailable.add(id)
      state.guard()
    }
  }
  return {
    sharedTasks: [...found.values()],
    unavailableSharedTaskIds: [...unavailable].filter((id) => !found.has(id)),
    ...(readings.some(({ tasks }) => tasks === null) && { authorityIncomplete: true }),
  }
}

async function readAll(
  state: SkeinSharingState,
  services: readonly SkeinSharingOrigin[],
  request: SharedTaskRequest,
  plainly: () => Promise<unknown>,
): Promise<Reading[]> {
  const limit = abortAfter(DEADLINE_MS)
  const { signal } = limit
  const inTurn = createSlots(AT_ONCE)
  const read = (origin: SkeinSharingOrigin | null, ask: () => Promise<unknown>): Promise<Reading> =>
    inTurn(async () => {
      try {
        state.guard()
        // A reading that got its slot only after the deadline doesn't start a request any more.
        if (signal.aborted) throw new CodedError('SKEIN_DIRECTORY_DEADLINE')
        return { origin, tasks: tasksIn(await ask()) }
      } catch {
        // Every failure ends here, even one of the guard, so Promise.all can't reject because of
        // one source; the caller runs the guard again afterwards.
        return { origin, tasks: null }
      }
    })
  try {
    const readings = services.map((origin) =>
      read(origin, async () => (await business(state, origin)).request(LIST_PATH, { ...request, signal })),
    )
    if (mobileSkeinAllowsLegacy()) readings.push(read(null, plainly))
    return await Promise.all(readings)
  } finally {
    limit.done()
  }
}

function tasksIn(answer: unknown): readonly unknown[] {
  const tasks = asRecord(answer)?.sharedTasks
  if (!Array.isArray(tasks) || tasks.length > MAX_TASKS) throw new CodedError('INVALID_SKEIN_SHARED_TASK_LIST')
  return tasks
}

const tasksAt = ({ book }: SkeinSharingState, origin: SkeinSharingOrigin): string[] =>
  book.routes.filter((route) => originKey(route) === originKey(origin)).map(({ resourceId }) => resourceId)

/** Another device of the account may have joined the task: then this phone becomes its guest as well. */
async function isWithinReach(
  state: SkeinSharingState,
  origin: SkeinSharingOrigin,
  sharedTaskId: string,
  { ownerAccountId, hostDeviceId }: UnknownRecord,
): Promise<boolean> {
  const subject = skeinSharingSubject(getMobileAuthOwner().accountId, localRegion(), origin.region)
  // The user's own task needs no membership. On the phone's own network its origin is noted, since
  // there is no route to look it up by.
  if (ownerAccountId === subject) {
    if (isOwnNetwork(origin)) state.listedAt.set(sharedTaskId, origin)
    return true
  }
  // A retired route doesn't count as known, so such a task is looked up again and may get a new
  // membership.
  const isKnown = state.book.routes.some((route) => route.resourceId === sharedTaskId && !route.retired)
  if (isKnown || !isIdentifier(hostDeviceId)) return true
  const limit = abortAfter(DISCOVERY_MS)
  try {
    const service = await business(state, origin)
    const path = `${LIST_PATH}/${encodeURIComponent(sharedTaskId)}`
    const task = asRecord(await service.request(path, { method: 'GET', signal: limit.signal }))
    const guest = readFitting(task?.guests, asRecord).find(({ accountId }) => accountId === subject)
    // Membership is taken from the service's own entry for this account, and only while the task
    // is active; otherwise the task is listed as unavailable.
    if (task?.status !== 'active' || !isIdentifier(guest?.memberId))
      throw new CodedError('SKEIN_SHARING_ADMISSION_REQUIRED')
    const place = { v: 2 as const, kind: 'shared-task' as const, resourceId: sharedTaskId, hostDeviceId }
    const membership = { memberId: guest.memberId, seedId: newSeedId(), retired: false }
    // Awaited before the task counts as within reach: if remembering the membership fails, the
    // catch below makes it unavailable.
    await remember(state, { ...originOf(origin), ...place, ...membership }, newSeed())
    return true
  } catch {
    return false
  } finally {
    limit.done()
  }
}
