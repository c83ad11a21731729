/*
 * Reads a resource from a linked device and turns it into one of three outcomes: a setup stage to
 * show, a replaced route that leads to the conversation, or a notice. useDeviceReads starts each
 * read through resolve, and resolve asks for the next one through readAgain while setup goes on. A
 * result is stored with the binding it was read for, so one that belongs to another resource or
 * account generation is ignored. A retry invokes an action the resource itself offers and then
 * reads again.
 */
import { type Href, useLocalSearchParams, useRouter } from 'expo-router'
import { useState } from 'react'
import type { RemoteResourceRef } from 'tamber-shared/remote-resource-requests'
import { useAuth } from '@/auth/auth-context'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import type { RemoteSyncRun } from '@/device-link/remote-sync/sync-coordinator'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import type { RemoteResourceContent } from '@/resources/read-remote-resource'
import { conversationSessionId, type RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { invokeRemoteResourceAction } from '@/resources/remote-resource-client'
import { useDeviceReads } from '@/resources/use-device-reads'
import { inheritTaskListEntry } from '@/ui/navigation/task-list-destinations'
import { adoptConversation, readBackingResource, type SetupStage, setupStageOf } from './resource-conversation'

/**
 * The wait between reads during setup; a failed stage sets no further read.
 */
const SETUP_POLL_MS = 2_500

interface Resolving {
  /**
   * What the result was read for; it is shown only while this equals the hook's current binding.
   */
  binding: string
  notice?: string
  setup?: { resource: RemoteResourceContent; stage: SetupStage }
}

/** Finds the conversation behind a resource and leads there; waits while a new teammate is still being set up. */
export function useResourceResolver(host: RemoteResourceTarget, ref: RemoteResourceRef) {
  const { deviceId, deviceName } = host
  const { collectionId, kind, id } = ref
  const { t, language } = useTranslation()
  const { accountGeneration } = useAuth()
  const params = useLocalSearchParams()
  const router = useRouter()
  const link = useDeviceLink(deviceId)
  const isNamed = [deviceId, collectionId, kind, id].every(Boolean)
  // Encoding an array keeps the parts apart: "a", "bc" and "ab", "c" give different keys. One
  // missing part makes the whole binding empty.
  const binding = isNamed ? JSON.stringify([accountGeneration, deviceId, collectionId, kind, id]) : ''
  const [state, setState] = useState<Resolving>({ binding })
  const [retrying, setRetrying] = useState<'busy' | 'failed' | null>(null)

  const resolve = async (run: RemoteSyncRun) => {
    const resource = await readBackingResource(run, link, host, ref, language)
    // The read may outlast its run, and a stale one must neither set state nor navigate.
    if (run.isStale()) return
    const stage = setupStageOf(resource)
    if (stage) {
      setState({ binding, setup: { resource, stage } })
      if (stage !== 'failed') readAgain(SETUP_POLL_MS)
      return
    }
    const sessionId = conversationSessionId({ item: resource })
    // A missing session id and a refused adoption both end in the notice below, which checks for
    // staleness again because this await lies in between.
    if (sessionId && (await adoptConversation(run, link, host, kind, sessionId))) {
      const origin = { resourceCollectionId: collectionId, resourceId: id, resourceKind: kind }
      const task = { pathname: '/sessions/[sessionId]', params: { deviceId, deviceName, sessionId, ...origin } }
      // Replacing keeps this waiting screen out of the history, so going back does not land here
      // and resolve again.
      router.replace(inheritTaskListEntry(task, params) as Href)
    } else if (!run.isStale()) setState({ binding, notice: t('devices.resources.noConversation') })
  }
  const { readAgain } = useDeviceReads({
    ...{ deviceId, binding },
    concerns: (change) => change.collectionId === collectionId,
    read: (run) =>
      resolve(run).catch((error) => {
        // The new state has no setup, so an error also clears the stage. It is thrown on so that
        // useDeviceReads learns of the failure too.
        if (!run.isStale()) setState({ binding, notice: humanizeRemoteError(error) })
        throw error
      }),
  })

  // Compared during render, so a result for a former binding disappears at once.
  const shown = state.binding === binding ? state : null
  const { setup } = shown ?? {}
  // What asks back, or takes something away, is never what "again" means.
  const again = setup?.resource.actions?.find(
    ({ disabled, tone, confirmation }) => !disabled && tone !== 'destructive' && !confirmation,
  )
  const retryInvitation = async () => {
    // Only a running attempt blocks; after 'failed' the user can try again.
    if (!again || retrying === 'busy') return
    setRetrying('busy')
    const action = { collectionId, resourceRef: ref, actionId: again.id }
    // A rejection becomes false here, so retrying leaves 'busy' either way.
    const isDone = await invokeRemoteResourceAction(link.invoke, host, action, language).then(
      () => true,
      () => false,
    )
    setRetrying(isDone ? null : 'failed')
    // Polling ended at the failed stage, so the outcome of the retry needs a read of its own.
    if (isDone) readAgain()
  }
  const offline = link.status === 'online' ? undefined : t('devices.resources.hostOffline')
  return {
    notice: isNamed ? (shown?.notice ?? offline) : t('devices.resources.noHosts'),
    stage: setup?.stage ?? null,
    retrying,
    retryInvitation: again ? retryInvitation : undefined,
  }
}
