import { useDeviceProviders } from '../providers/use-device-providers'
import { LegacyModelPickerSheet } from './legacy-model-picker-sheet'
import type { ModelPickerProps } from './picker-props'
import { UnifiedModelPickerSheet } from './unified-model-picker-sheet'

/** Where a model is chosen, whatever for: a task, a new one, a companion. */
export function ModelPickerSheet(props: ModelPickerProps) {
  const directory = useDeviceProviders(props.deviceId)
  return directory.unsupported ? (
    <LegacyModelPickerSheet {...props} />
  ) : (
    <UnifiedModelPickerSheet {...props} directory={directory} />
  )
}
