import type { ChannelGroup } from './channel.ts'
import { fileChannels } from './files.ts'
import { goalChannels } from './goals.ts'
import { historyChannels } from './history.ts'
import { inputChannels } from './input.ts'
import { interactionChannels } from './interactions.ts'
import { machineChannels } from './machine.ts'
import { mediaChannels } from './media.ts'
import { messageChannels } from './messages.ts'
import { newSessionChannels } from './new-session.ts'
import { paletteChannels } from './palettes.ts'
import { projectChannels } from './projects.ts'
import { providerChannels } from './providers.ts'
import { resourceChannels } from './resources.ts'
import { scheduleChannels } from './schedules.ts'
import { searchChannels } from './search.ts'
import { sessionRuntimeChannels } from './session-runtime.ts'
import { sessionChannels } from './sessions.ts'
import { sharedTaskChannels } from './shared-tasks.ts'
import { subscriptionChannels } from './subscriptions.ts'
import { tagChannels } from './tags.ts'

/** All that phones may call. A new feature adds its group here. */
export const CHANNEL_GROUPS: readonly ChannelGroup[] = [
  subscriptionChannels,
  sessionChannels,
  sessionRuntimeChannels,
  newSessionChannels,
  searchChannels,
  messageChannels,
  historyChannels,
  inputChannels,
  interactionChannels,
  goalChannels,
  providerChannels,
  paletteChannels,
  projectChannels,
  tagChannels,
  scheduleChannels,
  resourceChannels,
  fileChannels,
  mediaChannels,
  machineChannels,
  sharedTaskChannels,
]
