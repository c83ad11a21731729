/*
 * Shows a failed automation run as a notice and remembers on the device when it has been put away.
 * The dismissal is read from key-value storage under a key for the device and session, then
 * compared with the `run` passed in. Nothing is drawn until that read has ended, so a dismissed
 * failure does not flash up first.
 */
import { useEffect, useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { asRecord, parseJson, readNumber, readText } from '@/lib/read-record'
import { keyValueStore } from '@/platform/storage/key-value-store'
import {
  compareFailedScheduleRuns,
  type FiredRun,
  scheduleFailureMessageKey,
} from '@/resources/schedules/schedule-failures'
import type { FailedScheduleRunRef } from '@/resources/schedules/session-schedule-index'
import { spacing } from '@/theme/tokens'
import { ErrorNotice } from '@/ui/notices/error-notice'
import { AgentErrorDetails } from '../../conversation-view/bubble/agent-error-details'
import { useSessionScreen } from '../session-screen-context'

/**
 * A dismissal counts only with both a run id and a firing time. Anything less reads as null, and
 * the notice is shown.
 */
function readDismissal(text: string | null): FiredRun | null {
  const record = asRecord(parseJson(text ?? ''))
  const runId = readText(record?.runId)
  const firedAt = readNumber(record?.firedAt)
  return runId === null || firedAt === null ? null : { runId, firedAt }
}

interface FailedScheduleProps {
  run: FailedScheduleRunRef
  onDiagnose: (error: { message: string; details: string }) => void
}

/** The automation behind this task failed. Once put away, only a later failure shows again. */
export function FailedScheduleNotice({ run, onDiagnose }: FailedScheduleProps) {
  const { t } = useTranslation()
  const { place } = useSessionScreen()
  // One for each task: hiding a failure here must not hide those of other tasks.
  const key = `scheduleFailureDismissal:${place.deviceId}:${place.sessionId}`
  // The key is kept with the result so that an answer for one session is not applied to another.
  const [loaded, setLoaded] = useState<{ key: string; dismissed: FiredRun | null } | null>(null)
  useEffect(() => {
    let isCurrent = true
    const finish = (text: string | null) => isCurrent && setLoaded({ key, dismissed: readDismissal(text) })
    // A failed read is treated as no dismissal, so a storage fault shows the failure and does not
    // hide it. After a key change or unmount, `isCurrent` makes a late answer do nothing.
    keyValueStore.getItem(key).then(finish, () => finish(null))
    return () => {
      isCurrent = false
    }
  }, [key])
  // Also covers the render just after a key change, when `loaded` still belongs to the former
  // session and the effect has not run yet.
  if (loaded?.key !== key) return null
  const { dismissed } = loaded
  // Zero counts as dismissed too, which keeps the very run that was put away hidden.
  if (dismissed && compareFailedScheduleRuns(dismissed, run) >= 0) return null
  const dismiss = () => {
    const { runId, firedAt } = run
    // State comes first, so the notice goes at once without waiting for storage. If the write
    // fails, the error is swallowed and the dismissal lasts only as long as this state does.
    setLoaded({ key, dismissed: { runId, firedAt } })
    keyValueStore.setItem(key, JSON.stringify({ runId, firedAt })).catch(() => undefined)
  }
  const message = t(`session.failedScheduleNotice.${scheduleFailureMessageKey(run)}`, { name: run.missingPlugin?.name })
  const details = run.errorMsg
  return (
    <ErrorNotice
      message={message}
      onDismiss={dismiss}
      dismissLabel={t('session.failedScheduleNotice.dismissTitle')}
      style={{ marginBottom: spacing.sm }}
      testID="session.failedScheduleNotice"
    >
      {details ? <AgentErrorDetails message={details} onDiagnose={() => onDiagnose({ message, details })} /> : null}
    </ErrorNotice>
  )
}
