/*
 * Builds the pages of a conversation from several reads: a snapshot, messages a hundred at a time,
 * failed executions and plans. Since the history may change between those reads, `load` compares
 * the generation of the snapshot with the one seen at the end and starts over when they differ.
 * The resulting `historyRevision` is what `older` later checks before it adds to a page. Messages
 * run from newest to oldest, except that a thread's root stands last.
 */
import {
  type ChatExecution,
  type ChatMessage,
  type ChatPlan,
  compareChatCursors,
  isChatId,
} from 'tamber-shared/chat-records'
import { CodedError } from '@/lib/coded-error'
import { chatPlanId } from '../records/chat-messages'
import { botGroupExecutionFailureBatches } from '../records/failure-notices'
import type { ChatPage } from '../views/chat-page'
import { chatCursor, chatId, chatRejection, refusedStatus } from './chat-checks'
import type { ChatService } from './chat-service'

const PAGE = 100
const MAX_ATTEMPTS = 3

/**
 * A full page may have more below it, so its last `seq` becomes the next cursor; a shorter page is
 * the end. Exactly 100 remaining messages therefore cost one further, empty read.
 */
const nextBefore = (page: readonly ChatMessage[]) => (page.length === PAGE ? chatCursor(page.at(-1)?.seq) : null)
const isBelow = (next: string | null, before: string) => next === null || compareChatCursors(next, before) < 0
const changed = () => new CodedError('CHAT_HISTORY_CHANGED')

export type PageOperations = ReturnType<typeof pageOperations>

