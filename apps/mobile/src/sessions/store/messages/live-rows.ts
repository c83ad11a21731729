import type { SessionParts } from '../session-parts'
import {
  findMessageIndexByIdentity,
  findSameMessage,
  isPersistedAssistantMessage,
  isPhoneStreamId,
  isStreamingRow,
  messageNames,
  PHONE_STREAM_PREFIX,
  type RemoteMessage,
} from './message-identity'
import { normalizeMessages } from './message-merge'
import { messageText } from './message-text'

/**
 * Numbers start elsewhere in every process: a fragment that an earlier one left on disk must not be taken for a new
 * stream.
 */
let madeIds = Date.now()

type Needs = Pick<SessionParts, 'anchors' | 'previews' | 'text' | 'windows'>

/** Answers that are still being written, or whose finished row has not come: who streams them and what they are called. */
export class LiveRows {
  private readonly parts: Needs
  /** The row that text without a name of its own continues. */
  private readonly pointers = new Map<string, string>()
  /** What the window held when the phone made up that row's id: none of it can be its finished form. */
  private readonly baselines = new Map<string, Set<string>>()
  /** Client id to the computer that streams it, for rows that no finished one has replaced. */
  private readonly pending = new Map<string, Map<string, string | undefined>>()

  constructor(parts: Needs) {
    this.parts = parts
  }

  hasPending = (sessionId: string): boolean => this.pending.has(sessionId)
  isPending = (sessionId: string, clientId: string): boolean => this.pending.get(sessionId)?.has(clientId) ?? false
  isPendingLiveAssistantMessage = (sessionId: string, row: RemoteMessage): boolean =>
    row.role === 'assistant' && messageNames(row).some((name) => this.isPending(sessionId, name))
  hasLiveAssistantMessage = (sessionId: string): boolean =>
    this.parts.windows.getMessages(sessionId).some(isStreamingRow)

  remember(sessionId: string, clientId: string, deviceId: string | undefined): void {
    const pending = this.pending.get(sessionId) ?? new Map<string, string | undefined>()
    this.pending.set(sessionId, pending.set(clientId, pending.get(clientId) ?? deviceId))
  }

  /** The name of the row that the next text belongs to. A name of the host takes the place of one that the phone made. */
  streamingClientIdFor(sessionId: string, hostId: string | null | undefined): string {
    const name = hostId?.trim()
    const current = this.pointers.get(sessionId)
    if (!name) {
      if (current) return current
      const made = `${PHONE_STREAM_PREFIX}${++madeIds}`
      this.baselines.set(sessionId, new Set(this.parts.windows.getMessages(sessionId).flatMap(messageNames)))
      this.pointers.set(sessionId, made)
      return made
    }
    this.baselines.delete(sessionId)
    this.pointers.set(sessionId, name)
    if (current && isPhoneStreamId(current)) this.rename(sessionId, current, name)
    return name
  }

  /** A finished row has come, under these names. */
  noteFinished(sessionId: string, names: Iterable<string | null | undefined>): void {
    for (const name of names) {
      if (!name) continue
      this.forgetPendingLiveAssistantClientId(sessionId, name)
      if (this.pointers.get(sessionId) === name) this.retireGeneratedStreamingFallback(sessionId)
    }
  }

  forgetPendingLiveAssistantClientId(sessionId: string, clientId: string): void {
    const pending = this.pending.get(sessionId)
    pending?.delete(clientId)
    if (pending?.size === 0) this.pending.delete(sessionId)
    this.parts.anchors.forgetRow(sessionId, clientId)
  }

  /** The streamed row without a host's name of which this is the finished form, if there is one. */
  findReplacedFallback(sessionId: string, row: RemoteMessage): RemoteMessage | undefined {
    const rows = this.parts.windows.getMessages(sessionId)
    const baseline = this.baselines.get(sessionId)
    if (!this.pending.has(sessionId) || !isPersistedAssistantMessage(row)) return undefined
    if (findSameMessage(rows, row) || messageNames(row).some((name) => baseline?.has(name))) return undefined
    const fallback = rows[this.findPendingGeneratedStreamingFallbackIndex(sessionId, rows)]
    return fallback && generatedFallbackMatchesPersistedMessage(fallback, row) ? fallback : undefined
  }
  private findPendingGeneratedStreamingFallbackIndex(sessionId: string, rows: readonly RemoteMessage[]): number {
    const isPendingStream = (name: string) => isPhoneStreamId(name) && this.isPending(sessionId, name)
    return rows.findLastIndex((row) => row.role === 'assistant' && messageNames(row).some(isPendingStream))
  }
  retireGeneratedStreamingFallback(sessionId: string): void {
    this.pointers.delete(sessionId)
    this.baselines.delete(sessionId)
  }
  excludeFromGeneratedStream(sessionId: string, row: RemoteMessage): void {
    for (const name of messageNames(row)) this.baselines.get(sessionId)?.add(name)
  }

