import type { ChatExecution, ChatMessage, ChatPlan, ChatSnapshot } from 'tamber-shared/chat-records'

/** As much of a conversation as somebody looks at. */
export interface ChatPage {
  snapshot: ChatSnapshot
  /** Newest first; in a thread the message that it hangs on comes last. */
  messages: ChatMessage[]
  /** Where older ones begin; null when there are none. */
  before: string | null
  plans?: ChatPlan[]
  /** The copy on the phone from which it was made. */
  historyRevision?: string
  threadRootId?: string
  failures: ChatExecution[]
  executions?: ChatExecution[]
  /** What threads need besides: null for what is gone. */
  threadSources?: Readonly<Record<string, ChatMessage | null>>
  threadRoots?: Readonly<Record<string, ChatMessage | null>>
  previewMessages?: readonly ChatMessage[]
  threadRetryAt?: number
}
