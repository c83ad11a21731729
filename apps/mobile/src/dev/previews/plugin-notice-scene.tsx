/*
 * Draws the real plugin detail view and confirmation from one scenario, without carrying out what
 * the user chooses. The scenario is merged over healthy defaults into a row, a detail model and a
 * management state. That state is held locally, and a controller with replaced methods writes the
 * user's answer back to it, so notice and confirmation change together. The parent mounts the
 * scene under a new key for each scenario, which the local state relies on.
 */
import { useEffect, useMemo, useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { showAlert } from '@/platform/device/alerts'
import { PluginManagementConfirmation } from '@/plugins/management/management-confirmation'
import type { PluginManagementController, PluginManagementState } from '@/plugins/management/management-controller'
import { PluginNotice } from '@/plugins/management/plugin-notice'
import { usePluginManagement } from '@/plugins/management/use-plugin-management'
import { pluginDetailModel } from '@/plugins/screen/detail/plugin-detail-model'
import { PluginDetailView } from '@/plugins/screen/detail/plugin-detail-view'
import { ManagementOutcome } from '@/plugins/screen/management/management-outcome'
import { SettingsFailureNotice } from '@/plugins/screen/settings/settings-failure-notice'
import { settingsNoticeOf } from '@/plugins/screen/settings/settings-failures'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'
import type { PluginNoticeScenario } from './plugin-notice-scenarios'
import { QA_PERMISSIONS, QA_PLUGIN } from './qa-plugin'

/**
 * The spread of a scenario's usage over this is shallow: a scenario that gives setup replaces all
 * three of its fields.
 */
const USAGE = {
  ...{ taskUsable: true, hasSettings: true, approvalRequired: false, builtin: false, retired: false },
  setup: { state: 'ready', missing: [], expired: [] },
}
/**
 * Complete on purpose, so that a scenario can name single fields and the result is still a whole
 * PluginManagementState.
 */
const AT_REST: PluginManagementState = {
  ...{ online: true, busy: false, capability: 'supported', snapshot: null },
  ...{ operationId: null, receipt: null, outcome: 'idle', errorCode: null },
}
/**
 * Given to the view wherever a press should have no effect here; only the answers to management
 * change anything.
 */
const ignore = () => {}

/** A plugin's detail as it stands in one scenario. What is answered there counts until the scene is left. */
export function PluginNoticeScene({ scenario }: { scenario: PluginNoticeScenario }) {
  const { t } = useTranslation()
  const { reading, isOff = false, settings, isUnread } = scenario
  const management = useManagement(scenario.management)
  // The alert is raised outside the rendered tree, so it belongs in an effect and not in the
  // render. A reset mounts the scene again and so raises it again.
  useEffect(() => {
    if (isUnread) showAlert({ title: t('plugins.management.state.readFailed') })
  }, [isUnread, t])

  // The row offers the opposite of how the plugin stands: one that is off gets 'enable', one that
  // is on gets 'disable'.
  const row: RemoteCollectionRow = {
    ...QA_PLUGIN,
    item: { ...QA_PLUGIN.item, actions: [isOff ? { id: 'enable', label: 'On' } : { id: 'disable', label: 'Off' }] },
  }
  const facts = { usage: { ...USAGE, ...scenario.usage }, permissions: QA_PERMISSIONS }
  const blocks = [{ id: 'capabilities', primitive: 'plugin-capabilities', fallbackMarkdown: '', data: facts }]
  // Separate from the online field of the management state, which a scenario has to set for
  // itself, as 'offline-managementUnknown' does.
  const online = reading !== 'offline'
  // Undefined when the scenario has no settings failure. Whether the settings are open is decided
  // by the scenario's settings and not by this notice, so they open even when no notice comes of
  // them.
  const notice = settings && settingsNoticeOf(...settings)
  return (
    <>
      <PluginDetailView
        row={row}
        enabled={!isOff}
        busy={false}
        online={online}
        model={pluginDetailModel(row, { ...row.item, blocks }, online, reading === 'loading', reading === 'loadFailed')}
        settingsOpen={settings !== undefined}
        settingsContent={notice ? <SettingsFailureNotice notice={notice} /> : null}
        previewLabel={row.host.deviceName}
        notices={
          <>
            {scenario.hasUpdate ? (
              <PluginNotice
                title={t('plugins.management.updateAvailable', { version: '2.0.0' })}
                actions={[{ label: t('plugins.management.update'), onPress: ignore }]}
              />
            ) : null}
            <ManagementOutcome {...management} />
          </>
        }
        onEnabledChange={ignore}
        onOpen={ignore}
        onResolveStatus={ignore}
        onSettings={ignore}
        onReadme={ignore}
        onNewTask={ignore}
        onChooseTask={ignore}
      />
      <PluginManagementConfirmation {...management} active deviceName={row.host.deviceName} />
    </>
  )
}

/** An operation that stands where the scenario has it, and ends as the user answers. */
function useManagement(change?: Partial<PluginManagementState>) {
  // The real controller supplies the methods that are not replaced below; its own state is not
  // shown.
  const { controller: real } = usePluginManagement(QA_PLUGIN.host.deviceId, true, true, 'notices')
  // The change is read on mount only. A scene that got another scenario without a new key would
  // keep the old operation.
  const [state, setState] = useState<PluginManagementState>({ ...AT_REST, ...change })
  // Made anew whenever the state changes, because getState returns the state that this closure
  // captured. It stays null for as long as there is no real controller.
  const controller = useMemo((): PluginManagementController | null => {
    // Replaces the outcome alone. After an accepted confirmation the outcome is 'succeeded', while
    // the operationId and the receipt stay as they were.
    const end = async (outcome: PluginManagementState['outcome']) => setState((before) => ({ ...before, outcome }))
    return (
      real && {
        ...real,
        getState: () => state,
        answer: (accepted) => end(accepted ? 'succeeded' : 'cancelled'),
        // Looking up an operation with an unknown outcome ends in success here, without asking the
        // computer.
        reconcile: () => end('succeeded'),
      }
    )
  }, [real, state])
  return { state, controller }
}
