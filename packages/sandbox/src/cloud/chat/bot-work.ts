/*
 * Keeps the turns that bots owe and hands them to the computers where the bots live. request
 * stores a queued execution and wakes the listeners; a computer then calls next, which marks one
 * as running and turns it into a GroupTurn, and reports back with tell and end. end posts the
 * answer, stores the final status and informs the onEnded listener. The executions live in the
 * store, while the wakers and that listener are held in memory, so each computer has to call
 * onWork again after a restart.
 */
import { randomUUID } from 'node:crypto'
import type { GroupTurn, GroupTurnOutcome } from 'computer/groups/group-turn'
import type { ChatContentBlock, ChatMaskPerson, ChatMessage } from 'tamber-shared/chat-records'
import { BOT_GROUP_RUNTIME_FAILURE_CODES } from 'tamber-shared/remote-resources'
import type { Actor, ChatStore, Execution } from './chat-store.ts'
import type { Rooms } from './rooms.ts'

const MAX_CONTEXT = 20

export const maskPerson = ({ id, name, avatar }: Actor): ChatMaskPerson => ({ id, name, avatarUrl: avatar })

export type BotWork = ReturnType<typeof createBotWork>

/** Turns that bots owe to their groups. Each waits until the computer on which its bot lives takes it up. */
export function createBotWork(store: ChatStore, rooms: Rooms) {
  const wakers = new Set<() => void>()
  // The listeners run after the present synchronous work is done, so they find it finished in the
  // store. They are copied first, since a listener may remove itself or add another while the loop
  // runs.
  const wake = () =>
    queueMicrotask(() => {
      for (const call of [...wakers]) call()
    })
  let onEnded: (execution: Execution, outcome: GroupTurnOutcome, messageId: string | null) => void = () => {}

  // Stores a changed copy and announces it to the room. The execution passed in keeps its old
  // status, so callers must go on with the returned one.
  function save(execution: Execution, change: Partial<Execution>): Execution {
    const next = { ...execution, ...change, updated_at: rooms.now() }
    store.saveExecution(next)
    rooms.announce(next.conversation_id, { type: 'execution.changed', entityId: next.id })
    return next
  }
  // Undefined for a bot that is not in the store, which matches no computer, so such work is not
  // handed out.
  const homeOf = (execution: Execution) => store.actor(execution.bot_id)?.homeDeviceId

  function toTurn(execution: Execution): GroupTurn {
    const { id, conversation_id: groupId, bot_id, source_message_id, step, plan_id } = execution
    const bot = store.actor(bot_id) as Actor
    const source = store.message(groupId, source_message_id)
    const plan = plan_id ? store.plan(groupId, plan_id) : null
    // In a plan the bot gets the task of its own step in place of the message's text. Without a
    // plan this stays undefined, and isStep becomes false.
    const task = plan?.steps.find(({ position }) => position === step)?.task
    const bots = store
      .members(groupId)
      .filter(({ state }) => state === 'joined')
      .flatMap((member) => store.actor(member.id) ?? [])
      .filter(({ kind }) => kind === 'bot')
    return {
      ...{ executionId: id, groupId, groupName: store.room(groupId).name },
      bot: { id: bot.externalId ?? bot.id, name: bot.name },
      text: task ?? textOf(source),
      attempt: execution.epoch,
      isStep: task !== undefined,
      requesterName: store.actor(execution.requester_id ?? '')?.name ?? '',
      others: bots.map(({ id: botId, name }) => ({ id: botId, name })),
      earlier: store
        .messages(groupId, 'main', Number(source?.seq ?? 0), MAX_CONTEXT)
        .map(textOf)
        .reverse(),
    }
  }

  function attributionOf({ mask_of, bot_id, source_message_id }: Execution): ChatMessage['maskAttribution'] {
    // Without a mask the first id finds nobody, and the answer carries no attribution.
    const [self, companion] = [mask_of ?? '', bot_id].map((id) => store.actor(id))
    if (!self || !companion) return undefined
    return { self: maskPerson(self), companion: maskPerson(companion), sourceMessageId: source_message_id }
  }

  const work = {
    /** Somebody who is told how each turn ended. */
    onEnded(listener: typeof onEnded): void {
      // There is room for one listener; a second call replaces the first.
      onEnded = listener
    },
    request(source: ChatMessage, roomId: string, botId: string, more: Partial<Execution> = {}): Execution {
      const execution: Execution = {
        ...{ id: randomUUID(), conversation_id: roomId, bot_id: botId, source_message_id: source.id },
        ...{ status: 'queued', plan_id: null, requester_id: source.authorId, epoch: 0, step: null },
        ...{ created_at: rooms.now(), updated_at: rooms.now() },
        ...more,
      }
      const saved = save(execution, {})
      wake()
      return saved
    },
    stop(execution: Execution): void {
      // No computer has begun a queued turn, so it can end here. One that has begun is merely
      // marked: isWanted then turns false, and the turn stays open until its computer calls end.
      if (execution.status === 'queued') work.end(execution, { kind: 'cancelled' })
      else save(execution, { status: 'stopping' })
      wake()
    },

    end(execution: Execution, outcome: GroupTurnOutcome): void {
      const { conversation_id: roomId, bot_id, source_message_id } = execution
      if (outcome.kind === 'failed') {
        // A code that is not in the shared list is stored as RUNTIME_ERROR, while the listener
        // still receives the outcome as it was reported.
        const failure_code = BOT_GROUP_RUNTIME_FAILURE_CODES.includes(outcome.code) ? outcome.code : 'RUNTIME_ERROR'
        onEnded(save(execution, { status: 'failed', failure_code }), outcome, null)
        return
      }
      if (outcome.kind === 'cancelled') {
        onEnded(save(execution, { status: 'cancelled' }), outcome, null)
        return
      }
      // The answer goes to the thread in which the question stood, or to the main flow if it stood
      // in none.
      const threadRootId = store.message(roomId, source_message_id)?.threadRootId ?? null
      const content: ChatContentBlock[] = [{ type: 'text', text: outcome.text }, outcome.process]
      const maskAttribution = attributionOf(execution)
      const answer =
        outcome.text && outcome.kind === 'answered'
          ? rooms.post(roomId, execution.mask_of ?? bot_id, { content, threadRootId, maskAttribution })
          : null
      // An empty answer or a proposal posts no message but succeeds all the same; the listener
      // then gets null as the message id.
      onEnded(save(execution, { status: 'succeeded' }), outcome, answer?.id ?? null)
    },

    /** What a computer is given of all this. */
    forComputer: (deviceId: string) => ({
      onWork(listener: () => void): () => void {
        wakers.add(listener)
        // A program that was killed in the middle of a turn begins it anew.
        for (const execution of store.openExecutions())
          if (homeOf(execution) === deviceId && execution.status !== 'queued')
            execution.status === 'stopping'
              ? work.end(execution, { kind: 'cancelled' })
              : save(execution, { status: 'queued' })
        // Work that was queued before this computer listened, or put back just above, would
        // otherwise wait for the next wake.
        queueMicrotask(listener)
        return () => void wakers.delete(listener)
      },
      next(): GroupTurn | null {
        // Saving it as running before it is returned keeps a second call from handing out the same
        // turn. The caller goes on until it gets null.
        const execution = store.openExecutions().find((open) => open.status === 'queued' && homeOf(open) === deviceId)
        return execution ? toTurn(save(execution, { status: 'running' })) : null
      },
      isWanted: (executionId: string) =>
        ['running', 'needs_input'].includes(store.execution(executionId)?.status ?? ''),
      tell(executionId: string, status: 'running' | 'needs_input'): void {
        const execution = store.execution(executionId)
        // A late report must not turn stopping back into running, which would undo the stop. A
        // status that is unchanged is not saved or announced again.
        if (execution && execution.status !== status && execution.status !== 'stopping') save(execution, { status })
      },
      end(executionId: string, outcome: GroupTurnOutcome): void {
        const execution = store.execution(executionId)
        if (execution) work.end(execution, outcome)
      },
    }),
  }
  return work
}

/**
 * Cards count with their fallback text, other blocks and empty texts are left out, and a missing
 * message gives an empty string.
 */
const textOf = (message: ChatMessage | null | undefined): string =>
  (message?.content ?? [])
    .flatMap((block) => (block.type === 'text' ? block.text : block.type === 'card' ? block.fallback : []))
    .filter(Boolean)
    .join('\n')
