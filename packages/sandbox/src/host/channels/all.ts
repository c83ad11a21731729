import type { ChannelGroup } from '../channel.ts'
import { inputChannels } from './input.ts'
import { interactionChannels } from './interactions.ts'
import { linkChannels } from './links.ts'
import { listChannels } from './lists.ts'
import { messageChannels } from './messages.ts'
import { modelChannels } from './models.ts'
import { sessionChannels } from './sessions.ts'

/** A new feature adds its group here. */
export const CHANNEL_GROUPS: readonly ChannelGroup[] = [
  linkChannels,
  sessionChannels,
  messageChannels,
  inputChannels,
  interactionChannels,
  modelChannels,
  listChannels,
]
