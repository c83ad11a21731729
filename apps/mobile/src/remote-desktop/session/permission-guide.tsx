import { useEffect, useRef, useState } from 'react'
import { type DesktopPermissions, desktopPermissionReady } from 'tamber-shared/remote-desktop/protocol'
import { useTranslation } from '@/i18n/use-translation'
import { every } from '@/lib/clock'
import { asRecord } from '@/lib/read-record'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { ActionInfoRow, InfoRow } from '@/ui/settings-rows/settings-rows'
import type { DesktopRequester } from '../viewing/viewer-session'

const CHECK_MS = 2_000

interface PermissionGuideProps {
  initial: DesktopPermissions | undefined
  request: DesktopRequester
  onReady: () => void
}

/** What the computer's system still has to allow. Follows along while somebody sees to it there. */
export function PermissionGuide({ initial, request, onReady }: PermissionGuideProps) {
  const { t } = useTranslation()
  const [permissions, setPermissions] = useState<DesktopPermissions>(initial ?? {})
  const ready = useRef(onReady)
  ready.current = onReady
  useEffect(() => {
    let isAsking = false
    const check = async () => {
      if (isAsking) return
      isAsking = true
      const answer = asRecord(await request({ op: 'permissions', action: 'check' }).catch(() => null))
      isAsking = false
      if (!answer) return
      setPermissions(answer)
      if (desktopPermissionReady(answer.screenRecording) && desktopPermissionReady(answer.accessibility))
        ready.current()
    }
    return every(CHECK_MS, () => void check())
  }, [request])
  const text = (state: string | undefined) => {
    if (desktopPermissionReady(state)) return t('remoteDesktop.permissionGranted')
    return state === undefined || state === 'unknown' ? '…' : t('remoteDesktop.permissionMissing')
  }
  return (
    <SettingsGroup>
      <InfoRow
        label={t('remoteDesktop.permissionScreen')}
        value={text(permissions.screenRecording)}
        testID="remoteDesktop.permissionScreen"
      />
      <InfoRow label={t('remoteDesktop.permissionInput')} value={text(permissions.accessibility)} />
      <ActionInfoRow
        chevron={false}
        label={t('remoteDesktop.permissionOpen')}
        onPress={() => void request({ op: 'permissions', action: 'guide' }).catch(() => undefined)}
        testID="remoteDesktop.permissionOpen"
      />
    </SettingsGroup>
  )
}
