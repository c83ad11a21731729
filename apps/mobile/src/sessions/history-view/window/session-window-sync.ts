import type { SessionRecord } from 'tamber-shared/records'
import { readProgressiveMessageWindow } from '@/device-link/provider/progressive-snapshot'
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import type { MessagePage } from '@/device-link/remote-sync/message-window-paging'
import { isAutoRecoveringRemoteError } from '@/lib/remote-error'
import { shouldRefreshLatestMessageWindowOnReopen } from '../reads/older-messages'

/** Whether the messages that a notification led to are known to be the newest. */
export interface SessionMessageHistoryRead {
  key: string | null
  synced: boolean
}

export interface SessionWindowSync {
  readMetadata: () => Promise<SessionRecord>
  readLatest: () => Promise<MessagePage>
  /** The phone holds messages of the session already. */
  isReopen: boolean
  /** Reads the messages without waiting for what the session's record says. */
  eager?: boolean
  isCurrent: () => boolean
  storedSession?: SessionRecord | null
  isWindowSynced: (fresh: SessionRecord) => boolean
  commitMessages?: (page: MessagePage) => void
  /** Without a page the held messages are still the newest. */
  commit: (session: SessionRecord, page: MessagePage | null) => void
  historyConfirmation?: {
    key: string | null
    generation: number
    generationRef: { readonly current: number }
    commit: (read: SessionMessageHistoryRead) => void
  }
}

/** Brings the messages of an opened session up to date, showing them the moment they are there. */
export async function syncSessionMessageWindow(sync: SessionWindowSync): Promise<void> {
  const { isCurrent, isReopen, historyConfirmation, storedSession } = sync
  const confirmHistoryRead = () => {
    if (!historyConfirmation || !isCurrent()) return
    const { commit, generation, generationRef, key } = historyConfirmation
    if (generationRef.current === generation) commit({ key, synced: true })
  }
  const { metadata, history } = await readProgressiveMessageWindow<SessionRecord, MessagePage>({
    readMetadata: sync.readMetadata,
    readMessages: sync.readLatest,
    eager: sync.eager ?? !isReopen,
    isCurrent,
    shouldReadMessages: (freshSession) =>
      shouldRefreshLatestMessageWindowOnReopen({
        freshSession,
        storedSession,
        messageWindowSynced: sync.isWindowSynced(freshSession),
      }),
    commitMessages: (page) => {
      sync.commitMessages?.(page)
      confirmHistoryRead()
    },
  })
  if (!isCurrent()) return
  sync.commit(metadata, history)
  if (!history) confirmHistoryRead()
}

/** Only the failure that was shown before, and only one that passes by itself: a newer one still has to be read. */
export const shouldClearOperationErrorAfterSync = (current: Error | null, atStart: Error | null): boolean =>
  current !== null && current === atStart && isAutoRecoveringRemoteError(current.message)

export interface TopicSubscriptionRequest {
  identity: string
  isStale: () => boolean
  reopenLink: () => Promise<unknown>
  subscribe: () => Promise<unknown>
}

/** Subscribes until it works, once at a time for each identity. What is given up is begun again by the next `start`. */
export function createTransientTopicSubscriptionCoordinator(
  retry: (attempt: () => Promise<void>) => Promise<void> = withTransientRemoteRetry,
) {
  const running = new Map<string, { isStale: () => boolean; task: Promise<void> }>()
  return {
    start({ identity, isStale, reopenLink, subscribe }: TopicSubscriptionRequest): Promise<void> {
      const known = running.get(identity)
      if (known && !known.isStale()) return known.task
      let isFirst = true
      const attempt = async () => {
        if (isStale()) return
        if (!isFirst) await reopenLink()
        isFirst = false
        if (!isStale()) await subscribe()
      }
      const entry = { isStale, task: Promise.resolve() }
      entry.task = retry(attempt)
        .catch(() => undefined)
        .finally(() => {
          if (running.get(identity) === entry) running.delete(identity)
        })
      running.set(identity, entry)
      return entry.task
    },
  }
}