/** Conversations as somebody looks at them: the newest messages with the work behind them, then older ones. */
export function pageOperations({ request, history }: ChatService) {
  const conversation = (roomId: string) => `/conversations/${chatId(roomId)}`

  /** Cards name the plans, and members write cards: what is no id is nobody's plan. */
  async function readPlans(roomId: string, messages: readonly ChatMessage[]): Promise<ChatPlan[] | undefined> {
    const ids = [...new Set(messages.map(chatPlanId).filter(isChatId))]
    const path = `${conversation(roomId)}/plans`
    // With no ids a single request without a query is sent, not none.
    const batches =
      ids.length > 0 ? botGroupExecutionFailureBatches(ids).map((batch) => `?ids=${batch.join(',')}`) : ['']
    const plans: ChatPlan[] = []
    try {
      for (const query of batches) {
        const reply = await request(path + query)
        if (!Array.isArray(reply)) throw new CodedError('INVALID_CHAT_RESPONSE')
        plans.push(...reply)
      }
      return plans
    } catch (error) {
      // Undefined means that the service knows no plans here, which differs from an empty list:
      // the page then gets no `plans` key.
      if (chatRejection(error, 404, 'NOT_FOUND')) return undefined
      throw error
    }
  }

  /** Old messages are asked about once: bots fail at what was just said. */
  const oldFailures = new Map<string, ChatExecution[]>()

  async function failures(roomId: string, messages: readonly ChatMessage[]): Promise<ChatExecution[]> {
    const shown = messages.map(({ id }) => chatId(id))
    // Only messages beyond the first hundred are taken from memory. With 250 shown and the last
    // 150 known, the newest 100 are asked about again.
    const known = shown.slice(PAGE).filter((id) => oldFailures.has(id))
    const asked = shown.filter((id) => !known.includes(id))
    const found = await readFailures(roomId, new Set(asked))
    // Messages without failures are stored too, with an empty list, so they also count as known.
    for (const id of asked)
      oldFailures.set(
        id,
        found.filter(({ source_message_id }) => source_message_id === id),
      )
    return [...found, ...known.flatMap((id) => oldFailures.get(id) ?? [])]
  }

  async function readFailures(roomId: string, ids: ReadonlySet<string>): Promise<ChatExecution[]> {
    const read = async (what: string): Promise<ChatExecution[]> => {
      const reply = await request(`${conversation(roomId)}/${what}`)
      if (!Array.isArray(reply)) throw new CodedError('INVALID_CHAT_EXECUTIONS')
      return reply
    }
    const inBatches = async () => {
      const found: ChatExecution[] = []
      for (const batch of botGroupExecutionFailureBatches([...ids]))
        found.push(...(await read(`execution-failures?sourceIds=${batch.join(',')}`)))
      return found
    }
    // On a 404 the general execution list is read instead; other errors are passed on.
    const found = await inBatches().catch((error) => {
      if (refusedStatus(error) !== 404) throw error
      return read('executions')
    })
    // The fallback list is not limited to the ids asked for, so it is narrowed here.
    return found.filter(({ source_message_id }) => ids.has(source_message_id))
  }

  /** Back to `floor`, so that nothing vanishes which is on the screen already. */
  async function readDownTo(roomId: string, floor: string | undefined, threadRootId: string | undefined) {
    const messages = await history.page(roomId, { limit: PAGE, threadRootId })
    let before = nextBefore(messages)
    const all = [...messages]
    // With floor 150 and pages 400–301, 300–201 and 200–101, the cursor goes 301, 201, 101 and the
    // loop stops, having read past the floor.
    while (floor && before !== null && compareChatCursors(before, floor) > 0) {
      const older = await history.page(roomId, { limit: PAGE, before, threadRootId })
      const next = nextBefore(older)
      // A cursor that does not go down would keep this loop running forever.
      if (!isBelow(next, before)) throw new CodedError('INVALID_CHAT_PAGE')
      all.push(...older)
      before = next
    }
    // Only what was shown, or each message that arrives would bring a page of old ones along.
    const isShown = ({ seq }: ChatMessage) => !floor || compareChatCursors(seq, floor) >= 0
    // In that example the first hundred stay, and of the rest those from 150 up, which gives
    // 400–150.
    const shown = all.length > PAGE ? all.filter((message, at) => at < PAGE || isShown(message)) : all
    // After trimming, the cursor is the last message kept, 150 here and not 101; otherwise 149–101
    // would be skipped when older ones are loaded.
    return { messages: shown, before: shown.length < all.length ? (shown.at(-1)?.seq ?? null) : before }
  }

  async function load(roomId: string, floor?: string, threadRootId?: string): Promise<ChatPage> {
    if (threadRootId) chatId(threadRootId)
    // The floor holds for the first attempt only. A retry reads just the newest page.
    for (let attempt = 1, from = floor; ; attempt++, from = undefined) {
      const snapshot = await history.snapshot(chatId(roomId))
      if (snapshot.room.id !== roomId || !Array.isArray(snapshot.members)) throw new CodedError('INVALID_CHAT_SNAPSHOT')
      chatCursor(snapshot.cursor)
      const { messages, before } = await readDownTo(roomId, from, threadRootId)
      if (threadRootId) {
        // The root is added after the cursor was worked out, so it cannot shift it. A root that no
        // longer exists is left out, and the thread still opens.
        const root = await history.message(roomId, threadRootId).catch((error) => {
          if (!chatRejection(error, 404, 'MESSAGE_NOT_FOUND')) throw error
        })
        if (root) messages.push(root)
      }
      const isGroup = snapshot.room.kind === 'group' && !threadRootId
      const [executions, failed, plans] = await Promise.all([
        request(`${conversation(roomId)}/executions`),
        failures(roomId, messages),
        isGroup ? readPlans(roomId, messages) : undefined,
      ])
      // Asked for without ids, just for the generation. It has to come after the other reads, or a
      // change during them would go unnoticed.
      const { generation } = await history.projection(roomId, [])
      if (generation === snapshot.cacheGeneration)
        return {
          ...{ snapshot, messages, before, failures: failed, historyRevision: generation },
          ...(plans && { plans }),
          ...(threadRootId && { threadRootId }),
          ...(Array.isArray(executions) && { executions }),
        }
      if (attempt === MAX_ATTEMPTS) throw changed()
    }
  }

  return {
    load,
    readPlans,
    failures,

    async older(roomId: string, page: ChatPage): Promise<ChatPage> {
      const { before, threadRootId, snapshot } = page
      if (before === null) return page
      const older = await history.page(chatId(roomId), { limit: PAGE, before: chatCursor(before), threadRootId })
      const { generation, messages: current } = await history.projection(
        roomId,
        page.messages.map(({ id }) => id),
      )
      // The shown messages belong to another generation, so the older page just read is dropped
      // and the newest page is loaded afresh.
      if (generation !== page.historyRevision) return load(roomId, undefined, threadRootId)
      const now = new Map(current.map((message) => [message.id, message]))
      const root = page.messages.find(({ id }) => id === threadRootId)
      // Messages that the projection returns replace the shown copies; the others stay as they
      // were. The root is taken out so that older messages can go in ahead of it.
      const shown = page.messages.filter((message) => message !== root).map((message) => now.get(message.id) ?? message)
      const messages = [...shown, ...older, ...(root ? [now.get(root.id) ?? root] : [])]
      const isGroup = snapshot.room.kind === 'group' && !threadRootId
      const [failed, plans] = await Promise.all([
        failures(roomId, messages),
        isGroup ? readPlans(roomId, messages) : undefined,
      ])
      // The old plans are removed first; otherwise they would survive when the new read finds none
      // to report.
      const { plans: _, ...rest } = page
      return { ...rest, messages, failures: failed, before: nextBefore(older), ...(plans && { plans }) }
    },

    /** A page of the conversation with a companion, and what became of the messages that are shown already. */
    async history(roomId: string, before?: string, shownIds: readonly string[] = []) {
      // Within this method `history` still means the service's history, because a method name
      // creates no variable. Reading from the top invalidates the room first; paging further back
      // does not.
      if (!before) history.invalidate(chatId(roomId), false)
      for (let attempt = 1; ; attempt++) {
        const { cacheGeneration } = await history.snapshot(chatId(roomId))
        const messages = await history.page(roomId, { limit: PAGE, ...(before && { before: chatCursor(before) }) })
        const next = nextBefore(messages)
        if (before && !isBelow(next, before)) throw new CodedError('INVALID_CHAT_PAGE')
        const { generation, messages: messageUpdates } = await history.projection(roomId, shownIds)
        // Messages and updates are returned together only if both come from the snapshot's
        // generation. After the third mismatch the caller gets CHAT_HISTORY_CHANGED.
        if (generation === cacheGeneration)
          return { messages, before: next, historyRevision: generation, messageUpdates }
        if (attempt === MAX_ATTEMPTS) throw changed()
      }
    },
  }
}
