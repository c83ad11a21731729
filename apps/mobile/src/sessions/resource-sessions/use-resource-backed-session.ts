/*
 * Keeps the open conversation in line with the resource named in its route. `useBackingResource`
 * reads that name, and `useResourceBackedSession` has `useDeviceReads` run `confirm`, which reads
 * the resource and then leaves the screen as it is, moves it to another conversation, or sends it
 * to the resolver. Each wait is followed by a look at `run.isStale()` before the screen is
 * changed.
 */
import { type Href, useLocalSearchParams, useNavigation, useRouter } from 'expo-router'
import { useRef } from 'react'
import type { RemoteResourceRef } from 'tamber-shared/remote-resource-requests'
import { useAuth } from '@/auth/auth-context'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import type { RemoteSyncRun } from '@/device-link/remote-sync/sync-coordinator'
import { retryRemoteSyncRead } from '@/device-link/remote-sync/sync-reads'
import { useTranslation } from '@/i18n/use-translation'
import { asRecord, readFitting, readText, type UnknownRecord } from '@/lib/read-record'
import { reuseJsonSnapshot } from '@/lib/reuse-json'
import { conversationSessionId } from '@/resources/remote-collection-rows'
import { cacheRemoteResourceFace, forgetRemoteResource } from '@/resources/remote-resource-snapshot'
import { useDeviceReads } from '@/resources/use-device-reads'
import type { ScreenNavigation } from '@/ui/navigation/front-screen'
import { inheritTaskListEntry } from '@/ui/navigation/task-list-destinations'
import { moveComposerDraft } from '../composer/drafts/move-composer-draft'
import { takeMessagesAlong } from '../outbox/delivery/take-messages-along'
import { mobileDurableOutbox } from '../outbox/records/mobile-outbox'
import type { SessionPlace } from '../session-screen/session-place'
import { adoptConversation, hasLostAccess, readBackingResource, setupStageOf } from './resource-conversation'

/** What the route says of the resource behind the conversation. */
export interface BackingResource {
  ref: RemoteResourceRef
  /** A conversation in the thread of a message in another one. */
  threadRoot?: { sessionId: string; clientId: string }
  /** One of its older conversations, to be read only. */
  isHistory: boolean
}

/** Of the screen that it is called in; the messages, which are drawn above all screens, are told by theirs. */
export function useBackingResource(): BackingResource | null {
  const last = useRef<BackingResource>(null)
  const params = useLocalSearchParams()
  const textOf = (name: string) => readText(params[name]) ?? ''
  const ref = { collectionId: textOf('resourceCollectionId'), kind: textOf('resourceKind'), id: textOf('resourceId') }
  const threadRoot = {
    sessionId: textOf('resourceThreadRootSessionId'),
    clientId: textOf('resourceThreadRootClientId'),
  }
  // All three parts are needed; with one missing the conversation counts as an ordinary one.
  if (!ref.collectionId || !ref.kind || !ref.id) return null
  const isHistory = textOf('resourceHistorySessionId') !== ''
  // A thread root needs both ids. With only one the key is left out, and the conversation is not
  // treated as a thread.
  const backing = { ref, isHistory, ...(threadRoot.sessionId && threadRoot.clientId && { threadRoot }) }
  last.current = reuseJsonSnapshot(last.current, backing)
  return last.current
}

/**
 * Keeps an open conversation with the resource that it belongs to: moved by its computer, it takes the screen along;
 * once access has ended, nothing of it is left.
 */
