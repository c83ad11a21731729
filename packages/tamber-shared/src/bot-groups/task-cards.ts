import type { BotCollaborationMeta } from './collaboration-meta.ts'

/** A task that one bot handed to another, as a message follows it. */
export interface BotGroupTask {
  meta: BotCollaborationMeta
  state: 'started' | 'waiting' | 'completed' | 'failed' | 'cancelled' | 'timed-out'
  title: string
  summary?: string
}
/** A session at work, with who asked for it. */
export interface BotGroupLiveTask {
  taskId: string
  deviceId: string | null
  title: string
  state: 'running' | 'waiting' | 'idle' | 'failed'
  requesterName: string
  botName: string
  prUrl?: string
  summary?: string
}
