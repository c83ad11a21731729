import type { ChatMessage } from 'tamber-shared/chat-records'
import type { BotWork } from './bot-work.ts'
import type { Actor, ChatStore, Member } from './chat-store.ts'
import type { Masks } from './masks.ts'
import type { Plans } from './plans.ts'

/** Which bots a message speaks to, and what becomes of what they answer. */
export function createBots(store: ChatStore, plans: Plans, work: BotWork, masks: Masks) {
  work.onEnded((execution, outcome, messageId) => {
    const { conversation_id: roomId, bot_id, requester_id } = execution
    // A turn that belongs to a plan reports to that plan however it ended, so a proposal made
    // within a step starts no second plan.
    if (execution.plan_id) plans.stepEnded(execution, messageId)
    else if (outcome.kind === 'proposed') {
      const steps = outcome.steps.map((step, position) => ({
        ...{ position, status: 'pending' as const, botId: step.botId, task: step.task },
        botName: store.actor(step.botId)?.name ?? '',
      }))
      plans.propose(roomId, bot_id, requester_id ?? bot_id, outcome.text, { kind: 'work', steps })
    }
  })

  function addressed(roomId: string, { authorId, mentions = [], mentionAudience, threadRootId }: ChatMessage): Actor[] {
    const room = store.room(roomId)
    // A bot whose access is none still works for its owner, but for nobody else.
    const mayWork = (member: Member, bot: Actor) =>
      member.state === 'joined' && bot.kind === 'bot' && (member.access !== 'none' || bot.ownerId === authorId)
    const bots = store.members(roomId).flatMap((member) => {
      const actor = store.actor(member.id)
      return actor && mayWork(member, actor) ? [actor] : []
    })
    if (mentionAudience === 'bots' || mentionAudience === 'everyone') return bots
    const named = bots.filter(({ id }) => mentions.includes(id))
    // In a group that answers all, a message in a thread or with an audience of its own needs a
    // bot's name in it.
    const answersAll = room.kind === 'direct' || (room.response_mode === 'all' && !mentionAudience && !threadRootId)
    // With bots A, B and C, a message that names B and C gets both. One that names no bot gets A
    // alone where all is answered, and nobody elsewhere.
    return named.length > 0 || !answersAll ? named : bots.slice(0, 1)
  }

  return {
    hear(roomId: string, message: ChatMessage): void {
      for (const { personId, companionId } of masks.standIns(roomId, message))
        work.request(message, roomId, companionId, { mask_of: personId })
      const bots = addressed(roomId, message)
      const [first] = bots
      // A single bot needs no order and is asked directly. With more, the plan takes the place of
      // the direct requests, so the return keeps the bots from answering twice.
      if (first && bots.length > 1 && store.room(roomId).speaking_mode === 'sequential') {
        const task = message.content.map((block) => (block.type === 'text' ? block.text : '')).join(' ')
        const steps = bots.map(({ id, name }, position) => ({
          ...{ position, status: 'pending' as const, botId: id, botName: name, task },
        }))
        plans.propose(roomId, first.id, message.authorId, task, { kind: 'talk', steps })
        return
      }
      for (const bot of bots) work.request(message, roomId, bot.id)
    },
  }
}
