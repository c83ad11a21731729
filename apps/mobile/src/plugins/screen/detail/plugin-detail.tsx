/*
 * Draws the page of one plugin on one computer from two sources that are joined by the plugin's
 * id. usePluginDetail reads the plugin from the device and supplies the row, the status model and
 * the on/off switch; the management snapshot supplies the installed record behind the settings
 * card, the update notice and the draft command. Steps to settings and readme leave through
 * onEnter, while tasks are opened here through the router. The only state kept here is whether the
 * task picker is showing.
 */
import { type Href, useRouter } from 'expo-router'
import { useMemo, useState } from 'react'
import { marketItemMatchesPlugin, pluginApprovalToken } from 'tamber-shared/plugin-records/management'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { readText } from '@/lib/read-record'
import { showAlert } from '@/platform/device/alerts'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { addTextToDraft } from '@/sessions/composer/drafts/add-text-to-draft'
import { newSessionRoute } from '@/sessions/new-session/new-session-entry'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import { PluginNotice } from '../../management/plugin-notice'
import { pluginUiApprovalNotice } from '../../management/ui-approval-notice'
import type { PluginManagement } from '../../management/use-plugin-management'
import { ManagementOutcome } from '../management/management-outcome'
import { PluginTaskPicker } from '../requests/task-picker'
import { PluginSettingsCard } from '../settings/plugin-settings-card'
import type { PluginStep } from '../use-plugin-place'
import { PluginDetailView } from './plugin-detail-view'
import { usePluginDetail } from './use-plugin-detail'

interface DetailProps {
  row: RemoteCollectionRow
  online: boolean
  active: boolean
  settingsOpen: boolean
  management: PluginManagement
  onChanged: () => unknown
  onOpen: (row: RemoteCollectionRow, surface?: string) => void
  onEnter: (step: PluginStep) => void
  onUpdate: () => void
}

export function PluginDetail(props: DetailProps) {
  const { online, active, settingsOpen, management, onEnter } = props
  const { t } = useTranslation()
  const router = useRouter()
  const push = useGuardedPush()
  const { openLink } = useDeviceLinkOperations()
  const [picksTask, setPicksTask] = useState(false)
  const detail = usePluginDetail(props.row, online, props.onChanged)
  // This row is the list row with the freshly read resource laid over it, so what follows uses it
  // rather than props.row.
  const { row, model, enabled, isToggling, setEnabled, reload } = detail
  const { deviceId, deviceName } = row.host
  const { state } = management
  const instanceId = row.item.ref.id
  // Undefined until the snapshot has arrived and lists this plugin. The settings, the update
  // notice and the command all wait for it.
  const installed = state?.snapshot?.wisps.find(({ instanceKey }) => instanceKey === instanceId)
  // A market item counts only if it is marked as updatable and matches the installed record.
  // Without an installed record nothing can match.
  const update = state?.snapshot?.market.items.find(
    (item) => installed && item.installState === 'update-available' && marketItemMatchesPlugin(item, installed),
  )
  const approval = installed ? pluginApprovalToken(installed) : ''
  // Kept as one object so that the settings card gets a new identity only when the device, the
  // plugin or its approval token changes, not on every render.
  const identity = useMemo(
    () => ({ deviceId, instanceId, expectedInstalledApproval: approval }),
    [deviceId, instanceId, approval],
  )
  const uiNotice = pluginUiApprovalNotice(installed, management, t)
  // An outcome that is running, awaiting confirmation or unknown blocks the update button even
  // when busy is not set, so a second operation isn't started on top of an unsettled one.
  const isAtWork = state?.busy === true || ['running', 'confirmation', 'unknown'].includes(state?.outcome ?? '')

  const command = readText(installed?.manifest.command)
  // Text to start a draft with: the command "notes" gives "$notes " with a space after it, ready
  // for more words. Without a command no draft text is passed on.
  const begin = command ? `$${command} ` : ''
  // Does what the model proposes for the present status. Settings and reconnect both lead to the
  // settings step, a failed connection ends in an alert, and any other action reads the plugin
  // again.
  const resolveStatus = () => {
    if (model.statusAction === 'enable') void setEnabled(true)
    else if (model.statusAction === 'settings' || model.statusAction === 'reconnect') onEnter({ kind: 'settings' })
    else if (model.statusAction === 'connect')
      openLink(deviceId).catch(() => showAlert({ title: t('plugins.detail.status.offline') }))
    else reload()
  }
  // Closes the picker first, then waits for the draft to be extended before it navigates, so the
  // command has been handed over by the time the session opens. The time in
  // focusComposerRequestKey makes each pick a new request, even for the same session.
  const beginInTask = async (sessionId: string) => {
    setPicksTask(false)
    if (begin) await addTextToDraft(sessionId, begin)
    router.push({
      pathname: '/sessions/[sessionId]',
      params: { sessionId, deviceId, focusComposerRequestKey: String(Date.now()) },
    })
  }
  return (
    <>
      <PluginDetailView
        row={row}
        enabled={enabled}
        busy={isToggling}
        online={online}
        model={model}
        settingsOpen={settingsOpen}
        settingsContent={
          installed ? (
            <PluginSettingsCard identity={identity} active={active} />
          ) : (
            <PluginNotice title={t(online ? 'plugins.opening' : 'plugins.notConnected')} />
          )
        }
        previewLabel={deviceName}
        notices={
          <>
            {uiNotice ? <PluginNotice {...uiNotice} /> : null}
            {update && installed ? (
              <PluginNotice
                title={t('plugins.management.updateAvailable', { version: update.version })}
                testID="plugins.update"
                actions={[
                  {
                    ...{ label: t('plugins.management.update'), testID: 'plugins.update.start' },
                    ...{ disabled: !online || isAtWork, onPress: props.onUpdate },
                  },
                ]}
              />
            ) : null}
            <ManagementOutcome {...management} />
          </>
        }
        onEnabledChange={(on) => void setEnabled(on)}
        onOpen={() => props.onOpen(row, model.mainSurface)}
        onResolveStatus={resolveStatus}
        onSettings={() => onEnter({ kind: 'settings' })}
        onReadme={() => onEnter({ kind: 'readme' })}
        onNewTask={() => push(newSessionRoute({ deviceId, deviceName, ...(begin && { draft: begin }) }) as Href)}
        onChooseTask={() => setPicksTask(true)}
      />
      <PluginTaskPicker
        deviceId={deviceId}
        visible={picksTask}
        onClose={() => setPicksTask(false)}
        onSelect={(sessionId) => void beginInTask(sessionId)}
      />
    </>
  )
}
