import { type Clock, systemClock } from '@/lib/clock'
import { CodedError, errorCode, errorMessage } from '@/lib/coded-error'
import { groupBy } from '@/lib/group-by'
import type { DurableOutbox } from '@/sessions/outbox/records/durable-outbox'
import { chatAccessLost, refusedStatus } from '../client/chat-checks'
import type { ChatClient } from '../client/chat-client'
import { type ChatRecord, chatRecordsOf } from './chat-records'

export interface ChatDeliveryOptions {
  store: DurableOutbox
  client: Pick<ChatClient, 'send' | 'shareToMain' | 'snapshot'>
  /** The account is still the one whose records these are. */
  current(): boolean
  canRun(): boolean
  /** The user can no longer read the room. */
  accessLost(roomId: string): Promise<void>
  /** Somebody looks at the room: what was sent goes once they see it in its history. */
  isShown(roomId: string): boolean
  clock?: Clock
}

const RETRY_MS = [2_000, 5_000, 15_000, 30_000, 60_000]
/** Refusals that say "not now" rather than "no". */
const PASSING = [401, 408, 425, 429]
const isPassing = (error: unknown) => {
  const status = refusedStatus(error)
  return status === 0 ? !isOwnRefusal(error) : status >= 500 || PASSING.includes(status)
}
/** Found out before anything was sent. */
const isOwnRefusal = (error: unknown) =>
  ['QUOTE_UNAVAILABLE', 'ALL_BOTS_MENTION_DISABLED', 'SHARE_UNAVAILABLE', 'INVALID_CHAT_ID'].includes(
    errorCode(error) ?? '',
  )

/** Brings what was written into its rooms: each message once, in the order of each room, whatever ends in between. */
export function createChatOutboxDelivery(options: ChatDeliveryOptions) {
  const { store, client, current, canRun, accessLost, isShown, clock = systemClock } = options
  const pauses = new Map<string, { attempts: number; until: number }>()
  let running: Promise<void> | null = null
  let runsAgain = false

  const check = () => {
    if (!current()) throw new CodedError('OUTBOX_OWNER_CHANGED')
  }
  /** The record as it stands now: each step writes before the next one acts. */
  const change = async (
    record: ChatRecord,
    chat: Partial<ChatRecord['chat']>,
    patch: Partial<ChatRecord> = {},
  ): Promise<ChatRecord> => {
    check()
    return (await store.update(record, { ...patch, chat: { ...record.chat, ...chat } })) as ChatRecord
  }

  async function post(record: ChatRecord): Promise<ChatRecord> {
    const { roomId, input, body } = record.chat
    let latest = record
    const save = async (prepared: Record<string, unknown>) => {
      latest = await change(latest, { body: prepared }, { state: 'sending', enqueueStarted: true })
    }
    try {
      const posted = await client.send(roomId, await presentInput(record), { ...(body && { body }), save })
      const fields = { messageId: posted.id, postedAt: clock.now() }
      latest = await change(latest, fields, { state: 'confirming', enqueueStarted: true })
      return latest
    } catch (error) {
      check()
      if (isPassing(error)) throw error
      if (chatAccessLost(error) && (await isGone(roomId))) {
        await accessLost(roomId)
        throw error
      }
      // Refused for good: another try makes the message anew, under the same name. A conflict leaves open what is stored.
      const isOpen = refusedStatus(error) === 409
      const { body: _, ...rest } = latest.chat
      const code = errorCode(error) ?? errorMessage(error)
      await store.update(latest, { state: 'failed', error: code, chat: isOpen ? latest.chat : rest })
      return latest
    }

    async function presentInput({ chat }: ChatRecord) {
      if (!chat.withoutMissing || body) return input
      const { members } = await client.snapshot(roomId, true)
      const here = new Set(members.filter(({ state }) => state === 'joined').map(({ id }) => id))
      return { ...input, mentions: { ...input.mentions, botIds: input.mentions.botIds.filter((id) => here.has(id)) } }
    }
  }

  /** A member may be refused a message and still read the room. */
  const isGone = (roomId: string) =>
    client.snapshot(roomId, true).then(
      () => false,
      (error) => chatAccessLost(error),
    )

  async function share(record: ChatRecord): Promise<void> {
    const { roomId, messageId, input, shareToMain } = record.chat
    if (!messageId || !input.threadRootId || shareToMain?.state !== 'pending') return
    let latest = record
    const save = async (body: Record<string, unknown>) => {
      latest = await change(latest, { shareToMain: { ...shareToMain, body } })
    }
    const { body } = shareToMain
    try {
      const shared = await client.shareToMain(roomId, messageId, input.threadRootId, { ...(body && { body }), save })
      await change(latest, { shareToMain: { state: 'sent', messageId: shared.messageId }, sharedAt: clock.now() })
    } catch (error) {
      check()
      if (isPassing(error)) throw error
      const isGoneForGood = errorCode(error) === 'SHARE_UNAVAILABLE'
      await change(latest, {
        shareToMain: isGoneForGood
          ? { state: 'unavailable', error: 'SHARE_UNAVAILABLE' }
          : { state: 'failed', error: 'THREAD_SHARE_FAILED' },
      })
    }
  }

  /** The next look at the room finds all of it there. */
  const isDone = ({ chat }: ChatRecord) =>
    chat.messageId !== undefined && (chat.shareToMain?.state ?? 'sent') === 'sent' && !isShown(chat.roomId)

  const isOpen = ({ suspended, state, chat }: ChatRecord) =>
    !suspended && (chat.messageId ? chat.shareToMain?.state === 'pending' : state !== 'failed')

  async function deliverRoom(roomId: string, records: readonly ChatRecord[]): Promise<void> {
    const pause = pauses.get(roomId)
    if (pause && pause.until > clock.now()) return
    try {
      for (const record of records) {
        if (!current() || !canRun()) return
        await share(record.chat.messageId ? record : await post(record))
      }
      pauses.delete(roomId)
    } catch {
      const attempts = pause?.attempts ?? 0
      const delay = RETRY_MS[Math.min(attempts, RETRY_MS.length - 1)] as number
      pauses.set(roomId, { attempts: attempts + 1, until: clock.now() + delay })
    }
  }

  async function deliver(): Promise<void> {
    do {
      runsAgain = false
      await store.ready()
      const open = current() && canRun() ? chatRecordsOf(store).filter(isOpen) : []
      await Promise.all([...groupBy(open, ({ chat }) => chat.roomId)].map((room) => deliverRoom(...room)))
      if (current()) for (const record of chatRecordsOf(store).filter(isDone)) await store.remove(record)
    } while (runsAgain)
  }

  return {
    /** Looks at everything once; what comes meanwhile is looked at too. */
    run(): Promise<void> {
      runsAgain = running !== null
      running ??= deliver().finally(() => {
        running = null
      })
      return running
    },
    /** The network is back, or the user: nothing waits any longer. */
    endPauses: () => pauses.clear(),
  }
}
