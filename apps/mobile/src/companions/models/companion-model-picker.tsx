import { draftModelMemoryFor } from '@/models/choices/draft-model-memory'
import { ModelPickerSheet } from '@/models/picker-sheet/model-picker-sheet'
import { agentKindOf, type CompanionModelRoute } from './model-routes'

interface PickerProps {
  visible: boolean
  /** The companion's own computer. */
  deviceId: string
  /** The one to change; missing for a new one. */
  route?: CompanionModelRoute
  onClose(): void
  onSelect(route: CompanionModelRoute): void
}

/** Chooses one model for a companion, among those of its computer and of the user's others. */
export function CompanionModelPicker({ visible, deviceId, route, onClose, onSelect }: PickerProps) {
  return (
    <ModelPickerSheet
      {...{ visible, deviceId, onClose }}
      agents={['claude-code', 'codex', 'pi']}
      selection={{
        agentKind: route ? agentKindOf(route) : 'pi',
        modelId: route?.model ?? '',
        providerId: route?.providerId ?? null,
        effort: route?.effort ?? '',
        fastMode: route?.fastMode ?? false,
        agentDeviceId: route?.agentDeviceId ?? null,
      }}
      existingSessionRoute
      otherComputers
      modelMemory={draftModelMemoryFor(deviceId)}
      onSelect={async ({ agent, modelId, providerId, effort, fast }, target) => {
        onSelect({
          harness: agent === 'claude-code' ? 'claude' : agent,
          ...{ model: modelId, providerId, effort: effort ?? '', fastMode: fast },
          ...(target && { agentDeviceId: target.deviceId }),
        })
        return true
      }}
      testID="companionModels.picker"
    />
  )
}
