import { useCallback, useEffect, useState } from 'react'
import { appState } from '@/platform/device/app-state'
import { useFocusEffect } from '@/ui/navigation/use-focus-effect'
import { getQuotes, subscribeQuotes } from './mobile-composer-drafts'
import { openSessionDraft, type SessionDraft } from './session-draft'

/** What is being written in a composer, on the screen and on the disk. `scope` is the task's id, or a composer's name. */
export function useComposerDraft(scope: string, onError: (text: string) => void): SessionDraft {
  const [draft] = useState(() => openSessionDraft(scope))
  // Other screens may have written something for this composer while it lay beneath them.
  useFocusEffect(
    useCallback(() => {
      const hydrate = () => void draft.hydrate().then((failure) => failure && onError(failure))
      hydrate()
      const unsubscribe = subscribeQuotes(scope, () => getQuotes(scope).length > 0 && hydrate())
      return () => {
        unsubscribe()
        void draft.flush()
      }
    }, [draft, scope, onError]),
  )
  useEffect(() => {
    // The system may end the app at any moment after it has left the screen.
    const unsubscribe = appState.subscribe(() => void draft.flush())
    return () => {
      unsubscribe()
      void draft.flush()
    }
  }, [draft])
  return draft
}
