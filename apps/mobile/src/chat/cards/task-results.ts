import { type BotCollaborationMeta, readBotCollaborationMeta } from 'tamber-shared/bot-groups/collaboration-meta'

/** Client ids of the messages that tell how the run of a handed-over task ended. */
export const BOT_DELEGATION_CLIENT_ID = {
  resultRun: (delegationId: string, run: number) => `bot-delegation-result:${delegationId}:${run}`,
  completionRun: (delegationId: string, run: number) =>
    `bot-delegation-completion:${delegationId}${run > 1 ? `:${run}` : ''}`,
}
const COMPLETION = /^bot-delegation-completion:([^:]+)(?::([1-9]\d*))?$/

export const botTaskResultKey = ({ delegationId, result }: BotCollaborationMeta): string =>
  BOT_DELEGATION_CLIENT_ID.resultRun(delegationId, result?.runSequence ?? 1)

/** Each run once. */
export function readBotTaskResults(value: unknown): BotCollaborationMeta[] {
  const results = new Map<string, BotCollaborationMeta>()
  for (const entry of Array.isArray(value) ? value : []) {
    const meta = readBotCollaborationMeta(entry)
    if (meta?.role !== 'delegation-result' || !meta.result) continue
    const key = botTaskResultKey(meta)
    if (!results.has(key)) results.set(key, meta)
  }
  return [...results.values()]
}

/** The result that an input reports to the bot which handed the task over. */
export function taskResultClientIdForInput(clientId: string): string | null {
  const [, delegationId, run = '1'] = COMPLETION.exec(clientId) ?? []
  return delegationId && Number.isSafeInteger(Number(run))
    ? BOT_DELEGATION_CLIENT_ID.resultRun(delegationId, Number(run))
    : null
}

/** A task's card comes right behind the words that introduce it, where they follow. */
export function placeBotTaskCardsAfterIntroduction<Item>(
  items: readonly Item[],
  kindOf: (item: Item) => string,
): Item[] {
  const moved = new Map<Item, Item[]>()
  const held = new Set<Item>()
  let introduction: Item | null = null
  for (const item of items.toReversed()) {
    const kind = kindOf(item)
    if (kind === 'boundary') introduction = null
    else if (kind === 'prose') introduction = item
    else if (kind === 'task' && introduction) {
      moved.set(introduction, [item, ...(moved.get(introduction) ?? [])])
      held.add(item)
    }
  }
  return items.flatMap((item) => (held.has(item) ? [] : [item, ...(moved.get(item) ?? [])]))
}
