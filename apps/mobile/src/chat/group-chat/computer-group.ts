/*
 * Holds the state of one group that lives on a computer, and carries reads, actions and read marks
 * there. The view starts from the copy in memory, or else from disk, until the computer answers; a
 * valid answer renews both copies. `follow` turns change notices into reads, which pass through
 * one sync coordinator, and `act` asks for a read after actions that may bring something new.
 * Since nearly every step waits, `isEnded`, `copies` and the disk authority decide whether a late
 * result still counts.
 */
import type { BotGroupChatData, BotGroupMessage } from 'tamber-shared/bot-groups/chat-data'
import { SESSIONS_TOPIC } from 'tamber-shared/event-topics'
import { keptForOwner } from '@/auth/auth-owner'
import type { DeviceLinkContextValue } from '@/device-link/provider/device-link-types'
import { startFocusedTopicSubscription } from '@/device-link/remote-sync/focused-topic'
import { createRemoteSyncCoordinator, type RemoteSyncRun } from '@/device-link/remote-sync/sync-coordinator'
import { i18n } from '@/i18n/i18n'
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { CodedError } from '@/lib/coded-error'
import { asRecord, type UnknownRecord } from '@/lib/read-record'
import { formatRemoteError, isTransientRemoteError } from '@/lib/remote-error'
import { reuseJsonSnapshot } from '@/lib/reuse-json'
import { createStore } from '@/lib/store'
import { getRemoteResource } from '@/resources/read-remote-resource'
import { invokeRemoteResourceAction } from '@/resources/remote-resource-client'
import { readConversationDisk, writeConversationDisk } from '@/sessions/history-view/disk/conversation-disk'
import {
  clearHistoryDisk,
  type HistoryDiskAuthority,
  historyDiskAuthority,
} from '@/sessions/history-view/disk/history-disk-authority'
import { BOT_GROUP_REMOTE_COLLECTION_ID } from '../bot-group-collection'
import { botGroupErrorCode } from '../records/group-errors'
import {
  BOT_GROUP_CLIENT_PRIMITIVES,
  botGroupChatDataFromResource,
  botGroupResourceRef,
} from '../records/read-chat-data'
import type { BotGroupActionReply, BotGroupChatState } from '../server-group/bot-group-chat'

/** What is told shortly after one another is read once. */
const GATHER_MS = 150
const RETRY_MS = 30_000
const GONE = ['NOT_FOUND', 'PERMISSION_DENIED']
/**
 * Worth another try later, besides the errors that `isTransientRemoteError` recognises.
 */
const PASSING = ['SERVICE_ERROR', 'CHAT_UNAVAILABLE', 'HOST_NOT_READY']
/** After these there is nothing to read, or nothing new. */
const UNREAD_AFTER = ['delete', 'read', 'mask', 'mask-mentions']
/**
 * Once one of these succeeds, the group is dropped from memory, disk and view.
 */
const LEAVING = ['hide', 'delete', 'leave']

/** The groups that the signed-in account has looked at, shared by all screens. */
const seenGroups = keptForOwner(() => new Map<string, BotGroupChatData>())

export interface ComputerGroupOptions {
  deviceId: string
  groupId: string
  link: () => DeviceLinkContextValue
  isForeground(): boolean
  /** Takes over that the user hid the group from the list. */
  acceptListState(listState: unknown): Promise<void>
  clock?: Clock
}

/** A group that lives on one of the user's computers: read while somebody looks at it, and as it was while it can't be. */
export class ComputerGroup {
  readonly view = createStore<BotGroupChatState>({ kind: 'loading' })
  private readonly options: ComputerGroupOptions
  private readonly clock: Clock
  private readonly sync = createRemoteSyncCoordinator((run) => this.read(run))
  private readonly seenKey: string
  private readonly diskScope: string
  /** Raised with every newer copy: a slow disk loses against it. */
  private copies = 0
  private isEnded = false
  private isFollowed = false
  private retry: Timer | null = null
  /**
   * Newest `createdAt` reported so far, so that looking at older messages again sends nothing.
   */
  private readUpTo = 0

  constructor(options: ComputerGroupOptions) {
    this.options = options
    this.clock = options.clock ?? systemClock
    const { deviceId, groupId } = options
    this.seenKey = JSON.stringify([deviceId, groupId])
    this.diskScope = `remote-group:${deviceId}`
    const seen = seenGroups().get(this.seenKey)
    // The disk is asked only when memory has no copy.
    if (seen) this.view.set({ kind: 'ready', group: seen })
    else if (deviceId && groupId) void this.showKept()
  }

