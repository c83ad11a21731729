/*
 * Reads a resource from its computer, tells how far its setup is, and takes its conversation into
 * the session store. Both reads go through `retryRemoteSyncRead` with the caller's run. The error
 * tests at the top decide whether a failure means that something is gone or only that it could not
 * be read.
 */
import type { SessionRecord } from 'tamber-shared/records'
import type { RemoteResourceRef } from 'tamber-shared/remote-resource-requests'
import type { DeviceLinkContextValue } from '@/device-link/provider/device-link-types'
import type { RemoteSyncRun } from '@/device-link/remote-sync/sync-coordinator'
import { retryRemoteSyncRead } from '@/device-link/remote-sync/sync-reads'
import { errorCode, errorMessage } from '@/lib/coded-error'
import { asRecord, readOneOf, readText } from '@/lib/read-record'
import { getRemoteResource, type RemoteResourceContent } from '@/resources/read-remote-resource'
import type { RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { remoteSessionStore } from '../store/remote-session-store'

export type ResourceLink = Pick<DeviceLinkContextValue, 'invoke' | 'openLink'>
const STAGES = ['profile', 'skills', 'avatar', 'welcome', 'failed'] as const
/** How far a new teammate's setup is. */
export type SetupStage = (typeof STAGES)[number]

/**
 * The code may stand on the error itself or in its text, in brackets: a message with '[NOT_FOUND]'
 * in it counts, one with a bare NOT_FOUND does not.
 */
const names = (error: unknown, code: string) => errorCode(error) === code || errorMessage(error).includes(`[${code}]`)
export const isNotFound = (error: unknown): boolean => names(error, 'NOT_FOUND')
const ENDED = ['NOT_FOUND', 'FORBIDDEN', 'PERMISSION_DENIED', 'ACCESS_REVOKED', 'DEVICE_REVOKED']

/** The computer no longer shows it to this user. */
export const hasLostAccess = (error: unknown): boolean => ENDED.some((code) => names(error, code))

export const readBackingResource = (
  run: RemoteSyncRun,
  { invoke, openLink }: ResourceLink,
  host: RemoteResourceTarget,
  ref: RemoteResourceRef,
  language: string,
): Promise<RemoteResourceContent> =>
  retryRemoteSyncRead(run, async () => {
    // Inside the retried function, so that each attempt opens the link before it reads.
    await openLink(host.deviceId)
    return getRemoteResource(invoke, host, ref, language)
  })

/** Null once it is ready. */
export function setupStageOf({ blocks }: RemoteResourceContent): SetupStage | null {
  // Both the id and the primitive must fit; a status block under another id says nothing of the
  // setup.
  const block = blocks?.find(({ id, primitive }) => id === 'invitation' && primitive === 'status')
  return readOneOf(block?.data?.stage, STAGES)
}

/** Takes the conversation into the list of tasks; false when the computer does not have it, or it is none of the resource's. */
export async function adoptConversation(
  run: RemoteSyncRun,
  { invoke }: ResourceLink,
  { deviceId, deviceName }: RemoteResourceTarget,
  kind: string,
  sessionId: string,
): Promise<boolean> {
  const session = await retryRemoteSyncRead(run, () => invoke(deviceId, 'local-db:sessions:get', [sessionId])).catch(
    (error) => {
      // Only the conversation is missing: that says nothing of the resource.
      if (isNotFound(error)) return null
      // Any other failure goes on to the caller, which must not take it for a missing
      // conversation.
      throw error
    },
  )
  const record = asRecord(session)
  const holder = remoteSessionStore.getSessionDeviceId(sessionId)
  // Asked after the wait, so that a run that is over writes nothing. The id is compared too, as
  // the answer must be the conversation that was asked for.
  if (run.isStale() || !record || readText(record.id) !== sessionId) return false
  // A bot's conversation must itself name 'bot' as its source. One that the store holds for
  // another computer is not taken over.
  if ((kind === 'bot' && record.source !== 'bot') || (holder && holder !== deviceId)) return false
  remoteSessionStore.upsertDeviceSession(deviceId, deviceName, record as unknown as SessionRecord)
  return true
}
