import type { Timer } from '@/lib/clock'
import { asRecord, readName, type UnknownRecord } from '@/lib/read-record'
import { nextHistoryCacheReceipt } from '../../history-view/reads/history-receipts'
import type { SessionParts } from '../session-parts'
import { findMessageIndexByIdentity, isLocalSystemCard, isStreamingRow, type RemoteMessage } from './message-identity'
import { normalizeMessages } from './message-merge'
import { messageText } from './message-text'
import { isRemoteTextDelta, readRemoteTextSnapshot, readTime, reconcileRemoteText } from './text-events'

/** Text arrives in crumbs; the screen gets them in portions, larger ones where it takes long to draw. */
const FLUSH_MS = { least: 40, most: 200 }
/** So many times as long as the last portion took to draw, the screen is free for everything else. */
const REST = 4

/** A piece of an answer, and which answer it belongs to. */
interface StreamedText {
  text: string
  snapshot: boolean
  truncated: boolean
  /** The host's id of the row that will follow. */
  hostId: string | null
  createdAt: string | null
  agentMeta: UnknownRecord | null
  deviceId: string | undefined
}
interface PendingDelta extends Omit<StreamedText, 'text'> {
  chunks: string[]
}

type Needs = Pick<SessionParts, 'anchors' | 'budget' | 'clock' | 'core' | 'lists' | 'liveRows' | 'previews' | 'windows'>

/** Turns what an agent is writing into rows that grow, until the host's finished ones take their places. */
export class StreamingText {
  private readonly parts: Needs
  private readonly pending = new Map<string, PendingDelta>()
  private timer: Timer | null = null
  private flushMs = FLUSH_MS.least

  constructor(parts: Needs) {
    this.parts = parts
  }

  receive(sessionId: string, event: UnknownRecord, persistId: string | null, deviceId: string | undefined): void {
    const data = asRecord(event.data)
    const beside = {
      hostId: persistId ?? readName(data?.agentMessageId),
      createdAt: readTime(data?.createdAt),
      agentMeta: asRecord(event.agentMeta),
      deviceId,
    }
    const snapshot = readRemoteTextSnapshot(event)
    if (snapshot) {
      this.flushPendingTextDelta(sessionId)
      this.merge(sessionId, { ...beside, ...snapshot, snapshot: true, createdAt: beside.createdAt })
    } else if (isRemoteTextDelta(event)) {
      this.queue(sessionId, { ...beside, snapshot: false, truncated: false }, data?.text as string)
    }
  }

  /** Done before anything else changes the session's rows, so that no text is overtaken. */
  flushPendingTextDelta(sessionId: string): void {
    const delta = this.pending.get(sessionId)
    if (!delta) return
    this.discard(sessionId)
    const { chunks, ...beside } = delta
    this.merge(sessionId, { ...beside, text: chunks.join('') })
  }

  flushAll(): void {
    for (const sessionId of [...this.pending.keys()]) this.flushPendingTextDelta(sessionId)
  }

  /** Without a computer: whoever sent it. True when there was some. */
  discard(sessionId: string, deviceId?: string): boolean {
    const delta = this.pending.get(sessionId)
    if (!delta || (deviceId !== undefined && delta.deviceId !== deviceId)) return false
    this.pending.delete(sessionId)
    if (this.pending.size === 0) this.stopTimer()
    return true
  }

  pendingDeviceOf = (sessionId: string): string | undefined => this.pending.get(sessionId)?.deviceId
  sessionsOf = (deviceId: string): string[] =>
    [...this.pending].flatMap(([sessionId, delta]) => (delta.deviceId === deviceId ? [sessionId] : []))

  clear(): void {
    this.pending.clear()
    this.stopTimer()
  }

  private queue(sessionId: string, beside: Omit<PendingDelta, 'chunks'>, text: string): void {
    const open = this.pending.get(sessionId)
    if (open && open.hostId === beside.hostId && open.deviceId === beside.deviceId) {
      open.chunks.push(text)
      return
    }
    this.flushPendingTextDelta(sessionId)
    this.pending.set(sessionId, { ...beside, chunks: [text] })
    this.timer ??= this.parts.clock.setTimeout(() => this.showPortion(), this.flushMs)
  }

  private showPortion(): void {
    const { clock, core } = this.parts
    const start = clock.monotonic()
    this.timer = null
    core.batch(() => this.flushAll())
    // The screen draws before the next timer runs.
    clock.setTimeout(() => {
      const tookMs = clock.monotonic() - start
      this.flushMs = Math.min(FLUSH_MS.most, Math.max(FLUSH_MS.least, REST * tookMs))
    }, 0)
  }

  private merge(sessionId: string, { text, hostId, createdAt, agentMeta, deviceId, ...kind }: StreamedText): void {
    const { anchors, budget, liveRows, previews, windows } = this.parts
    const clientId = liveRows.streamingClientIdFor(sessionId, hostId)
    const rows = windows.getMessages(sessionId)
    const at = findMessageIndexByIdentity(rows, clientId)
    const held = rows[at]
    // The finished row has come already: what trickles in now is part of it.
    if (held?.id && !isStreamingRow(held)) {
      liveRows.noteFinished(sessionId, [clientId])
      return
    }
    const before = messageText(held?.content)
    // A text that was overtaken by its own continuation.
    if (kind.snapshot && before.startsWith(text)) return
    const content = reconcileRemoteText(before, text, { ...kind, durable: false })
    if (content === before) return
    liveRows.remember(sessionId, clientId, deviceId)
    const row: RemoteMessage = {
      ...(held ?? { clientId, sessionId, role: 'assistant', createdAt: createdAt ?? '' }),
      content,
      agentMeta: { ...held?.agentMeta, ...agentMeta, isStreaming: true },
      cacheReceipt: nextHistoryCacheReceipt(),
    }
    if (!row.createdAt) {
      const place = this.liveRowCreatedAtAnchor(sessionId)
      row.createdAt = place.createdAt
      if (place.provisional)
        anchors.rememberPendingHostAnchorLiveAssistantClientId(sessionId, clientId, deviceId ? [deviceId] : [])
    }
    windows.put(sessionId, held ? rows.with(at, row) : normalizeMessages([...rows, row]))
    previews.noteLive(sessionId)
    budget.applyMessageWriteRetention(sessionId)
  }

  /** Where a row stands of which the host has not told the time; provisional while its turn's message is not here. */
  private liveRowCreatedAtAnchor(sessionId: string): { createdAt: string; provisional: boolean } {
    const { anchors, clock, lists, windows } = this.parts
    const session = lists.getSession(sessionId)
    const sendAt = anchors.latestUserSendAt(sessionId)
    const rows = windows.getMessages(sessionId).filter((row) => {
      const waits = [row.id, row.clientId].some((name) => name && anchors.get(sessionId, name))
      return !waits && !isLocalSystemCard(row)
    })
    const last = rows.at(-1)
    if (!last) {
      const known = sendAt ?? session?.updatedAt ?? session?.createdAt
      return { createdAt: known ?? new Date(clock.now()).toISOString(), provisional: true }
    }
    if (sendAt && sendAt > last.createdAt) return { createdAt: sendAt, provisional: true }
    return { createdAt: last.createdAt, provisional: last.role !== 'user' }
  }

  private stopTimer(): void {
    this.parts.clock.clearTimeout(this.timer)
    this.timer = null
  }
}
