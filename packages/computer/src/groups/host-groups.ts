/*
 * Serves bot groups as a remote collection: lists and draws them, carries out actions on them, and
 * lets this computer's helpers answer. Groups lie in the store under one key, with their messages
 * and plans inside, and changes to a group go through `save`, which also tells the phones. A sent
 * message is appended first and then given to the bots asked; each answer goes through `turn` to
 * `BotTurns` and comes back as another message. Plans use the same path, with `GroupPlans`
 * deciding which step is due. Who is at work is not stored but taken from `turns`.
 */
import type {
  BotGroupChatData,
  BotGroupMember,
  BotGroupMentions,
  BotGroupMessage,
  BotGroupProcessRef,
  BotGroupQuote,
} from 'tamber-shared/bot-groups/chat-data'
import { isRecord } from 'tamber-shared/is-record'
import type { OpenRecord } from 'tamber-shared/records'
import type { RemoteActionInvokeRequest } from 'tamber-shared/remote-resource-requests'
import {
  BOT_GROUP_CHAT_PRIMITIVE,
  BOT_GROUP_MAX_MEMBERS,
  BOT_GROUP_MIN_MEMBERS,
  BOT_GROUP_NAME_MAX_CHARS,
} from 'tamber-shared/remote-resources'
import { fields, text } from '../channels/arguments.ts'
import { TEAMMATES, type Teammate, teammatesOf } from '../data/teammates.ts'
import type { Desktop } from '../desktop.ts'
import { invalidRequest, unknownId } from '../refusal.ts'
import { BotTurns } from './bot-turns.ts'
import { GroupPlans, type StepResult } from './group-plans.ts'
import type { GroupTurnOutcome } from './group-turn.ts'
import type { Mask } from './personal-mask.ts'
import { actOnServiceGroup } from './service-groups.ts'

/**
 * The chat data as phones get it, without what is worked out on reading, and with a few fields
 * that `toData` takes out again.
 */
export type StoredGroup = Omit<BotGroupChatData, 'round' | 'members' | 'messages'> & {
  memberIds: string[]
  messages: BotGroupMessage[]
  readAt: number
  /** Others than this computer's own helpers. */
  members?: BotGroupMember[]
  /** Out of the list until something is said. */
  isHidden?: boolean
  mask?: Mask
  /** Messages that mentioned the owner and that they have seen. */
  seenMentions?: readonly string[]
}

const COLLECTION = 'bot-groups'
const SHOWN_MESSAGES = 200
const refOf = (id: string) => ({ collectionId: COLLECTION, kind: 'bot-group', id })
/**
 * Bots made from this computer's own helpers count as owned and active.
 */
const memberOf = ({ id, name, emoji }: Teammate): BotGroupMember => {
  const own = { actorKind: 'bot', isOwned: true, status: 'active' } as const
  return { botId: id, name, avatar: emoji, avatarColor: '', ...own }
}

/** Groups that live on this computer, with its owner and its own helpers, and the part that it has in those of the cloud. */
export class HostGroups {
  readonly turns: BotTurns
  private readonly desktop: Desktop
  private readonly plans: GroupPlans

  constructor(desktop: Desktop) {
    this.desktop = desktop
    // Whenever a turn begins, ends or changes its status, the phones are told that the group has
    // changed.
    this.turns = new BotTurns(desktop, (groupId) => this.tell(groupId))
    this.plans = new GroupPlans({
      // Plans are a field of their group, so a group that was deleted has none and saving them
      // does nothing.
      plans: (groupId) => this.groups().find(({ id }) => id === groupId)?.plans ?? [],
      save: (groupId, plans) => this.change(groupId, { plans }),
      now: this.now,
      // A step runs as a turn of its bot, and its text becomes a message in the group.
      work: (groupId, { botId, task }, attempt) => this.doStep(groupId, botId, task, attempt),
      ended: (groupId, { id: planId }) =>
        void this.append(groupId, {
          id: globalThis.crypto.randomUUID(),
          kind: 'plan-end',
          authorKind: 'system',
          planId,
        }),
    })
    // Nothing can be at work yet when this object is made, so a plan stored as running is left
    // from an earlier run of the program.
    for (const { id } of this.groups()) this.plans.recover(id)
  }

