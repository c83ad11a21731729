import type { MessageRow } from 'tamber-shared/records'
import type { AgentTaskUpdates } from '../../conversation/agents/agent-task-updates'
import {
  buildMobileMessageRenderItems,
  type ForkOrigin,
  insertMobileForkOriginItem,
  type MobileRenderOptions,
} from '../../conversation/items/mobile-render-items'
import type { MessageRenderItem } from '../../conversation/items/render-items'
import { countMobileRenderItemDiffs } from '../../presentation/tools/render-item-diffs'
import { buildMobileHistoryRenderItems, type SessionHistoryInput } from '../rows/history-render-items'
import { reconcileMobileMessageRenderItems } from '../rows/reconcile-render-items'

/** One session's conversation as it is drawn. Handed back to the next build, so that only what changed is new. */
export interface SessionRenderWindow {
  sessionId: string
  items: readonly MessageRenderItem[]
  /** File changes among them. */
  diffCount: number
}

export interface SessionRenderInput {
  history: SessionHistoryInput
  /** For a session whose history its computer does not fold. */
  raw: { messages: readonly MessageRow[]; options: MobileRenderOptions; taskUpdates?: AgentTaskUpdates }
  previous?: SessionRenderWindow | null
  forkOrigin?: ForkOrigin | null
  /** Errors that the screen shows below the conversation instead. */
  errorTailClientId?: string | null
  activeErrorClientId?: string | null
}

export function buildMobileSessionRenderWindow(input: SessionRenderInput): SessionRenderWindow {
  const { history, raw, previous, forkOrigin } = input
  const { sessionId } = history
  const built = history.snapshot.ready
    ? buildMobileHistoryRenderItems(history)
    : buildMobileMessageRenderItems(raw.messages, raw.options, raw.taskUpdates)
  const shownBelow = new Set([input.errorTailClientId, input.activeErrorClientId].filter(Boolean))
  const isShownBelow = (item: MessageRenderItem) =>
    item.type === 'message' && item.message.role === 'error' && shownBelow.has(item.message.source.clientId)
  const wanted = insertMobileForkOriginItem(built, forkOrigin).filter((item) => !isShownBelow(item))
  const items = reconcileMobileMessageRenderItems(previous?.sessionId === sessionId ? previous.items : [], wanted)
  if (previous?.items === items) return previous
  return { sessionId, items, diffCount: countMobileRenderItemDiffs(items) }
}
