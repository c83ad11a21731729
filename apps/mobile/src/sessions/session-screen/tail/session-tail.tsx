/*
 * Chooses which notices stand below the conversation. A failed scheduled run, when it is to be
 * told of, takes the place of the tail banner and the error line; otherwise these two appear
 * together or singly. The banner's state and actions come from useSessionTail, the error line from
 * a store on the screen that dismissing sets to null.
 */
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { shouldShowFailedScheduleNotice } from '@/resources/schedules/schedule-runs'
import { spacing } from '@/theme/tokens'
import { ErrorNotice } from '@/ui/notices/error-notice'
import { useSessionRunning } from '../../store/use-session-store'
import { TeamStartNotice } from '../../team/start/team-start-notice'
import { FailedScheduleNotice } from '../notices/failed-schedule-notice'
import { useLatestFailedRun } from '../notices/use-latest-failed-run'
import { useSessionScreen } from '../session-screen-context'
import { SessionTailBanner } from './session-tail-banner'
import { useErrorDiagnosis } from './use-error-diagnosis'
import { useHistoryRecovery } from './use-history-recovery'
import { useSessionTail } from './use-session-tail'

/** What stands between the conversation and the composer: how the last turn ended, and what went wrong just now. */
export function SessionTail() {
  // Kept apart from TailNotices, whose early returns would otherwise take the team notice away
  // with them.
  return (
    <>
      <TeamStartNotice />
      <TailNotices />
    </>
  )
}

function TailNotices() {
  const { t } = useTranslation()
  const screen = useSessionScreen()
  const { place, errorLine } = screen
  const diagnose = useErrorDiagnosis(screen)
  const error = useStore(errorLine)
  const { state, busy, proceed, dismiss } = useSessionTail()
  // Recovery is judged by the raw error of an error tail; a plain interruption has none and passes
  // null.
  const recoverHistory = useHistoryRecovery(screen, state?.kind === 'error-tail' ? state.rawError : null)
  const failedRun = useLatestFailedRun()
  const isRunning = useSessionRunning(place.sessionId)
  // Weighs the run against the tail state, the error line and whether the agent is running.
  const tellsOfRun = shouldShowFailedScheduleNotice({
    latestFailedRun: failedRun,
    tailError: state,
    error,
    running: isRunning,
  })
  if (failedRun && tellsOfRun) return <FailedScheduleNotice run={failedRun} onDiagnose={diagnose} />
  // Returns nothing rather than an empty View, whose bottom padding would still take up room.
  if (!state && !error) return null
  return (
    <View style={{ gap: spacing.sm, paddingBottom: spacing.sm }}>
      {state ? (
        <SessionTailBanner
          state={state}
          busy={busy}
          onContinue={() => void proceed()}
          onDismiss={dismiss}
          onRecoverHistory={recoverHistory}
          onDiagnose={diagnose}
        />
      ) : null}
      {error ? (
        <ErrorNotice
          message={error}
          onDismiss={() => errorLine.set(null)}
          dismissLabel={t('session.tail.dismissNotice')}
          testID="session.errorLine"
        />
      ) : null}
    </View>
  )
}