  list(): OpenRecord[] {
    return this.groups().flatMap((group) => (group.isHidden ? [] : [this.toResource(group)]))
  }

  /** With the conversation itself for whoever can draw it. */
  get(id: string, primitives: readonly string[]): OpenRecord {
    // An id that is not stored here may be a group in the cloud, of which something can be shown
    // while a bot of this computer works for it.
    const group = this.groups().find((one) => one.id === id)
    const shown = group ? this.toResource(group) : this.cloudResource(id)
    // Worked out even if the caller cannot draw it: for an id that is neither stored nor at work,
    // this is what refuses.
    const data = group ? this.toData(group) : this.cloudData(id)
    const draws = primitives.includes(BOT_GROUP_CHAT_PRIMITIVE)
    const block = { id: 'chat', primitive: BOT_GROUP_CHAT_PRIMITIVE, fallbackMarkdown: '', data }
    return { ...shown, blocks: draws ? [block] : [] }
  }

  /**
   * Creating is handled first because there is no group to look up yet. Every other action needs a
   * stored one.
   */
  async invoke(request: RemoteActionInvokeRequest): Promise<OpenRecord> {
    const input = request.input ?? {}
    if (request.actionId === 'create') return this.create(input)
    const id = request.resourceRef?.id ?? ''
    const group = this.groups().find((one) => one.id === id)
    if (!group) throw unknownId('group')
    const around = { now: this.now(), companions: this.helpers().map(memberOf) }
    // Groups backed by the service get their own handling first. Where it returns nothing, the
    // action falls through to the local branches below.
    const outcome = group.serverBacked ? actOnServiceGroup(group, request.actionId, input, around) : null
    if (outcome) {
      // A result may come without a changed group; then nothing is saved and the phones are not
      // told.
      if (outcome.group) this.save(outcome.group)
      return { effects: [], ...(outcome.result && { result: outcome.result }) }
    }
    // The members' ids are not checked here: a plan step may be given to any helper of this
    // computer.
    if (request.actionId.startsWith('plan-')) this.plans.act(id, request.actionId, input, this.helpers())
    else if (request.actionId === 'send') this.send(group, input)
    else if (request.actionId === 'update') this.update(group, input)
    else if (request.actionId === 'stop')
      await Promise.all(this.turns.speakers(id).map(({ executionId }) => this.turns.stop(executionId)))
    else if (request.actionId === 'read') this.save({ ...group, readAt: Number(input.at ?? this.now()) })
    else if (request.actionId === 'hide') this.save({ ...group, isHidden: true })
    else if (request.actionId === 'delete') {
      this.desktop.store.setValue(
        'groups',
        this.groups().filter((one) => one.id !== id),
      )
      // Without an id, since the group is gone and the collection as a whole has changed.
      this.tell()
    } else throw unknownId('action')
    return { effects: [] }
  }

  /**
   * Arrow functions in fields keep `this` when handed on, as the constructor does with `now`.
   * Fields are also set before the constructor's body runs, which already needs these.
   */
  private now = () => this.desktop.options.clock.now()
  private groups = () => this.desktop.store.value<StoredGroup[]>('groups', [])
  private helpers = () => teammatesOf(this.desktop.store)

  /**
   * Replaces the group in its place or adds it at the end. The whole record is written, so callers
   * must start from a fresh copy or they undo what came in between.
   */
  private save(group: StoredGroup): void {
    const groups = this.groups()
    const at = groups.findIndex(({ id }) => id === group.id)
    this.desktop.store.setValue('groups', at < 0 ? [...groups, group] : groups.with(at, group))
    this.tell(group.id)
  }
  /**
   * Does nothing for a group that is gone, so a late change cannot bring it back.
   */
  private change(groupId: string, change: Partial<StoredGroup>): void {
    const group = this.groups().find(({ id }) => id === groupId)
    if (group) this.save({ ...group, ...change })
  }
  /**
   * With a group id the push names that group, without one just the collection.
   */
  private tell(groupId?: string): void {
    const resourceRefs = groupId ? { resourceRefs: [refOf(groupId)] } : {}
    this.desktop.push('tamber:remote-resources:changed', { collectionId: COLLECTION, ...resourceRefs })
  }

