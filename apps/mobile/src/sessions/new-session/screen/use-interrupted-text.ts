import { useEffect } from 'react'
import { mobileDurableOutbox as outbox } from '../../outbox/records/mobile-outbox'
import type { CreationRecord } from '../creation/creation-records'
import { mergeNewSessionEditFollowUps } from '../creation/edit-draft'
import { hasLiveNewSessionCreation } from '../creation/session-creations'

/**
 * When the app has ended in the middle of sending, it takes a moment until it is certain that no task came of it. The
 * text then comes to the screen that is open already, as long as nothing stands there.
 */
export function useInterruptedText(
  isUntouched: boolean,
  findWaiting: () => CreationRecord | null,
  onFound: (record: CreationRecord) => void,
): void {
  useEffect(() => {
    if (!isUntouched) return
    let isLive = true
    const look = () => {
      const record = findWaiting()
      // One that failed in this run returns by its own task's screen.
      if (!isLive || !record || hasLiveNewSessionCreation(record.item.sessionId)) return
      isLive = false
      mergeNewSessionEditFollowUps(record).then(onFound, () => onFound(record))
    }
    const unsubscribe = outbox.subscribe(look)
    return () => {
      isLive = false
      unsubscribe()
    }
  }, [isUntouched, findWaiting, onFound])
}
