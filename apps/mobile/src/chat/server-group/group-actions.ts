/*
 * Turns the named actions of a group's screen into calls to the chat service, or into an entry in
 * the outbox for a message. Each action takes the held page or the room id from the `ChatGroup`,
 * refuses with a coded error when it can't go ahead, and answers with the same empty reply. Plan
 * actions share one memory of the last attempt, which keeps two from running at once and lets a
 * retry use the same operation id. Afterwards the group is either read again or taken off the
 * screen.
 */
import type { BotGroupMentions, BotGroupQuote } from 'tamber-shared/bot-groups/chat-data'
import { compareChatCursors } from 'tamber-shared/chat-records'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { CodedError } from '@/lib/coded-error'
import { asRecord, readInteger, readText, type UnknownRecord } from '@/lib/read-record'
import { randomUuid } from '@/platform/device/crypto'
import type { ChatPlanEdit } from '../client/work-operations'
import { type ChatRecord, enqueueChatMessage } from '../outbox/chat-records'
import type { BotGroupActionReply } from './bot-group-chat'
import type { ChatGroup } from './chat-group'

const DONE: BotGroupActionReply = { effects: [] }
/**
 * It throws, so it can stand behind `??`. TypeScript does not see the end of the flow in a bare
 * call here, so `return refuse(...)` is written where later lines need a narrowed type.
 */
const refuse = (code: string): never => {
  throw new CodedError(code)
}