  private readMembers(value: unknown): string[] {
    const known = new Set(this.helpers().map(({ id }) => id))
    // Duplicates go before counting, so naming one helper twice counts as one. Anything but a list
    // counts as empty.
    const ids = Array.isArray(value) ? [...new Set(value.map(String))] : []
    if (ids.length < BOT_GROUP_MIN_MEMBERS || ids.length > BOT_GROUP_MAX_MEMBERS || !ids.every((id) => known.has(id)))
      throw invalidRequest(`A group has ${BOT_GROUP_MIN_MEMBERS} to ${BOT_GROUP_MAX_MEMBERS} helpers of this computer`)
    return ids
  }

  private create(input: Record<string, unknown>): OpenRecord {
    const id = globalThis.crypto.randomUUID()
    const now = this.now()
    const name = text(input.name, 'name', BOT_GROUP_NAME_MAX_CHARS)
    const memberIds = this.readMembers(input.botIds)
    // The first member named becomes the organizer.
    const organizer = memberIds[0]
    this.save({
      ...{ id, name, memberIds, messages: [], readAt: now, createdAt: now, updatedAt: now, revision: 1 },
      ...{ replyMode: 'mentioned', supportsLocalReadSync: true },
      ...(organizer && { organizerBotId: organizer }),
    })
    return { effects: [{ kind: 'navigate', target: { kind: 'resource', ref: refOf(id) } }] }
  }

  private update(group: StoredGroup, input: Record<string, unknown>): void {
    const { name, organizerBotId, botIds, replyMode } = input
    // Starts from the stored group and takes over just the fields that were sent. An unknown reply
    // mode is passed over, while a bad name or member list throws before anything is saved.
    const next = { ...group, revision: (group.revision ?? 0) + 1, updatedAt: this.now() }
    if (name !== undefined) next.name = text(name, 'name', BOT_GROUP_NAME_MAX_CHARS)
    if (typeof input.topic === 'string') next.topic = input.topic
    if (typeof input.description === 'string') next.description = input.description
    if (botIds !== undefined) next.memberIds = this.readMembers(botIds)
    if (organizerBotId !== undefined) next.organizerBotId = text(organizerBotId, 'organizerBotId')
    if (replyMode === 'all' || replyMode === 'mentioned') next.replyMode = replyMode
    this.save(next)
  }

  /** The same message under the same name is one message. */
  private send(group: StoredGroup, input: Record<string, unknown>): void {
    // The phone chooses the id, so a message sent again after a lost reply is found here and asks
    // no bot a second time.
    const id = text(input.clientId, 'clientId', 512)
    if (group.messages.some((message) => message.id === id)) return
    const mentions = fields(input.mentions ?? {}, 'mentions')
    // Ids that belong to no member do no harm: they stay in the message, but the filter below goes
    // by the group's members.
    const botIds = Array.isArray(mentions.botIds) ? mentions.botIds.map(String) : []
    const content = text(input.text, 'text', 100_000)
    const said: BotGroupMentions = {
      all: mentions.all === true,
      botIds,
      ...(mentions.allBots === true && { allBots: true }),
    }
    const quote = this.quoteOf(group, input.quote)
    const author = { authorKind: 'user', authorBotId: null, authorName: '', isSelf: true } as const
    // Written before the bots are asked, so that their answers get higher sequence numbers.
    const message = this.append(group.id, { id, ...author, content, mentions: said, ...(quote && { quote }) })
    // Mentioning all bots asks every member; `all` alone asks none.
    const asked = group.memberIds.filter((bot) => said.allBots || said.botIds.includes(bot))
    // With members [a, b] and no bot mentioned, mode `mentioned` asks nobody and mode `all` asks
    // just a.
    const answering = asked.length > 0 || group.replyMode !== 'all' ? asked : group.memberIds.slice(0, 1)
    // Not awaited: the sender gets a reply at once, and answers arrive later as changes of the
    // group. Different bots have different sessions, so they need not wait for each other.
    for (const botId of answering) void this.answer(group.id, botId, message)
  }

