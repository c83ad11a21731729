/*
 * Shows in the settings which relay is in use and offers to join another or leave it. The relay
 * comes from a hook, so the rows follow it: without one, only the row for joining remains. Leaving
 * runs through useLeave, which asks first and keeps the busy and failed marks that the group
 * displays.
 */
import { useState } from 'react'
import { clearSelfHostedRelay, useSelfHostedRelay } from '@/device-link/own-relay/relay-settings'
import { useTranslation } from '@/i18n/use-translation'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { ActionInfoRow, InfoRow } from '@/ui/settings-rows/settings-rows'
import { showConfirm } from '@/ui/sheets/confirm'

/** Over whose relay this phone reaches its computers. */
export function RelayGroup() {
  const { t } = useTranslation()
  const push = useGuardedPush()
  const relay = useSelfHostedRelay()
  // Hooks must run on every render, so this one is called without a relay too; the row that starts
  // leaving is then not drawn.
  const { leave, isBusy, hasFailed } = useLeave(relay?.name ?? '')
  const ownerName = relay?.shared?.ownerName
  // The owner's name is checked at run time, and anything but a non-empty string falls back to the
  // general hint.
  const sharedBy = typeof ownerName === 'string' && ownerName ? t('relay.settings.sharedBy', { name: ownerName }) : null
  return (
    <SettingsGroup
      title={t('relay.settings.title')}
      footer={sharedBy ?? t(relay ? 'relay.settings.hintOwn' : 'relay.settings.hintService')}
      messages={[hasFailed && { text: t('relay.settings.leaveFailed'), testID: 'settings.ownRelay.message' }]}
      testID="settings.ownRelay"
    >
      {relay ? <InfoRow label={relay.name} value={relay.baseUrl} testID="settings.ownRelay.active" /> : null}
      <ActionInfoRow
        label={t(relay ? 'relay.settings.joinAnother' : 'relay.settings.join')}
        onPress={() => push('/relay-join')}
        testID="settings.ownRelay.join"
      />
      {relay ? (
        <ActionInfoRow
          label={t('relay.settings.leave')}
          destructive
          chevron={false}
          disabled={isBusy}
          onPress={() => void leave()}
          testID="settings.ownRelay.leave"
        />
      ) : null}
    </SettingsGroup>
  )
}

function useLeave(name: string) {
  const { t } = useTranslation()
  const [isBusy, setBusy] = useState(false)
  const [hasFailed, setFailed] = useState(false)
  const leave = async () => {
    // An earlier failure disappears as soon as the user tries again, even if they then cancel.
    setFailed(false)
    const isSure = await showConfirm({
      title: t('relay.settings.leaveTitle', { name }),
      message: t('relay.settings.leaveBody'),
      cancelLabel: t('session.common.cancel'),
      confirmLabel: t('relay.settings.leave'),
      ...{ destructive: true, cancelable: true },
    })
    if (!isSure) return
    // Set only after the answer, so the row isn't disabled while the question is open.
    setBusy(true)
    // The catch turns a failure into a message and lets the next line run; otherwise the row would
    // stay disabled.
    await clearSelfHostedRelay().catch(() => setFailed(true))
    setBusy(false)
  }
  return { leave, isBusy, hasFailed }
}