  /** Ends everything under way: what comes later belongs to nobody. */
  end(): void {
    this.isEnded = true
    this.sync.setContext('ended')
    this.clock.clearTimeout(this.retry)
  }

  /**
   * `read` deals with its own failures in `readFailed`; the catch only prevents an unhandled
   * rejection.
   */
  reload = (): void => void this.sync.request({ reason: 'changed' }).catch(() => undefined)

  /** Keeps the group up to date until the returned function is called. */
  follow(): () => void {
    const { deviceId, groupId, link, isForeground } = this.options
    const { onRemoteResourceChanged, subscribe, unsubscribe } = link()
    let gathering: Timer | null = null
    this.isFollowed = true
    const stopListening = onRemoteResourceChanged((changedId, { collectionId, resourceRefs }) => {
      const isOurs = changedId === deviceId && collectionId === BOT_GROUP_REMOTE_COLLECTION_ID
      // A notice without `resourceRefs` does not say which groups it means, so it counts as ours.
      if (!isOurs || (resourceRefs && !resourceRefs.some(({ id }) => id === groupId))) return
      // Later notices join the timer that is already running: those at 0, 50 and 140 ms lead to
      // one read at 150. As the timer is not pushed back, steady changes cannot hold off the read.
      gathering ??= this.clock.setTimeout(() => {
        gathering = null
        // What is skipped in the background is made up for by `foregroundChanged`.
        if (isForeground()) this.reload()
      }, GATHER_MS)
    })
    const stopTopic = startFocusedTopicSubscription({
      ...{ deviceId, owner: `bot-group:${groupId}`, subscribe, topic: SESSIONS_TOPIC, unsubscribe },
    })
    if (isForeground()) this.reload()
    return () => {
      this.isFollowed = false
      stopListening()
      stopTopic()
      this.clock.clearTimeout(gathering)
      this.disarm()
    }
  }
  /** The app has come to the front or left it. */
  foregroundChanged(): void {
    // Leaving the front cancels a waiting retry; coming back reads at once instead.
    this.disarm()
    if (this.isFollowed && this.options.isForeground()) this.reload()
  }

  async act(actionId: string, input?: UnknownRecord): Promise<BotGroupActionReply> {
    const { deviceId, groupId, link } = this.options
    // The account can change while the link opens. The check therefore runs after that wait and is
    // also handed to the link as `preSend`.
    const check = () => {
      if (this.isEnded) throw new CodedError('OWNER_CHANGED')
    }
    try {
      await link().openLink(deviceId)
      check()
      const action = {
        collectionId: BOT_GROUP_REMOTE_COLLECTION_ID,
        actionId,
        resourceRef: botGroupResourceRef(groupId),
      }
      const reply = asRecord(
        await invokeRemoteResourceAction(
          (id, channel, args) => link().invoke(id, channel, args, { preSend: check }),
          { deviceId, deviceName: '' },
          { ...action, ...(input && { input }) },
          i18n.language,
        ),
      )
      const result = reply?.result
      // Awaited before `leave`: if the list state cannot be taken over, the group stays and the
      // caller gets the error.
      if (!this.isEnded && actionId === 'hide') await this.options.acceptListState(asRecord(result)?.listState)
      if (!this.isEnded && LEAVING.includes(actionId)) this.leave()
      return { effects: Array.isArray(reply?.effects) ? reply.effects : [], ...(result !== undefined && { result }) }
    } finally {
      // Runs after a failure too, as an action may have been carried out although its answer was
      // lost.
      if (!this.isEnded && !UNREAD_AFTER.includes(actionId)) this.reload()
    }
  }

  /**
   * Reports by the newest message where read receipts are supported, otherwise by time. Replies in
   * threads do not count, and a failed report is not passed on to the caller.
   */
  async markRead(ids: readonly string[]): Promise<void> {
    const state = this.view.get()
    if (state.kind !== 'ready') return
    const { messages, supportsReadReceipts, supportsLocalReadSync } = state.group
    const seen = messages.filter(({ id, threadRootId }) => !threadRootId && ids.includes(id))
    if (supportsReadReceipts) {
      // The highest `sequence` wins whatever the order: of 4, 9 and 7, the message with 9 is
      // reported.
      const newest = seen.reduce<BotGroupMessage | null>(
        (best, one) => (best && best.sequence >= one.sequence ? best : one),
        null,
      )
      if (newest) await this.act('read', { messageId: newest.id }).catch(() => undefined)
      return
    }
    // Without the 0, an empty list would give -Infinity. With it, `at` is 0 and never above
    // `readUpTo`, so nothing is sent.
    const at = Math.max(0, ...seen.map(({ createdAt }) => createdAt))
    if (!supportsLocalReadSync || at <= this.readUpTo) return
    // Raised before sending, so that a second call for the same messages does not send again
    // meanwhile.
    this.readUpTo = at
    await this.act('read', { at }).catch(() => {
      // Lets the next call try again, unless a newer mark has taken over: if 500 fails after 800
      // was set, 800 stays.
      if (this.readUpTo === at) this.readUpTo = 0
    })
  }

