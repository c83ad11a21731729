/*
 * Reads the settings of one chat group through the account's client, publishes them in a store and
 * sends changes back one at a time. A refresh fills both the view and the private snapshot; a
 * change is checked against that snapshot, turned into a record, sent under an operation id and
 * followed by another refresh, whether it succeeded or not. A change is therefore accepted only
 * after a read has succeeded. Invitations lean on the same snapshot but leave it in place. Once
 * the instance is ended, or its account is disabled or no longer current, reads do nothing and
 * changes are refused.
 */
import type { BotGroupChatData } from 'tamber-shared/bot-groups/chat-data'
import { CodedError } from '@/lib/coded-error'
import { readFlag, readInteger, readName, readOneOf, readText, type UnknownRecord } from '@/lib/read-record'
import { createStore } from '@/lib/store'
import { randomUuid } from '@/platform/device/crypto'
import type { ChatAccount } from '../client/chat-account'
import type { ChatGroupAction, ChatInvitation } from '../client/group-operations'
import { canManageBotGroup, chatGroupMembership } from '../records/membership'
import type { BotGroupActionReply } from '../server-group/bot-group-chat'
import { chatGroupView } from '../views/group-view'

interface Snapshot {
  group: BotGroupChatData
  /** The member in whose name the user runs the group. */
  managerId?: string
}
interface ManagementView {
  isLoading: boolean
  hasFailed: boolean
  snapshot: Snapshot | null
}
interface Operation {
  key: string
  operationId: string
  managerId: string | undefined
  record: ChatGroupAction
}

const refuse = (code: string): never => {
  throw new CodedError(code)
}
const ACCESS = ['none', 'chat', 'tools'] as const

/** The settings of a group of the chat service: read whole, changed one by one, and read again after each change. */
export class GroupManagement {
  readonly view = createStore<ManagementView>({ isLoading: true, hasFailed: false, snapshot: null })
  private readonly account: Pick<ChatAccount, 'client' | 'enabled' | 'current'>
  private readonly groupId: string
  /** Emptied by every read and change: only what was read since the last change can be changed. */
  private known: Snapshot | null = null
  /**
   * Number of the newest read. A change raises it too, so that an answer requested before the
   * change cannot be published after it.
   */
  private reads = 0
  private isActing = false
  private isOver = false
  /** Kept after a lost answer: the same change sent again is the same operation. */
  private retained: Operation | null = null
  private retainedInvite: { managerId: string; operationId: string } | null = null

  constructor(account: Pick<ChatAccount, 'client' | 'enabled' | 'current'>, groupId: string) {
    this.account = account
    this.groupId = groupId
  }
  /**
   * Final, since nothing sets the flag back. Requests under way are not cancelled; their answers
   * are dropped or turned into an error when they arrive.
   */
  end(): void {
    this.isOver = true
  }
  private isLive = (): boolean => !this.isOver && this.account.enabled && this.account.current()

  async refresh(): Promise<void> {
    if (!this.isLive()) return
    const mine = ++this.reads
    this.known = null
    // The old snapshot stays in the view while the new one is read. It can still be shown, but act
    // refuses because the private copy is already empty.
    this.view.set((view) => ({ ...view, isLoading: true }))
    const { client } = this.account
    // Asked again after the await, as anything may have happened meanwhile. If read 1 is under way
    // and a change raises the counter to 2, the answer to read 1 is ignored, failure included.
    const isLatest = () => this.isLive() && this.reads === mine && !this.isActing
    try {
      const { snapshot, self, manager } = await client.groupSettings(this.groupId)
      if (!isLatest()) return
      // Only the group's own data is wanted here, so the view is built from an empty page of
      // messages.
      const view = chatGroupView({ snapshot, messages: [], before: null, failures: [] }, self)
      this.known = {
        group: { ...view, ...client.lifecycleCapabilities() },
        ...(manager && { managerId: manager.id }),
      }
      this.view.set({ isLoading: false, hasFailed: false, snapshot: this.known })
    } catch {
      if (isLatest()) this.view.set({ isLoading: false, hasFailed: true, snapshot: null })
    }
  }

