import { createContext, useContext } from 'react'
import type { CompanionThreads } from '@/chat/teammates/companion-threads'
import type { NormalizedMessage } from '@/sessions/conversation/messages/normalized-message'
import type { TalkFacts } from './talk-facts'
import type { Companion } from './use-companion'

/** What the messages of a talk share. */
export interface Talk {
  companion: Pick<Companion, 'botId' | 'name' | 'avatar' | 'online'>
  deviceId: string
  facts(): TalkFacts
  /** Undefined where no thread can begin. */
  threads: CompanionThreads | undefined
  /** The message as it is shown now. */
  find(clientId: string): NormalizedMessage | undefined
  /** Brings a message into view. */
  locate(clientId: string): void
  /** The next message will answer this one. */
  quote(message: NormalizedMessage): void
  openSettings(page: string): void
}

export const TalkContext = createContext<Talk | null>(null)

export function useTalk(): Talk {
  const talk = useContext(TalkContext)
  if (!talk) throw new Error('This belongs into the talk with a companion')
  return talk
}