  /** The group is gone for this user. */
  leave(): void {
    // Outdates a disk read still under way, which would otherwise bring the group back.
    this.copies++
    seenGroups().delete(this.seenKey)
    void clearHistoryDisk(this.diskScope, this.options.groupId)
    this.view.set({ kind: 'missing' })
  }

  /**
   * Gives null for data of another group as well as for data that yields none, whether it comes
   * from disk or from the computer.
   */
  private groupIn(resource: unknown): BotGroupChatData | null {
    const group = botGroupChatDataFromResource(resource)
    return group?.id === this.options.groupId ? group : null
  }

  private async showKept(): Promise<void> {
    // Noted before the wait. If a read or `leave` raises the count from 0 to 1 meanwhile, the disk
    // copy is dropped.
    const { copies } = this
    const authority = historyDiskAuthority(this.diskScope, this.options.groupId)
    const isKept = (value: unknown): value is UnknownRecord => this.groupIn(value) !== null
    const kept = await readConversationDisk(authority, isKept)
    const group = kept && this.groupIn(kept)
    if (group && !this.isEnded && copies === this.copies) this.show(group)
  }

  private show(group: BotGroupChatData): void {
    seenGroups().set(this.seenKey, group)
    // The same group keeps the same state object, so values memoised on it stand.
    this.view.set((state) => (state.kind === 'ready' && state.group === group ? state : { kind: 'ready', group }))
  }

  private async read(run: RemoteSyncRun): Promise<void> {
    const { deviceId, groupId, link } = this.options
    // Taken before the waiting, so that the answer is judged and stored under the owner for whom
    // it was asked.
    const authority = historyDiskAuthority(this.diskScope, groupId)
    const isValid = () => !run.isStale() && !this.isEnded && authority.current()
    // This read takes the place of a waiting retry.
    this.disarm()
    if (!deviceId || !groupId) return this.view.set({ kind: 'missing' })
    try {
      await link().openLink(deviceId)
      const target = { deviceId, deviceName: '' }
      const ref = botGroupResourceRef(groupId)
      const { invoke } = link()
      const resource = await getRemoteResource(invoke, target, ref, i18n.language, BOT_GROUP_CLIENT_PRIMITIVES)
      if (!isValid()) return
      const group = this.groupIn(resource)
      if (!group) throw new CodedError('INVALID_GROUP_DATA')
      this.copies++
      this.show(reuseJsonSnapshot(seenGroups().get(this.seenKey), group))
      // Stores the resource as it came, because `showKept` runs it through `groupIn` again. Nobody
      // waits for the write.
      void writeConversationDisk(authority, resource)
    } catch (error) {
      if (isValid()) this.readFailed(error, authority)
    }
  }

  /** A group that was once on the screen stays there. */
  private readFailed(error: unknown, authority: HistoryDiskAuthority): void {
    const code = botGroupErrorCode(error)
    if (code && GONE.includes(code)) {
      this.leave()
      return
    }
    const hasGroup = this.view.get().kind === 'ready'
    if (!hasGroup) {
      // With nothing to show, the error takes the view and no retry is armed; the next `reload`
      // reads again.
      this.view.set({ kind: 'error', message: formatRemoteError(error) })
      return
    }
    const isPassing = isTransientRemoteError(error) || (code !== null && PASSING.includes(code))
    if (!isPassing || !this.isFollowed || !this.options.isForeground()) return
    this.disarm()
    this.retry = this.clock.setTimeout(() => {
      this.retry = null
      // Focus, owner and app state may have changed during the 30 seconds, so they are asked
      // again.
      if (this.isFollowed && authority.ownerCurrent() && this.options.isForeground()) this.reload()
    }, RETRY_MS)
  }

  private disarm(): void {
    this.clock.clearTimeout(this.retry)
    this.retry = null
  }
}