  async act(action: string, params: UnknownRecord = {}): Promise<BotGroupActionReply> {
    const { known } = this
    // All checks come before anything is retained or sent, so a refusal here leaves the state as
    // it was. While a read is running there is no snapshot and every action is refused.
    if (!known || !this.isLive() || this.isActing || known.group.dissolvedAt || !isAllowed(action, known))
      return refuse('PERMISSION_DENIED')
    const { record, byManager } = recordFor(action, params, known.group)
    // The expected revision of an update stays out of the key, because the refresh after a lost
    // answer may bring a newer one. A rename sent at revision 4 and repeated at revision 5 still
    // matches, and the retained record goes out again with its first revision, manager and id. For
    // other records the revision is part of the key.
    const { expectedRevision: _, ...identity } = record
    const key = JSON.stringify(record.type === 'update' ? identity : record)
    const managerId = byManager ? known.managerId : undefined
    const operation = this.retained?.key === key ? this.retained : { key, operationId: randomUuid(), managerId, record }
    this.retained = operation
    // These three steps must precede the first await: they lock out a second change, outdate the
    // running reads and empty the snapshot before control is given up.
    this.isActing = true
    this.reads++
    this.known = null
    try {
      const { client } = this.account
      await client.manageGroup(this.groupId, operation.managerId, operation.record, operation.operationId)
      if (!this.isLive()) return refuse('OWNER_CHANGED')
      this.retained = null
      return { effects: [] }
    } catch (error) {
      // Any other error leaves it open whether the change was made, so the operation is kept for
      // an identical retry.
      if (this.isLive() && isRefusal(error)) this.retained = null
      throw error
    } finally {
      // The flag has to fall before the refresh, which would otherwise throw away its own answer.
      // The refresh deals with a failed read itself, so an error from the change still reaches the
      // caller, only after the new read is done.
      this.isActing = false
      await this.refresh()
    }
  }

  /** A new invitation; with a link that one is taken back. */
  async invite(link?: string): Promise<ChatInvitation | null> {
    // Unlike act, this neither takes the lock nor empties the snapshot, and no refresh follows.
    const { known } = this
    const { group, managerId } = known ?? {}
    if (!this.isLive() || !group || !managerId || group.dissolvedAt || group.archived)
      return refuse('PERMISSION_DENIED')
    const { client } = this.account
    // Taking a link back uses a new operation id on every attempt; only creation remembers its id.
    if (link) {
      await client.revokeInvite(this.groupId, managerId, link, randomUuid())
      return null
    }
    // After any failure the same manager repeats the same operation, so a retry carries the id of
    // the first attempt. Another manager starts a new one.
    const operation =
      this.retainedInvite?.managerId === managerId ? this.retainedInvite : { managerId, operationId: randomUuid() }
    this.retainedInvite = operation
    const invitation = await client.createInvite(this.groupId, managerId, operation.operationId)
    if (!this.isLive()) return refuse('OWNER_CHANGED')
    // Another call may have put its own operation here during the await, and that one must stay.
    if (this.retainedInvite === operation) this.retainedInvite = null
    return invitation
  }
}

/** A definite answer: the next attempt is another one. */
function isRefusal(error: unknown): boolean {
  // An error without a status becomes NaN, which fails both comparisons and so counts as a lost
  // answer; 409 is a refusal, 503 is not.
  const status = Number((error as { status?: unknown } | null)?.status)
  return status >= 400 && status <= 499
}

/**
 * Actions that need no right to manage the group. They are still refused while it is archived.
 */
const FOR_EVERYBODY = ['notifications', 'nickname', 'avatar', 'bot-access', 'add-member']

function isAllowed(action: string, { group, managerId }: Snapshot): boolean {
  // Tested apart from the rest and without a look at the archived flag, so that an archived group
  // can be brought back by the same action.
  if (action === 'archive') return managerId !== undefined && chatGroupMembership(group).manager
  if (!FOR_EVERYBODY.includes(action)) return canManageBotGroup(group)
  return !group.archived && (action !== 'notifications' || group.supportsNotificationSettings === true)
}

