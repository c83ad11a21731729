import type { ChatCardBlock } from 'tamber-shared/chat-records'

/** Something that a group wants of one of this computer's bots. */
export interface GroupTurn {
  executionId: string
  groupId: string
  groupName: string
  bot: { id: string; name: string }
  text: string
  /** 0 at first, one more each time it is tried again. */
  attempt: number
  /** A step of a plan, and not a message that wants an answer. */
  isStep: boolean
  requesterName: string
  /** All bots of the group, this one included. */
  others: readonly { id: string; name: string }[]
  earlier: readonly string[]
}

export interface ProposedStep {
  botId: string
  task: string
}
export type GroupTurnOutcome =
  /** `process` says where the work can be read. */
  | { kind: 'answered'; text: string; process: ChatCardBlock }
  | { kind: 'proposed'; text: string; steps: readonly ProposedStep[]; process: ChatCardBlock }
  | { kind: 'failed'; code: string }
  | { kind: 'cancelled' }

/** The groups in the cloud, as far as they want something of this computer. */
export interface HostGroupWork {
  /** Calls at once, and whenever something may have changed. Returns its own unsubscribe. */
  onWork(listener: () => void): () => void
  /** Takes the next turn that waits: from now on it counts as running. */
  next(): GroupTurn | null
  /** False once somebody has stopped it. */
  isWanted(executionId: string): boolean
  tell(executionId: string, status: 'running' | 'needs_input'): void
  end(executionId: string, outcome: GroupTurnOutcome): void
}
