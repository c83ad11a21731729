/*
 * Shows the model sheet once and turns what happens there into one answer for the plugin: a route,
 * or null when the sheet is closed. The sheet is hidden before either answer goes out.
 */
import { useState } from 'react'
import { AGENT_KINDS, rowAgentKind } from 'tamber-shared/agent-kind'
import type { PluginModelSelection } from 'tamber-shared/plugin-channel/settings'
import { ModelPickerSheet } from '@/models/picker-sheet/model-picker-sheet'

interface PickerProps {
  deviceId: string
  onAnswer: (route: PluginModelSelection | null) => void
}

/** A plugin wants to know with which model to work. */
export function PluginModelPicker({ deviceId, onAnswer }: PickerProps) {
  const [isOpen, setOpen] = useState(true)
  return (
    <ModelPickerSheet
      visible={isOpen}
      onClose={() => {
        setOpen(false)
        onAnswer(null)
      }}
      deviceId={deviceId}
      agents={AGENT_KINDS}
      selection={null}
      otherComputers
      onSelect={async ({ agent, modelId, providerId, effort, fast }, target) => {
        setOpen(false)
        const route = {
          agentKind: rowAgentKind(agent),
          providerId: providerId ?? '',
          model: modelId,
          effort,
          fastMode: fast,
        }
        // A pick without a provider is answered with null, just like closing the sheet. The
        // computer's id is added only when the pick came with a target.
        onAnswer(providerId ? { ...route, ...(target && { agentDeviceId: target.deviceId }) } : null)
        return true
      }}
      testID="plugins.modelPicker"
    />
  )
}
