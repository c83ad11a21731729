/*
 * Shows a failed team start above the task it belongs to, with a way to dismiss it or try again.
 * The failure is taken out of the shared map into local state, on mount and whenever its key is
 * announced, and is put back on leaving if it is still unanswered.
 */
import { useEffect, useRef, useState } from 'react'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { spacing } from '@/theme/tokens'
import { ErrorNotice, ErrorNoticeAction } from '@/ui/notices/error-notice'
import { useSessionScreen } from '../../session-screen/session-screen-context'
import { createTeamHost } from '../actions/team-host'
import {
  rememberBrumeStartFailure,
  subscribeBrumeStartFailure,
  type TeamStartFailure,
  takeBrumeStartFailure,
} from './start-failures'
import { startTeamOfTask, teamStartKey } from './start-team'

/** The task has begun without the team that it was to have. */
export function TeamStartNotice() {
  const { t } = useTranslation()
  const { place, transport } = useSessionScreen()
  const { invoke } = useDeviceLinkOperations()
  const key = teamStartKey(place)
  const [failure, setFailure] = useState<TeamStartFailure | null>(null)
  const [busy, setBusy] = useState(false)
  // Lets the cleanup see the failure shown last; the effect's own closure would still hold the one
  // from when it ran.
  const shown = useRef(failure)
  shown.current = failure
  useEffect(() => {
    // If nothing is waiting under the key, the failure already on screen stays.
    const take = () => setFailure((held) => takeBrumeStartFailure(key) ?? held)
    take()
    const unsubscribe = subscribeBrumeStartFailure((changed) => changed === key && take())
    return () => {
      // Must come before the failure is put back, or this listener would hear the emit and take it
      // out again.
      unsubscribe()
      // Nobody has answered it: whoever comes back reads it again.
      if (shown.current) rememberBrumeStartFailure(key, shown.current)
      // When only the key changes, the component stays mounted, and the old task's failure would
      // appear under the new one.
      setFailure(null)
    }
  }, [key])
  if (!failure) return null
  const tryAgain = async () => {
    setBusy(true)
    // Clearing hides the notice during the attempt and marks the failure as answered. A new
    // failure is stored by startTeamOfTask and returns through the subscription.
    setFailure(null)
    await startTeamOfTask(createTeamHost(place.deviceId, transport, invoke), place, failure.form)
    setBusy(false)
  }
  return (
    <ErrorNotice
      message={failure.text}
      onDismiss={() => setFailure(null)}
      dismissLabel={t('session.common.cancel')}
      actions={<ErrorNoticeAction label={t('session.collab.tryAgain')} busy={busy} onPress={() => void tryAgain()} />}
      style={{ marginBottom: spacing.sm }}
      testID="collab.startFailure"
    />
  )
}