  /**
   * The phone sends a message id, and the quoted words are taken from the stored message. An id
   * that this group does not know gives no quote.
   */
  private quoteOf(group: StoredGroup, value: unknown): BotGroupQuote | null {
    const quoted = isRecord(value) && group.messages.find(({ id }) => id === value.messageId)
    if (!quoted) return null
    const { id: messageId, authorName, authorKind, content, sequence } = quoted
    // Line breaks and runs of spaces become single spaces before the cut, so the 280 characters
    // hold text and not gaps.
    const excerpt = content.replace(/\s+/g, ' ').trim().slice(0, 280)
    const author = { authorName: authorName || 'You', authorKind: authorKind === 'bot' ? 'bot' : 'user' } as const
    return { messageId, ...author, excerpt, attachmentCount: 0, attachmentName: null, sequence }
  }

  private append(groupId: string, message: Partial<BotGroupMessage> & Pick<BotGroupMessage, 'id'>): BotGroupMessage {
    // Read anew, since a bot's answer can come long after the group was last looked at.
    const group = this.groups().find(({ id }) => id === groupId)
    // One more than the last message has, and 1 in an empty group.
    const sequence = (group?.messages.at(-1)?.sequence ?? 0) + 1
    // The given message overrides the defaults, but not the sequence, which comes last.
    const written: BotGroupMessage = {
      ...{ kind: 'message', authorKind: 'bot', authorBotId: null, authorName: '', content: '', noticeCode: null },
      ...{ mentions: { all: false, botIds: [] }, planId: null, files: [], attachments: [], createdAt: this.now() },
      ...message,
      sequence,
    }
    // Anything said brings a hidden group back into the list. If the group is gone, the message is
    // returned but kept nowhere.
    if (group) this.save({ ...group, messages: [...group.messages, written], updatedAt: this.now(), isHidden: false })
    return written
  }

  /** Null where there is no such group or bot any more. */
  private async turn(groupId: string, botId: string, text: string, more: { attempt: number; isStep: boolean }) {
    const group = this.groups().find(({ id }) => id === groupId)
    // Members that are no longer helpers of this computer drop out here, and so cannot be asked.
    const others = this.helpers().filter(({ id }) => group?.memberIds.includes(id))
    const bot = others.find(({ id }) => id === botId)
    if (!group || !bot) return null
    const turn = {
      ...{
        executionId: globalThis.crypto.randomUUID(),
        groupId,
        groupName: group.name,
        bot: { id: botId, name: bot.name },
        text,
      },
      ...{ ...more, requesterName: '', others, earlier: [] },
    }
    // No status needs to be passed on here: `BotTurns` reports each change through its own
    // callback, and phones read the status from the speakers.
    const outcome: GroupTurnOutcome = await this.turns.run(turn, () => {})
    // Prepares id and author for the message that may follow. The id is new, and not that of the
    // execution.
    return { bot, outcome, author: { id: globalThis.crypto.randomUUID(), authorBotId: botId, authorName: bot.name } }
  }

  /**
   * Turns the outcome into one message: a notice, a plan or an answer. A cancelled turn leaves
   * none.
   */
  private async answer(groupId: string, botId: string, { content }: BotGroupMessage): Promise<void> {
    const done = await this.turn(groupId, botId, content, { attempt: 0, isStep: false })
    if (!done) return
    const { bot, outcome, author } = done
    if (outcome.kind === 'failed') {
      // Comes from the system, but keeps the bot's id and name from `author`, so that it can be
      // seen who failed.
      const notice = { kind: 'notice', authorKind: 'system', noticeCode: 'member-failed' } as const
      this.append(groupId, { ...author, ...notice, runtimeFailureCode: outcome.code })
    } else if (outcome.kind === 'proposed') {
      const nameOf = (id: string) => this.helpers().find((helper) => helper.id === id)?.name ?? ''
      // The plan must exist before the message that points to it. Names are looked up now and stay
      // in the plan; a helper that is gone gets an empty one.
      const { id: planId } = this.plans.propose(groupId, bot, outcome.steps, nameOf)
      this.append(groupId, { ...author, kind: 'plan', planId, content: outcome.text })
    } else if (outcome.kind === 'answered') {
      this.append(groupId, { ...author, content: outcome.text, process: outcome.process.data as BotGroupProcessRef })
    }
  }

