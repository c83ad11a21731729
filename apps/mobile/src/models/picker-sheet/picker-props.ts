import type { AgentKind } from 'tamber-shared/agent-kind'
import type { ModelMemory } from '../choices/model-memory'
import type { SessionProviderGroup } from '../groups/provider-groups'
import type { MobileModelConfig } from '../unified/model-config'
import type { ModelSelection } from '../unified/picker-types'

/** Null where only the model is known: older computers don't tell who delivers theirs. */
export type ChosenModel = Omit<MobileModelConfig, 'providerId'> & { providerId: string | null }

export interface ModelPickerProps {
  visible: boolean
  onClose: () => void
  testID?: string
  /** The computer that holds the task, or will hold it. */
  deviceId: string
  /** A use with agent choices of its own, such as "session". */
  use?: string
  agents: readonly AgentKind[]
  selection: ModelSelection | null
  /** The task exists: it keeps sources that no new one could have. */
  existingSessionRoute?: boolean
  /** The accounts that stand in for each other, in which the task works. */
  providerGroup?: SessionProviderGroup | null
  modelMemory?: ModelMemory
  /** Models of the user's other computers and of shared providers are offered too. */
  otherComputers?: boolean
  subscriptionTaskId?: string
  disabled?: boolean
  /** Why the last choice was not taken. */
  error?: string | null
  /** False: nothing has changed. */
  onSelect: (config: ChosenModel, target?: AgentTarget) => Promise<boolean>
}

/** The computer or share on which the agent is to run, when that isn't the task's own. */
export interface AgentTarget {
  deviceId: string
  name: string
}
