import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { asRecord, readName, readText } from '@/lib/read-record'
import { isStreamingRow, type RemoteMessage } from './message-identity'
import type { MessageWindows } from './message-windows'

/** Text arrives in crumbs; the screen gets them in portions. */
const FLUSH_MS = 40

interface Delta {
  sessionId: string
  clientId: string
  createdAt: string | null
  chunks: string[]
}

/** Text that an agent is writing, as a row that grows until the host's finished one takes its place. */
export class StreamingText {
  private readonly windows: MessageWindows
  private readonly clock: Clock
  private readonly pending = new Map<string, Delta>()
  private readonly current = new Map<string, string>()
  private timer: Timer | null = null
  private madeIds = 0

  constructor(windows: MessageWindows, clock: Clock = systemClock) {
    this.windows = windows
    this.clock = clock
  }

  /** One text event of the host. `persistId` is the id of the row that will follow. */
  receive(sessionId: string, event: Record<string, unknown>, persistId: string | null): void {
    const data = asRecord(event.data)
    const text = readText(data?.text)
    if (!data || !text || data.isFinal !== false) return
    const clientId = persistId ?? this.current.get(sessionId) ?? `mobile-stream-${++this.madeIds}`
    this.current.set(sessionId, clientId)
    const createdAt = readName(data.createdAt)
    if (data.isFullText === true) {
      this.flush(sessionId)
      this.write(sessionId, clientId, createdAt, (held) => (text.length >= held.length ? text : held))
      return
    }
    const delta = this.pending.get(sessionId)
    if (delta && delta.clientId !== clientId) this.flush(sessionId)
    const open = this.pending.get(sessionId) ?? { sessionId, clientId, createdAt, chunks: [] }
    open.chunks.push(text)
    this.pending.set(sessionId, open)
    this.timer ??= this.clock.setTimeout(() => {
      this.timer = null
      for (const id of [...this.pending.keys()]) this.flush(id)
    }, FLUSH_MS)
  }

  /** Written before anything else changes the session's rows, so that no text is overtaken. */
  flush(sessionId: string): void {
    const delta = this.pending.get(sessionId)
    if (!delta) return
    this.pending.delete(sessionId)
    this.write(sessionId, delta.clientId, delta.createdAt, (held) => held + delta.chunks.join(''))
  }

  /** Nobody writes any more: what stands there is what was said. */
  finish(sessionId: string): void {
    this.flush(sessionId)
    this.current.delete(sessionId)
    this.windows.map(sessionId, (row) => {
      if (!isStreamingRow(row)) return row
      const { isStreaming: _, streaming: __, ...agentMeta } = row.agentMeta ?? {}
      return { ...row, agentMeta: Object.keys(agentMeta).length > 0 ? agentMeta : null }
    })
  }

  forget(sessionId: string): void {
    this.pending.delete(sessionId)
    this.current.delete(sessionId)
  }

  clear(): void {
    this.clock.clearTimeout(this.timer)
    this.timer = null
    this.pending.clear()
    this.current.clear()
  }

  private write(sessionId: string, clientId: string, createdAt: string | null, change: (held: string) => string): void {
    const rows = this.windows.get(sessionId)
    const known = rows.find((row) => row.clientId === clientId || row.id === clientId)
    // The finished row has come already: later crumbs are part of it.
    if (known && !isStreamingRow(known)) return
    const newest = rows.at(-1)?.createdAt
    const now = new Date(this.clock.now()).toISOString()
    const row: RemoteMessage = {
      ...(known ?? { clientId, sessionId, role: 'assistant', createdAt: later(createdAt, newest) ?? now }),
      role: 'assistant',
      content: change(typeof known?.content === 'string' ? known.content : ''),
      agentMeta: { ...known?.agentMeta, isStreaming: true },
    }
    this.windows.merge(sessionId, [row])
  }
}

const later = (a: string | null, b: string | undefined) => (a && b ? (a > b ? a : b) : (a ?? b))
