import { useLocalSearchParams } from 'expo-router'
import { useCallback, useEffect, useState } from 'react'
import { NEW_TASK_DESTINATION, shareBatches } from '@/incoming-shares/share-batches'
import { ConversationPaneLayout } from '@/ui/panes/conversation-pane-layout'
import { activateCurrentOutbox, mobileDurableOutbox as outbox } from '../../outbox/records/mobile-outbox'
import { outboxStorageKey } from '../../outbox/records/outbox-record'
import { type CreationRecord, findNewSessionEditDraft } from '../creation/creation-records'
import { mergeNewSessionEditFollowUps } from '../creation/edit-draft'
import { NewSessionForm } from './new-session-form'
import { type NewSessionParams, readNewSessionParams } from './new-session-params'

/** Begins a task: what is to be done, and where and with what. A text that could not become a task comes back here. */
export function NewRemoteSessionScreen() {
  const params = readNewSessionParams(useLocalSearchParams())
  const { isReady, record, takeUp, find } = useTextThatWaits(params)
  return (
    <ConversationPaneLayout>
      {isReady ? (
        <NewSessionForm
          key={record ? outboxStorageKey(record) : 'new'}
          params={params}
          recovering={record}
          onKept={takeUp}
          findWaiting={find}
        />
      ) : null}
    </ConversationPaneLayout>
  )
}

/** The failed task that the user comes back from, or the last one that still waits for another try. */
function useTextThatWaits({ recoverySessionId, deviceId, workingDir, suggestion, draft }: NewSessionParams) {
  // What another app has shared for a new task is no part of an old text either.
  const [bringsShare] = useState(() => shareBatches.head.get()?.destination === NEW_TASK_DESTINATION)
  const asksForSomethingNew = Boolean(workingDir || suggestion || draft || bringsShare)
  const find = useCallback(() => {
    if (recoverySessionId) return findNewSessionEditDraft(outbox, { sessionId: recoverySessionId })
    return asksForSomethingNew ? null : findNewSessionEditDraft(outbox, { deviceId })
  }, [recoverySessionId, asksForSomethingNew, deviceId])
  // Without the ledger nobody knows whether something waits.
  const [state, setState] = useState<{ record: CreationRecord | null } | null>(
    asksForSomethingNew && !recoverySessionId ? { record: null } : null,
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies: what the screen was opened for does not change
  useEffect(() => {
    if (state) return
    let isLive = true
    const open = async () => {
      await activateCurrentOutbox()
      const found = find()
      return found && mergeNewSessionEditFollowUps(found)
    }
    open()
      .catch(() => find())
      .then((record) => isLive && setState({ record }))
    return () => {
      isLive = false
    }
  }, [])
  return {
    isReady: state !== null,
    record: state?.record ?? null,
    takeUp: useCallback((record: CreationRecord) => setState({ record }), []),
    find,
  }
}