  /** Nobody writes any more: what stands there is what was said. The rows still wait for their finished forms. */
  flushAndFinalizeRemoteStreamingMessages(sessionId: string, agentMeta?: object): void {
    this.parts.text.flushPendingTextDelta(sessionId)
    this.retireGeneratedStreamingFallback(sessionId)
    this.rewrite(sessionId, (row) => (isStreamingRow(row) ? withoutStreamingMarks(row, agentMeta) : row))
  }

  /** A compaction begins a new page of the conversation: nothing before it goes on. */
  finishAtCompactBoundary(sessionId: string): void {
    this.parts.text.flushPendingTextDelta(sessionId)
    this.retireGeneratedStreamingFallback(sessionId)
    this.rewrite(sessionId, finishMessageStreamingAtCompactBoundary)
  }

  /** The window was replaced: rows that it lacks will not be finished. */
  forgetMissing(sessionId: string): void {
    const rows = this.parts.windows.getMessages(sessionId)
    for (const clientId of [...(this.pending.get(sessionId)?.keys() ?? [])])
      if (findMessageIndexByIdentity(rows, clientId) < 0) this.forgetPendingLiveAssistantClientId(sessionId, clientId)
  }

  clearPointer(sessionId: string): void {
    this.pointers.delete(sessionId)
  }
  devicesOf = (sessionId: string): (string | undefined)[] => [...(this.pending.get(sessionId)?.values() ?? [])]
  sessionsOf = (deviceId: string): string[] =>
    [...this.pending].flatMap(([sessionId, rows]) => ([...rows.values()].includes(deviceId) ? [sessionId] : []))
  rowsOf = (sessionId: string, deviceId: string): string[] =>
    [...(this.pending.get(sessionId) ?? [])].flatMap(([clientId, device]) => (device === deviceId ? [clientId] : []))

  forget(sessionId: string): boolean {
    this.retireGeneratedStreamingFallback(sessionId)
    return this.pending.delete(sessionId)
  }
  clear(): void {
    this.pointers.clear()
    this.baselines.clear()
    this.pending.clear()
  }

  private rename(sessionId: string, made: string, name: string): void {
    const { anchors, windows } = this.parts
    if (this.isPending(sessionId, made)) this.remember(sessionId, name, this.pending.get(sessionId)?.get(made))
    const anchor = anchors.get(sessionId, made)
    if (anchor) anchors.rememberPendingHostAnchorLiveAssistantClientId(sessionId, name, anchor.deviceIds, anchor)
    this.forgetPendingLiveAssistantClientId(sessionId, made)
    const rows = windows.getMessages(sessionId)
    const at = findMessageIndexByIdentity(rows, made)
    const row = rows[at]
    if (!row) return
    const others = rows.filter((other) => other !== row)
    const renamed = { ...row, clientId: name, ...(row.id === made && { id: name }) }
    // The finished row may have been quicker than its name.
    const isThere = findMessageIndexByIdentity(others, name) >= 0
    windows.put(sessionId, normalizeMessages(isThere ? others : rows.with(at, renamed)))
  }

  private rewrite(sessionId: string, change: (row: RemoteMessage) => RemoteMessage): void {
    const rows = this.parts.windows.getMessages(sessionId)
    const next = rows.map(change)
    if (next.every((row, at) => row === rows[at])) return
    this.parts.previews.carryOver(rows, next)
    this.parts.windows.put(sessionId, next)
  }
}

/** The row as what was said, with `patch` laid under what is known of it. */
function withoutStreamingMarks(row: RemoteMessage, patch?: object): RemoteMessage {
  const { isStreaming: _, streaming: __, ...agentMeta } = { ...patch, ...row.agentMeta } as Record<string, unknown>
  return { ...row, agentMeta: Object.keys(agentMeta).length > 0 ? agentMeta : null }
}

export function finishMessageStreamingAtCompactBoundary(row: RemoteMessage): RemoteMessage {
  const agentMeta = endStreaming(row.agentMeta)
  const content = endStreaming(row.content)
  return agentMeta === row.agentMeta && content === row.content ? row : { ...row, agentMeta, content }
}

function endStreaming<Value>(value: Value): Value {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return value
  const marks = value as { isStreaming?: unknown; streaming?: unknown }
  return marks.isStreaming === true || marks.streaming === true
    ? { ...value, isStreaming: false, streaming: false }
    : value
}

/** The phone may have come in the middle of the text, and the host may have cut what it lists. */
export function generatedFallbackMatchesPersistedMessage(live: RemoteMessage, persisted: RemoteMessage): boolean {
  const streamed = messageText(live.content).trim()
  const kept = messageText(persisted.content).trim()
  return streamed !== '' && kept !== '' && (kept.includes(streamed) || streamed.startsWith(kept))
}
