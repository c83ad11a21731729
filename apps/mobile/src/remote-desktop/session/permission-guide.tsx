/*
 * Shows which system permissions the computer still lacks and asks it again at a steady interval,
 * so the rows follow what somebody changes over there. Once both screen recording and input are
 * granted, it calls onReady. A separate button asks the computer to open its own guide; both
 * requests report through one shared notice.
 */
import { useEffect, useRef, useState } from 'react'
import { type DesktopPermissions, desktopPermissionReady } from 'tamber-shared/remote-desktop/protocol'
import { useTranslation } from '@/i18n/use-translation'
import { every } from '@/lib/clock'
import { asRecord } from '@/lib/read-record'
import { appState } from '@/platform/device/app-state'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { ActionInfoRow, InfoRow } from '@/ui/settings-rows/settings-rows'
import type { DesktopRequester } from '../viewing/viewer-session'

const CHECK_MS = 2_000

type Notice = 'permissionCheckFailed' | 'permissionGuideOpened' | 'permissionActionFailed'

interface PermissionGuideProps {
  initial: DesktopPermissions | undefined
  request: DesktopRequester
  onReady: () => void
}

/** What the computer's system still has to allow. Follows along while somebody sees to it there. */
export function PermissionGuide({ initial, request, onReady }: PermissionGuideProps) {
  const { t } = useTranslation()
  // Starts from what the session already knows, so the rows can be filled before the first check
  // has answered.
  const [permissions, setPermissions] = useState<DesktopPermissions>(initial ?? {})
  const [notice, setNotice] = useState<Notice | null>(null)
  const [isOpening, setOpening] = useState(false)
  // Holds the newest callback, so that a parent passing a new function on each render does not
  // restart the polling effect.
  const ready = useRef(onReady)
  ready.current = onReady
  useEffect(() => {
    let isAsking = false
    let isCurrent = true
    const check = async () => {
      // Skips a round while the last question is unanswered or the app is not in front, so slow
      // answers do not pile up.
      if (isAsking || appState.get() !== 'active') return
      isAsking = true
      const answer = asRecord(await request({ op: 'permissions', action: 'check' }).catch(() => null))
      isAsking = false
      // The answer may arrive after unmounting or after request has changed; it must then neither
      // set state nor report readiness.
      if (!isCurrent) return
      // A failed check leaves the last known permissions in the rows and only adds a notice.
      if (!answer) {
        setNotice('permissionCheckFailed')
        return
      }
      // A good check takes back only the notice of a failed check. What the guide button reported
      // stays, or the next round would wipe it.
      setNotice((shown) => (shown === 'permissionCheckFailed' ? null : shown))
      setPermissions(answer)
      if (desktopPermissionReady(answer.screenRecording) && desktopPermissionReady(answer.accessibility))
        ready.current()
    }
    const end = every(CHECK_MS, () => void check())
    return () => {
      isCurrent = false
      end()
    }
  }, [request])
  // The row is disabled while this runs, and the old notice goes first so that the outcome shown
  // belongs to this press.
  const openThere = async () => {
    setOpening(true)
    setNotice(null)
    const answer = await request({ op: 'permissions', action: 'guide' }).catch(() => null)
    setOpening(false)
    setNotice(answer ? 'permissionGuideOpened' : 'permissionActionFailed')
  }
  // A state not yet known shows as an ellipsis, so that nobody is told a permission is missing
  // before the computer has said so.
  const text = (state: string | undefined) => {
    if (desktopPermissionReady(state)) return t('remoteDesktop.permissionGranted')
    return state === undefined || state === 'unknown' ? '…' : t('remoteDesktop.permissionMissing')
  }
  return (
    <SettingsGroup messages={[notice !== null && { text: t(`remoteDesktop.${notice}`) }]}>
      <InfoRow
        label={t('remoteDesktop.permissionScreen')}
        value={text(permissions.screenRecording)}
        testID="remoteDesktop.permissionScreen"
      />
      <InfoRow label={t('remoteDesktop.permissionInput')} value={text(permissions.accessibility)} />
      <ActionInfoRow
        chevron={false}
        disabled={isOpening}
        label={t('remoteDesktop.permissionOpen')}
        onPress={() => void openThere()}
        testID="remoteDesktop.permissionOpen"
      />
    </SettingsGroup>
  )
}
