/*
 * Renders what one computer's plugins need answered before a task: a question about a waiting
 * plugin, a button to check an operation whose outcome is unknown, and the confirmation dialog.
 * All three draw on the same `usePluginManagement` result, so an action in one shows up in the
 * others through the shared state.
 */
import { pluginNeedsUiApproval } from 'tamber-shared/plugin-records/management'
import { useTranslation } from '@/i18n/use-translation'
import { isScopedPeer } from '@/labels/computers/scoped-peers'
import { PluginManagementConfirmation } from './management-confirmation'
import { PluginNotice } from './plugin-notice'
import { pluginUiApprovalNotice } from './ui-approval-notice'
import { usePluginManagement } from './use-plugin-management'

interface EnablePromptProps {
  deviceId: string
  deviceName: string
  /** Absent for a task that does not exist yet. */
  sessionId?: string
  online: boolean
  active: boolean
}

/** Before a task begins: may the plugins of its computer show their own pages in it? */
export function PluginUiEnablePrompt(props: EnablePromptProps) {
  // The check sits outside `EnablePrompt` so that its hooks run only for a computer with an id
  // that is not a scoped peer.
  return props.deviceId && !isScopedPeer(props.deviceId) ? <EnablePrompt {...props} /> : null
}

function EnablePrompt({ deviceId, deviceName, sessionId = 'new-task', online, active }: EnablePromptProps) {
  const { t } = useTranslation()
  // The final `true` limits this to prompts: the controller gets its display from the shared reads
  // and is not created before they exist.
  const management = usePluginManagement(deviceId, online, active, sessionId, true)
  const { state, controller } = management
  if (!active || !state || !controller) return null
  // One plugin is asked about at a time; once the snapshot shows it approved or put off, the next
  // one takes its place.
  const waiting = state.snapshot?.wisps.find((plugin) => pluginNeedsUiApproval(plugin) && !plugin.uiPromptSuppressed)
  const notice = pluginUiApprovalNotice(waiting, management, t, true)
  return (
    <>
      {notice ? <PluginNotice compact {...notice} /> : null}
      {state.outcome === 'unknown' ? (
        <PluginNotice
          compact
          icon="warning"
          title={t('plugins.notice.title.resultUnknown')}
          actions={[
            {
              ...{ label: t('plugins.management.checkResult'), testID: 'plugins.management.checkResult' },
              ...{ disabled: !online || state.busy, onPress: () => void controller.reconcile() },
            },
          ]}
        />
      ) : null}
      <PluginManagementConfirmation
        key={`${deviceId}:${state.operationId ?? 'idle'}`}
        {...management}
        active={active && online}
        deviceName={deviceName}
      />
    </>
  )
}