export function useResourceBackedSession(
  place: SessionPlace,
  { ref, threadRoot, isHistory }: BackingResource,
  title: string,
): void {
  const { deviceId, deviceName, sessionId } = place
  const { collectionId, kind, id } = ref
  const { language } = useTranslation()
  const { user, accountGeneration } = useAuth()
  const link = useDeviceLink(deviceId)
  const router = useRouter()
  const navigation = useNavigation() as unknown as ScreenNavigation
  const params = useLocalSearchParams()

  const openResolver = () => {
    const resource = { collectionId, resourceId: id, resourceKind: kind, title }
    const route = { pathname: '/resources/[collectionId]/[resourceId]', params: { ...resource, deviceId, deviceName } }
    // Replaces the route, so that going back does not lead to the conversation that was just left.
    router.replace(inheritTaskListEntry(route, params) as Href)
  }
  // Asks the computer for the resource's own list of conversations. This is for threads and older
  // conversations, which the resource does not name as its current one.
  const isAmongItsOwn = async (run: RemoteSyncRun): Promise<boolean> => {
    const bot = asRecord(await retryRemoteSyncRead(run, () => link.invoke(deviceId, 'local-db:bots:get', [id])))
    const own = readFitting(bot?.sessions, asRecord).find((session) => session.id === sessionId)
    if (!own) return false
    // Outside a thread the conversation must not be deleted and must be the main one or an older
    // one.
    if (!threadRoot) return own.status !== 'deleted' && (own.role === 'canonical' || own.role === 'history')
    // A thread counts only for a bot whose computer says that it supports them, and only under the
    // same root message.
    return kind === 'bot' && bot?.dmThreadsSupported === true && isThreadOf(own, threadRoot)
  }
  const confirm = async (run: RemoteSyncRun) => {
    const resource = await readBackingResource(run, link, place, ref, language)
    if (run.isStale()) return
    if (user) void cacheRemoteResourceFace(user.id, deviceId, resource)
    // A thread or an older conversation never follows the resource to a new one: it stays while it
    // still belongs there, or gives way to the resolver.
    if (threadRoot || isHistory) {
      const isOwn = await isAmongItsOwn(run)
      if (!isOwn && !run.isStale()) openResolver()
      return
    }
    const target = conversationSessionId({ item: resource })
    // Any stage leads to the resolver, 'failed' included, as does a resource without a
    // conversation. When the target is the open conversation, neither branch is taken and nothing
    // changes.
    if (setupStageOf(resource) || !target) openResolver()
    else if (target !== sessionId) {
      // The new conversation must be in the store before the screen is pointed at it; when it
      // can't be had, the resolver takes over.
      const isThere = await adoptConversation(run, link, place, kind, target)
      if (isThere) {
        // Waiting messages and the draft go ahead of the screen. Messages that can't be moved
        // don't stop the change, as that failure is swallowed here.
        await takeMessagesAlong(mobileDurableOutbox, place, { deviceId, sessionId: target }).catch(() => undefined)
        await moveComposerDraft(sessionId, target)
        // Only the session id is replaced; the other params, the resource's among them, stay.
        if (!run.isStale()) navigation.replaceParams({ ...params, sessionId: target })
      } else if (!run.isStale()) openResolver()
    }
  }
  useDeviceReads({
    deviceId,
    binding: JSON.stringify([accountGeneration, deviceId, sessionId, collectionId, kind, id, threadRoot, isHistory]),
    // A change that names no resources concerns the whole collection. One that does must name this
    // one by both id and kind.
    concerns: (change) =>
      change.collectionId === collectionId &&
      (!change.resourceRefs || change.resourceRefs.some((one) => one.id === id && one.kind === kind)),
    read: (run) =>
      confirm(run).catch((error) => {
        // Only a lost access is dealt with here. Everything else, and whatever a stale run meets,
        // is thrown on to `useDeviceReads`, so a dropped connection does not close the
        // conversation.
        if (run.isStale() || !hasLostAccess(error)) throw error
        if (user) void forgetRemoteResource(user.id, id)
        openResolver()
      }),
  })
}

function isThreadOf(own: UnknownRecord, root: { sessionId: string; clientId: string }): boolean {
  const known = asRecord(own.threadRoot)
  // Without a known root the first comparison already fails, which is why the second can read
  // `known` directly.
  const isSameRoot = known?.rootSessionId === root.sessionId && known.rootClientId === root.clientId
  return own.role === 'thread' && own.status === 'active' && isSameRoot
}
