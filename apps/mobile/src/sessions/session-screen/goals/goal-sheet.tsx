/*
 * Shows the goal of the session on screen in a sheet and carries out what the viewer does to it.
 * The status comes from the shared session store and is turned into the goal that the view draws.
 * Each action goes to the transport, and its answer is written back to the same store, so the
 * sheet redraws from there and not from a local copy.
 */
import { useMemo, useState, useSyncExternalStore } from 'react'
import type { GoalStatus } from 'tamber-shared/records'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { useStore } from '@/lib/use-store'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { remoteSessionStore as store } from '../../store/remote-session-store'
import { useSessionScreen } from '../session-screen-context'
import { readSessionGoal } from './goal-limits'
import { ContextSheetGoalView } from './goal-view'

/** The goal of the open task. */
export function GoalSheet() {
  const { t } = useTranslation()
  const { place, transport, sheet } = useSessionScreen()
  const { sessionId } = place
  const open = useStore(sheet, (shown) => (shown?.kind === 'goal' ? shown : null))
  const status = useSyncExternalStore(store.subscribe, () => store.getGoalStatus(sessionId) ?? null)
  const goal = useMemo(() => readSessionGoal(status), [status])
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  // Carries one goal action from press to result. The answer replaces the stored status, even when
  // it is null. If the call fails, the store keeps the old status and the view gets a readable
  // error; finally frees the buttons either way.
  const run = async (call: () => Promise<unknown>) => {
    setBusy(true)
    setError(null)
    try {
      store.setGoalStatus(sessionId, (await call()) as GoalStatus | null)
    } catch (failure) {
      setError(humanizeRemoteError(failure))
    } finally {
      setBusy(false)
    }
  }
  return (
    <ContextSheet
      visible={open !== null}
      title={t('interaction.contextSheet.goalLabel')}
      onClose={() => sheet.set(null)}
      testID="session.goalSheet"
    >
      <ContextSheetGoalView
        goal={goal}
        busy={busy}
        error={error}
        onSetGoal={(request) => void run(() => transport.goal.set({ sessionId, ...request }))}
        onPauseGoal={() => void run(() => transport.goal.pause(sessionId))}
        onResumeGoal={() => void run(() => transport.goal.resume(sessionId))}
        onClearGoal={() => void run(() => transport.goal.clear(sessionId))}
      />
    </ContextSheet>
  )
}