/** What people do in a group of the chat service, by the names that every group's screen uses. */
export function createGroupActions(group: ChatGroup, isFocused: () => boolean) {
  const { account, roomId, threadRootId, outbox } = group.options
  const { client } = account
  // Stays after the action has ended, because a retry needs its `operationId`; `isPending` alone
  // tells whether it still runs.
  let planAction: { key: string; isPending: boolean; operationId: string } | null = null
  /** Plans and bots are steered where the whole group is before the user. */
  const mayAct = () => group.isCurrent() && isFocused() && !threadRootId
  const refresh = () => {
    if (group.isCurrent()) void group.reload('changed').catch(() => undefined)
  }

  function editOf(name: string, { action, position, botId, executionId }: UnknownRecord): ChatPlanEdit {
    // The other names carry the action themselves: 'plan-start' becomes `{ action: 'start' }` and
    // needs no further input.
    if (name !== 'plan-edit') return { action: name.slice('plan-'.length) }
    const at = readInteger(position) ?? refuse('INVALID_PARAMS')
    const text = (value: unknown) => readText(value) ?? undefined
    if (action === 'skip') {
      // An unreadable `executionId` is refused and not left out, since the skip would then go off
      // without the execution it was meant for.
      if (executionId !== undefined && readText(executionId) === null) refuse('INVALID_PARAMS')
      return { action, position: at, ...(text(executionId) && { executionId: text(executionId) }) }
    }
    if (action !== 'remove' && action !== 'reassign') return refuse('INVALID_PARAMS')
    return { action, position: at, ...(text(botId) && { botId: text(botId) }) }
  }

  async function steerPlan(name: string, input: UnknownRecord): Promise<void> {
    if (!mayAct()) refuse('OWNER_CHANGED')
    // The news that brought the button may still be on its way.
    if (!group.hasLoaded) await group.reload('changed')
    const plan = group.held?.page.plans?.find(({ id }) => id === input.planId)
    if (!plan || !group.hasLoaded) return refuse('CHAT_READ_FAILED')
    // The revision is the one the user saw. If the button was drawn at revision 3 and the plan is
    // now at 4, the action is refused and the group is read again.
    if (input.expectedRevision !== plan.revision) {
      refresh()
      refuse('REVISION_CONFLICT')
    }
    if (planAction?.isPending) refuse('PLAN_OPEN')
    const edit = editOf(name, input)
    // The same again after a failure is the same operation.
    const key = JSON.stringify([plan.id, plan.revision, edit])
    // A skip of position 2 at revision 4 that failed goes out again with the same id. Once the
    // plan stands at 5 the key differs, and it is a new operation.
    const operationId = planAction?.key === key ? planAction.operationId : randomUuid()
    const own = { key, isPending: true, operationId }
    planAction = own
    const { loads } = group
    // Comparing with `own` by identity notices a later action, even one with the same key.
    const isCurrent = () => group.isCurrent() && group.loads === loads && planAction === own
    try {
      await client.actPlan(roomId, plan, edit, operationId, isCurrent)
      if (!isCurrent()) refuse('OWNER_CHANGED')
    } finally {
      // Runs after a failure too, so the next plan action is not locked out.
      own.isPending = false
      refresh()
    }
  }

  async function stop({ scope }: UnknownRecord): Promise<void> {
    if (!mayAct()) refuse('OWNER_CHANGED')
    if (scope !== undefined && scope !== 'all') refuse('INVALID_PARAMS')
    const { loads } = group
    try {
      const isCurrent = () => group.isCurrent() && group.loads === loads
      // Each stop gets a new id, unlike a plan action. The check goes along, so the client can ask
      // whether the group is still the same.
      await client.stop(roomId, randomUuid(), scope === 'all' ? 'all' : undefined, isCurrent)
    } finally {
      refresh()
    }
  }

  /** The message is certain once this has succeeded, whatever becomes of the network. */
  async function send(input: UnknownRecord): Promise<void> {
    const { held } = group
    if (input.division) refuse('UNSUPPORTED_CHAT_ACTION')
    // The kept copy is enough here, so a message can be written before the service has answered.
    if (!held) return refuse('CHAT_READ_FAILED')
    const owner = getMobileAuthOwner()
    const isOurs = owner.accountId === account.userId && outbox.getAccountId() === owner.accountKey
    // Both the chat account and the outbox must belong to the signed-in owner, or the message
    // would be queued under somebody else.
    if (!group.isCurrent() || !isOurs) refuse('OWNER_CHANGED')
    const { snapshot, messages } = held.page
    const mentions = input.mentions as BotGroupMentions
    const root = messages.find(({ id }) => id === threadRootId)
    const isBot = snapshot.members.some(
      ({ id, kind, state }) => id === root?.authorId && kind === 'bot' && state === 'joined',
    )
    // Who answers a bot in its thread speaks to it.
    const isSpokenTo = root && isBot && !mentions.all && !mentions.allBots
    // The set removes doubles: with `b1` as the thread's bot, mentions of `b1` stay `b1`, and
    // mentions of `b2` become `b2`, `b1`.
    const botIds = [...new Set([...mentions.botIds, ...(isSpokenTo ? [root.authorId] : [])])]
    const messageId = readText(asRecord(input.quote)?.messageId)
    let latest: string | undefined
    // Found by comparing cursors, so the order of the page does not matter. An empty page leaves
    // it undefined.
    for (const { seq } of messages) if (!latest || compareChatCursors(seq, latest) > 0) latest = seq
    const message: ChatRecord['chat']['input'] = {
      ...{ clientId: String(input.clientId), text: String(input.text), mentions: { ...mentions, botIds } },
      ...(snapshot.room.kind === 'direct' && { conversationKind: 'direct' }),
      ...(threadRootId && { threadRootId, alsoSendToMain: input.alsoSendToMain === true }),
      ...(Array.isArray(input.attachments) && { attachments: input.attachments }),
      ...(messageId && { quote: { messageId } }),
    }
    const quote = asRecord(input.quote) as unknown as BotGroupQuote | null
    await enqueueChatMessage(outbox, owner.accountKey, roomId, message, messages.length, quote ?? undefined, latest)
    // The message is already in the outbox of the owner it was written for; this only tells the
    // caller that the account has changed since.
    if (!isMobileAuthOwnerCurrent(owner)) refuse('OWNER_CHANGED')
  }

  return async (action: string, input: UnknownRecord = {}): Promise<BotGroupActionReply> => {
    // The names are listed in full, so an unknown one such as 'plan-other' ends as unsupported and
    // never reaches the service.
    if (/^plan-(start|dismiss|continue|retry|edit)$/.test(action)) await steerPlan(action, input)
    else if (action === 'stop') await stop(input)
    else if (action === 'send') await send(input)
    else if (action === 'hide') {
      await client.hide(roomId, randomUuid())
      if (group.isCurrent()) await group.leave(false)
    } else if (action === 'leave') {
      // The group stays on the screen when leaving fails, and is read again before the error goes
      // on to the caller.
      await client.leave(roomId, randomUuid()).catch((error) => {
        refresh()
        throw error
      })
      if (group.isCurrent()) await group.leave(true)
    } else if (action === 'dissolve')
      await client.dissolve(roomId, input.expectedRevision, randomUuid()).finally(refresh)
    else refuse('UNSUPPORTED_CHAT_ACTION')
    return DONE
  }
}