function recordFor(
  action: string,
  params: UnknownRecord,
  group: BotGroupChatData,
): { record: ChatGroupAction; byManager: boolean } {
  // The flag decides whether the change is sent in the manager's name or with no manager id at
  // all.
  const own = (record: ChatGroupAction) => ({ record, byManager: false })
  const managed = (record: ChatGroupAction) => ({ record, byManager: true })
  const actorId = () => readName(params.actorId) ?? refuse('INVALID_PARAMS')
  const memberId = () => readName(params.actorId) ?? readText(params.botId) ?? ''
  // The caller's revision wins; without one, the revision of the snapshot is used.
  const expectedRevision = () =>
    readInteger(params.expectedRevision ?? group.revision, 1) ?? refuse('REVISION_CONFLICT')
  switch (action) {
    case 'notifications': {
      const mode = readOneOf(params.mode, ['all', 'mentions', 'none']) ?? refuse('INVALID_PARAMS')
      return own({ type: 'notifications', mode })
    }
    case 'nickname':
      // A blank nickname is sent as null: ' Ann ' becomes 'Ann', while three spaces become null.
      return own({ type: 'nickname', actorId: actorId(), nickname: readText(params.nickname)?.trim() || null })
    case 'avatar': {
      if (!group.supportsMemberAvatar) refuse('CHAT_UNAVAILABLE')
      return own({ type: 'avatar', actorId: actorId(), avatar: readText(params.avatar) })
    }
    case 'bot-access': {
      const access = readOneOf(params.access, ACCESS) ?? refuse('INVALID_PARAMS')
      // There is no falling back on the group's revision here; the caller has to supply the one
      // for the bot's access.
      const revision = readInteger(params.expectedRevision, 1) ?? refuse('REVISION_CONFLICT')
      return own({ type: 'botAccess', actorId: actorId(), access, expectedRevision: revision })
    }
    case 'add-member':
      return own({ type: 'member', actorId: memberId(), action: 'invite' })
    case 'remove-member':
      return managed({ type: 'member', actorId: memberId(), action: 'remove' })
    case 'set-member-role': {
      const role = readOneOf(params.role, ['admin', 'member']) ?? refuse('INVALID_PARAMS')
      return managed({ type: 'member', actorId: memberId(), action: 'role', role })
    }
    case 'transfer':
      return managed({ type: 'transfer', actorId: actorId() })
    case 'update':
      return managed({ type: 'update', expectedRevision: expectedRevision(), ...updateFields(params) })
    // Builds the same record as archiving does, but isAllowed tests the two actions differently.
    case 'delete':
      return managed({ type: 'update', expectedRevision: expectedRevision(), archived: true })
    case 'archive':
      // Everything except an explicit false archives, a missing parameter included.
      return managed({ type: 'update', expectedRevision: expectedRevision(), archived: params.archived !== false })
    default:
      return refuse('UNSUPPORTED_CHAT_ACTION')
  }
}

/**
 * Copies only the fields that can be read, so a partial edit leaves the others out of the record.
 * Some change their names on the way: replyMode becomes responseMode and organizerBotId becomes
 * organizerId. A null organizer is passed on, whereas a missing one is omitted.
 */
function updateFields(params: UnknownRecord): UnknownRecord {
  const texts = ['name', 'topic', 'description'].filter((name) => readText(params[name]) !== null)
  const responseMode = readOneOf(params.replyMode, ['all', 'mentioned'])
  const speakingMode = readOneOf(params.speakingMode, ['auto', 'sequential'])
  const { organizerBotId: organizerId, allowMentionAllBots } = params
  return {
    ...Object.fromEntries(texts.map((name) => [name, params[name]])),
    ...(readFlag(allowMentionAllBots) !== null && { allowMentionAllBots }),
    ...(responseMode && { responseMode }),
    ...(speakingMode && { speakingMode }),
    ...((organizerId === null || readText(organizerId) !== null) && { organizerId }),
  }
}
