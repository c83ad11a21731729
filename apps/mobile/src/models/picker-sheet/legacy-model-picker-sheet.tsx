import { useEffect, useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { ContextSheetError, ContextSheetGroup } from '@/ui/context-sheet/context-sheet-rows'
import { mobileAgentLabel } from '../agents/agent-names'
import { useAgentCapabilities } from '../catalog/use-agent-capabilities'
import { MobileAgentSwitcher } from '../pickers/agent-switcher'
import { ModelOptionsSheetView } from '../pickers/model-options-view'
import { MobileModelPickerList } from '../pickers/model-picker-list'
import { reconcileEffortForModel } from '../providers/model-sections'
import { useDeviceApiKeyStatus } from '../providers/use-device-model-meta'
import type { ChosenModel, ModelPickerProps } from './picker-props'

/** For computers that don't tell who delivers their models: those that each agent lists itself. */
export function LegacyModelPickerSheet(props: ModelPickerProps) {
  const { visible, deviceId, agents, selection, disabled, error, onClose, onSelect, testID = 'models' } = props
  const { t } = useTranslation()
  const own = selection?.agentKind ?? agents[0] ?? 'claude-code'
  const [agent, setAgent] = useState(own)
  useEffect(() => {
    if (visible) setAgent(own)
  }, [visible, own])
  const { capabilities, loading, error: readError } = useAgentCapabilities(deviceId, agent)
  const apiKeyStatus = useDeviceApiKeyStatus(deviceId)
  const options = capabilities?.availableModels ?? []
  const inForce = agent === own ? selection : null
  const active = options.find(({ id }) => id === inForce?.modelId)
  const offersSpeed = capabilities?.hasFastMode === true && active?.supportsFastMode === true

  const choose = async (choice: Omit<ChosenModel, 'providerId' | 'agent'>) => {
    const isTaken = await onSelect({ ...choice, providerId: null, agent })
    if (isTaken && choice.modelId !== active?.id) onClose()
  }
  return (
    <ContextSheet visible={visible} title={t('models.picker.title')} onClose={onClose} testID={testID}>
      {error ? <ContextSheetError text={error} /> : null}
      {agents.length > 1 ? (
        <ContextSheetGroup
          label={t('session.info.agent')}
          footer={agent === own ? undefined : t('models.picker.agentSwitchHint', { agent: mobileAgentLabel(agent) })}
        >
          <MobileAgentSwitcher value={agent} onChange={async (next) => setAgent(next)} disabled={disabled} />
        </ContextSheetGroup>
      ) : null}
      {active && inForce ? (
        <ModelOptionsSheetView
          model={{ ...active, displayName: active.label }}
          provider={null}
          providerId={null}
          contextWindow={active.contextWindow ?? 0}
          selected
          selectedEffort={inForce.effort}
          selectedFastMode={inForce.fastMode}
          onChangeSelectedEffort={(effort) => void choose({ modelId: active.id, effort, fast: inForce.fastMode })}
          onChangeSelectedFastMode={(fast) => void choose({ modelId: active.id, effort: inForce.effort, fast })}
          agentKind={agent}
          capabilities={capabilities}
          fastEditable={offersSpeed}
          disabled={disabled}
          testID={`${testID}.options`}
        />
      ) : null}
      <MobileModelPickerList
        providerRows={[]}
        flatOptions={options}
        activeModelId={active?.id}
        apiKeyStatus={apiKeyStatus}
        loading={loading}
        disabled={disabled}
        emptyHint={readError ?? undefined}
        loadingHint={t('session.screen.readingCapabilities', { agent: mobileAgentLabel(agent) })}
        onSelectFlatModel={(model) =>
          void choose({
            modelId: model.id,
            effort: reconcileEffortForModel(model, selection?.effort ?? ''),
            fast: capabilities?.hasFastMode && model.supportsFastMode ? (selection?.fastMode ?? false) : false,
          })
        }
        testID={`${testID}.model`}
      />
    </ContextSheet>
  )
}
