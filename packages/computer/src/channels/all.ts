import { betweenChannels } from '../companions/between/messages-between.ts'
import { delegationChannels } from '../companions/conversation/delegations.ts'
import { companionHomeChannels } from '../companions/home/home-channels.ts'
import { pluginChannels } from '../plugins/plugin-channel.ts'
import { smallAppChannels } from '../plugins/small-apps.ts'
import { botChannels } from './bots.ts'
import type { ChannelGroup } from './channel.ts'
import { dictationChannels } from './dictation.ts'
import { fileChannels } from './files.ts'
import { goalChannels } from './goals.ts'
import { historyChannels } from './history.ts'
import { inputChannels } from './input.ts'
import { interactionChannels } from './interactions.ts'
import { learningChannels } from './learning.ts'
import { machineChannels } from './machine.ts'
import { mediaChannels } from './media.ts'
import { messageChannels } from './messages.ts'
import { newSessionChannels } from './new-session.ts'
import { nextPromptChannels } from './next-prompts.ts'
import { paletteChannels } from './palettes.ts'
import { pictureChannels } from './pictures.ts'
import { projectChannels } from './projects.ts'
import { providerGroupChannels } from './provider-groups.ts'
import { providerChannels } from './providers.ts'
import { pullRequestChannels } from './pull-requests.ts'
import { remoteDesktopChannels } from './remote-desktop.ts'
import { resourceChannels } from './resources.ts'
import { scheduleChannels } from './schedules.ts'
import { searchChannels } from './search.ts'
import { sessionRuntimeChannels } from './session-runtime.ts'
import { sessionChannels } from './sessions.ts'
import { sharedTaskChannels } from './shared-tasks.ts'
import { sideChatChannels } from './side-chats.ts'
import { subscriptionChannels } from './subscriptions.ts'
import { tagChannels } from './tags.ts'
import { teamChannels } from './team.ts'
import { usageChannels } from './usage.ts'
import { usageWidgetChannels } from './usage-widget.ts'
import { worktreeChannels } from './worktrees.ts'

/** All that phones may call. A new feature adds its group here. */
export const CHANNEL_GROUPS: readonly ChannelGroup[] = [
  subscriptionChannels,
  sessionChannels,
  sessionRuntimeChannels,
  newSessionChannels,
  worktreeChannels,
  sideChatChannels,
  teamChannels,
  searchChannels,
  messageChannels,
  historyChannels,
  inputChannels,
  interactionChannels,
  goalChannels,
  dictationChannels,
  learningChannels,
  nextPromptChannels,
  usageChannels,
  usageWidgetChannels,
  providerChannels,
  providerGroupChannels,
  paletteChannels,
  projectChannels,
  pullRequestChannels,
  tagChannels,
  scheduleChannels,
  resourceChannels,
  botChannels,
  betweenChannels,
  delegationChannels,
  companionHomeChannels,
  fileChannels,
  mediaChannels,
  pictureChannels,
  machineChannels,
  remoteDesktopChannels,
  sharedTaskChannels,
  pluginChannels,
  smallAppChannels,
]
