import type { BotDelegationResult } from 'tamber-shared/bot-groups/collaboration-meta'
import { readBotTaskResults } from '@/chat/cards/task-results'
import { collectBotMessageTimeGroups } from '@/chat/conversation/bot-timeline'
import { companionTurnContinuations } from '@/chat/teammates/companion-items'
import { momentText } from '@/lib/read-record'
import type { MessageRenderItem } from '@/sessions/conversation/items/render-items'
import { clientIdOf } from '@/sessions/conversation-view/list/item-client-ids'

type Items = readonly MessageRenderItem[]
export type TaskEnding = BotDelegationResult['status']

/** What the rows of a talk know of one another. */
export interface TalkFacts {
  /** The row goes on with the companion's turn: its picture stands at the first one. */
  isContinuation(key: string): boolean
  /** The time that stands over a message, if one does. */
  timeOver(clientId: string): number | undefined
  /** How a task ended that was handed over. */
  endingOf(delegationId: string): TaskEnding | undefined
  endings: ReadonlyMap<string, TaskEnding>
  /** The last time that was shown. */
  lastTime: number | null
}

export const NO_FACTS: TalkFacts = {
  isContinuation: () => false,
  timeOver: () => undefined,
  endingOf: () => undefined,
  endings: new Map(),
  lastTime: null,
}

/** Of the rows that follow those of which `before` tells. */
export function readTalkFacts(items: Items, before: TalkFacts): TalkFacts {
  const messages = items.flatMap((item) => (item.type === 'message' ? item.message : []))
  const results = messages.flatMap(({ companion, source }) =>
    readBotTaskResults([companion?.meta, ...[source.agentMeta?.botTaskResults].flat()]),
  )
  const own = new Map(results.flatMap(({ delegationId, result }) => (result ? [[delegationId, result.status]] : [])))
  const continuations = companionTurnContinuations(items)
  const said = messages.map((message) => ({ clientId: clientIdOf(message), createdAt: message.createdAt }))
  const shownBefore = before.lastTime === null ? [] : [{ clientId: '', createdAt: momentText(before.lastTime) ?? '' }]
  const times = collectBotMessageTimeGroups([...shownBefore, ...said])
  return {
    isContinuation: (key) => continuations.has(key) || before.isContinuation(key),
    timeOver: (clientId) => times.get(clientId) ?? before.timeOver(clientId),
    endingOf: (delegationId) => own.get(delegationId) ?? before.endingOf(delegationId),
    endings: own.size > 0 ? new Map([...before.endings, ...own]) : before.endings,
    lastTime: [...times.values()].at(-1) ?? before.lastTime,
  }
}
