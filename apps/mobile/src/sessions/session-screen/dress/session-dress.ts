import type { ComponentType, ReactNode } from 'react'
import type { MessageRenderItem } from '../../conversation/items/render-items'
import type { MessageRowActions } from '../../conversation-view/row-actions'
import type { BackingResource } from '../../resource-sessions/use-resource-backed-session'
import { useCachedCompanionSession } from '../entry/use-cached-companion-session'
import type { SessionPlace } from '../session-place'
import type { SessionScreenState } from '../session-screen-context'

type Items = readonly MessageRenderItem[]
export type ArrangeItems = (items: Items, isRunning: boolean) => Items

interface MessagesProps {
  /** Handed in: the conversation is drawn above the screen, where the screen's context does not reach. */
  screen: SessionScreenState
  said: Items
  /** With what is still on its way. */
  items: Items
  hasOlder: boolean
  actions: MessageRowActions
  children: (items: Items, actions: MessageRowActions) => ReactNode
}

/** A session screen in other clothes: what a feature shows of it that sessions know nothing of. */
export interface SessionDress {
  /** For one conversation; it may remember what it was given last. */
  createArrangement(): ArrangeItems
  Messages: ComponentType<MessagesProps>
  Header: ComponentType
  /** Says what the agent does. */
  Activity: ComponentType<{ isAwaited: boolean }>
  Requests: ComponentType<SessionPlace>
  /** Above the text in the composer. */
  ComposerStrip: ComponentType
}

let companionDress: SessionDress | null = null
/** Once, before the first conversation opens. */
export function dressCompanionSessions(dress: SessionDress): void {
  companionDress = dress
}

/** Null for a task. */
export function useSessionDress(
  { deviceId, sessionId }: SessionPlace,
  backing: BackingResource | null,
): SessionDress | null {
  const ref = backing?.ref
  const remembered = useCachedCompanionSession(deviceId, sessionId)
  const isCompanion = ref ? ref.collectionId === 'teammates' && ref.kind === 'bot' : remembered !== null
  return isCompanion ? companionDress : null
}
