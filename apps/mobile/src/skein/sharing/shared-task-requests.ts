/*
 * Sends requests about shared tasks to the service of the network that each task belongs to.
 * Joining checks the invitation's place against the book, asks the service there and then stores
 * the membership through remember. Later requests look the task up by its id, first among the
 * routes and then in state.listedAt. After a service has answered, state.guard() runs before the
 * book is touched.
 */
import { isIdentifier } from 'tamber-shared/skein/certificates'
import { parseSkeinSharingInvitation } from 'tamber-shared/skein/sharing/invitations'
import { mobileSkeinAllowsLegacy, waitForMobileSkeinPreferences } from '@/device-link/skein/skein-preferences'
import type { SharedTaskRequest } from '@/invitations/shared-task-api'
import { CodedError, errorCode } from '@/lib/coded-error'
import { asRecord } from '@/lib/read-record'
import { checkPin, remember } from './memberships'
import { newSeed, newSeedId } from './seeds'
import { mobileSkeinSharingEnabled } from './sharing-enabled'
import { originOf } from './sharing-records'
import { business, type SharingContext, type SkeinSharingState, stateFor } from './sharing-state'
import { listSharedTasks } from './task-list'

const LIST_PATH = '/api/device-link/shared-tasks'

/** Null for an invitation of the cloud. */
export async function joinMobileSkeinSharedTask(
  text: string,
  displayName: string,
  context: SharingContext,
): Promise<unknown> {
  const invitation = parseSkeinSharingInvitation(text, 'shared-task')
  if (!invitation) return null
  await waitForMobileSkeinPreferences()
  // Admitted, the user would stand before a task that this phone may not reach.
  if (!mobileSkeinSharingEnabled()) throw new CodedError('SKEIN_SHARING_OFF')
  const state = await stateFor(context)
  // The token is split off here, so it goes into the request body but never into the stored route.
  const { invitation: token, ...receipt } = invitation.receipt
  const place = { ...receipt, server: invitation.server }
  // Checked before asking, so that a conflicting route throws before the invitation reaches the
  // service.
  checkPin(state, place)
  const service = await business(state, originOf(place))
  const answer = await service.request(`${LIST_PATH}/join`, {
    method: 'POST',
    body: { invitation: token, displayName },
  })
  state.guard()
  const { sharedTaskId, status, memberId, created } = asRecord(answer) ?? {}
  const isAdmitted = sharedTaskId === place.resourceId && status === 'joined' && typeof created === 'boolean'
  if (!isAdmitted || !isIdentifier(memberId)) throw new CodedError('INVALID_SKEIN_SHARING_ADMISSION')
  // Looked up a second time, as the book may have changed during the request.
  const known = checkPin(state, place)
  // The same member who has not left keeps the seed id and passes no new secret. Another member
  // id, or a return after leaving, gets both anew.
  const isSame = known?.memberId === memberId && !known.retired
  const route = { ...place, memberId, seedId: isSame ? known.seedId : newSeedId(), retired: false }
  await remember(state, route, isSame ? undefined : newSeed())
  return answer
}

/** Null: the cloud is to be asked. */
export async function requestMobileSkeinSharedTask(
  path: string,
  request: SharedTaskRequest,
  context: SharingContext,
  plainly: () => Promise<unknown>,
): Promise<unknown> {
  const isList = path === LIST_PATH && request.method === 'GET'
  let state: SkeinSharingState
  try {
    state = await stateFor(context)
  } catch (error) {
    // What this phone can't read of other networks is no reason to lose the cloud's tasks.
    if (errorCode(error) === 'SKEIN_OWNER_CHANGED' || !mobileSkeinAllowsLegacy()) throw error
    return isList ? { ...asRecord(await plainly()), authorityIncomplete: true } : null
  }
  if (isList) return listSharedTasks(state, request, plainly)

  // For '/api/device-link/shared-tasks/a%3Ab/leave' the slice leaves 'a%3Ab/leave', the split
  // 'a%3Ab', and decoding gives 'a:b'.
  const resourceId = decodeURIComponent(path.slice(LIST_PATH.length + 1).split('/')[0] ?? '')
  const route = state.book.routes.find((candidate) => candidate.resourceId === resourceId)
  const origin = route ?? state.listedAt.get(resourceId)
  if (!origin) {
    if (mobileSkeinAllowsLegacy()) return null
    throw new CodedError('SKEIN_SHARING_ROUTE_REQUIRED')
  }
  const service = await business(state, originOf(origin))
  const answer = await service.request(path, request)
  state.guard()
  // A refusal has thrown by now, so the route is retired only once the service accepted. A task
  // known just from listedAt has no route to mark.
  if (route && path.endsWith('/leave')) await remember(state, { ...route, retired: true })
  return answer
}