  /**
   * Reports failure as a result, because `GroupPlans` needs one to set the plan to waiting.
   */
  private async doStep(groupId: string, botId: string, task: string, attempt: number): Promise<StepResult> {
    const done = await this.turn(groupId, botId, task, { attempt, isStep: true })
    // What somebody stopped can be taken up again like what went wrong.
    if (!done || done.outcome.kind === 'failed' || done.outcome.kind === 'cancelled')
      return { status: 'failed', messageId: null }
    // What is left carries a text and a process, whichever of the two kinds it is.
    const { outcome, author } = done
    const process = outcome.process.data as BotGroupProcessRef
    // The plan's step keeps the id of this message as the place of its result.
    return { status: 'done', messageId: this.append(groupId, { ...author, content: outcome.text, process }).id }
  }

  private toResource(group: StoredGroup): OpenRecord {
    const { id, name, messages, memberIds, createdAt, updatedAt } = group
    // The last message gives preview and time. A group without messages shows when it was created.
    const latest = messages.at(-1)
    // In the order of the helpers, not of `memberIds`.
    const names = this.helpers().filter((helper) => memberIds.includes(helper.id))
    return {
      ref: refOf(id),
      revision: `${updatedAt}`,
      display: {
        ...{
          title: name,
          subtitle: names.map((helper) => helper.name).join(' · '),
          preview: latest?.content || undefined,
        },
        timestamp: latest?.createdAt ?? createdAt,
        lastReplyAt: messages.findLast(({ isSelf }) => !isSelf)?.createdAt,
        teammateActivity: this.turns.speakers(id).length > 0 ? { phase: 'running' } : undefined,
      },
      links: names.map((helper) => ({
        ...{ rel: 'member', label: helper.name },
        target: { kind: 'resource', ref: { collectionId: TEAMMATES, kind: 'bot', id: helper.id } },
      })),
    }
  }
  /**
   * Takes out what is meant for this computer alone: when the group was read, whether it is
   * hidden, its mask and the mentions seen.
   */
  private toData({ memberIds, members: others, ...stored }: StoredGroup): BotGroupChatData {
    const { readAt: _, isHidden: _hidden, mask: _mask, seenMentions: _seen, ...group } = stored
    const own = this.helpers().filter(({ id }) => memberIds.includes(id))
    // Stored members win where there are any; otherwise they are made from the helpers, so a
    // renamed one shows its new name.
    const members = others ?? own.map(memberOf)
    // Just the last 200 messages go out: of 250, those from the 51st on. The store keeps them all.
    return { ...group, members, messages: group.messages.slice(-SHOWN_MESSAGES), round: this.roundOf(group.id) }
  }
  /**
   * A bot that waits for the owner's input is still a speaker, so the round stays running
   * meanwhile.
   */
  private roundOf(groupId: string): BotGroupChatData['round'] {
    const speakers = this.turns.speakers(groupId)
    return { status: speakers.length > 0 ? 'running' : 'idle', speakers, othersActive: false }
  }

  /** Of a group in the cloud this computer knows no more than what its own bots do there. */
  private cloudData(id: string): BotGroupChatData {
    const round = this.roundOf(id)
    // Once the last bot has finished there, the group is as unknown as any other id.
    if (round.speakers.length === 0) throw unknownId('group')
    return { id, name: '', members: [], messages: [], round, createdAt: 0, updatedAt: 0 }
  }
  private cloudResource(id: string): OpenRecord {
    // The name is not known here, so the title is a general one.
    return { ref: refOf(id), revision: '0', display: { title: 'Group' }, links: [] }
  }
}
