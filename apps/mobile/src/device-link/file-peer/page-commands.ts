/*
 * Sends commands to the page as JSON text and matches each answer to its promise by a random id.
 * An entry is registered before its text is posted, and every end, be it answer, timeout, failed
 * post or cancellation, goes through `take`, which removes the entry and stops its timer. So a
 * promise is settled once, and a late or repeated answer finds nothing.
 */
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { CodedError } from '@/lib/coded-error'
import { randomUuid } from '@/platform/device/crypto'
import type { PeerFileAction, PeerFileOperations } from './page-messages'
import { FILE_PEER_COMMAND_TIMEOUT_MS, FILE_PEER_RECEIVE_TIMEOUT_MS } from './transfer-guards'

interface Pending {
  resolve: (result: unknown) => void
  reject: (error: Error) => void
  action: PeerFileAction
  connection: string
  timer: Timer
  /** Only for a receive: it may take long, as long as bytes come. */
  refresh?: () => void
}

/** Commands to the page and the answers that are still awaited. */
export class PageCommands {
  private readonly pending = new Map<string, Pending>()
  private readonly post: (text: string) => void
  private readonly clock: Clock

  constructor(post: (text: string) => void, clock: Clock = systemClock) {
    this.post = post
    this.clock = clock
  }

  send<Action extends PeerFileAction>(
    action: Action,
    args: PeerFileOperations[Action],
    timeoutMs?: number | null,
  ): Promise<unknown> {
    const id = randomUuid()
    // A receive ignores the caller's limit. For the others a caller can only lengthen the wait:
    // null, undefined and whatever lies below the default all give the default.
    const limitMs =
      action === 'receive'
        ? FILE_PEER_RECEIVE_TIMEOUT_MS
        : Math.max(FILE_PEER_COMMAND_TIMEOUT_MS, timeoutMs ?? FILE_PEER_COMMAND_TIMEOUT_MS)
    return new Promise((resolve, reject) => {
      const arm = () => this.clock.setTimeout(() => this.take(id)?.reject(new CodedError('FILE_PEER_TIMEOUT')), limitMs)
      const pending: Pending = { resolve, reject, action, connection: args[0], timer: arm() }
      if (action === 'receive')
        pending.refresh = () => {
          this.clock.clearTimeout(pending.timer)
          pending.timer = arm()
        }
      this.pending.set(id, pending)
      try {
        this.post(JSON.stringify({ id, action, args }))
      } catch (error) {
        // A post that throws rejects at once, instead of leaving the caller to wait for the limit.
        this.take(id)?.reject(error as Error)
      }
    })
  }

  /** The page's own words about a failure stay there: they may name addresses. */
  takeReply(id: unknown, ok: unknown, result: unknown): void {
    const pending = typeof id === 'string' ? this.take(id) : undefined
    // Only a strict true is a success. An id that is unknown, already taken or not a string is
    // ignored.
    if (ok === true) pending?.resolve(result)
    else pending?.reject(new CodedError('FILE_PEER_UNAVAILABLE'))
  }

  noteWrite(): void {
    // The receives of all connections are refreshed, whichever one the bytes came by; other
    // commands have no refresh and keep their first limit.
    for (const { refresh } of this.pending.values()) refresh?.()
  }

  rejectReceive(connection: string, code: string): void {
    for (const [id, pending] of [...this.pending])
      if (pending.action === 'receive' && pending.connection === connection) this.take(id)?.reject(new CodedError(code))
  }

  rejectAll(code: string): void {
    for (const id of [...this.pending.keys()]) this.take(id)?.reject(new CodedError(code))
  }

  private take(id: string): Pending | undefined {
    const pending = this.pending.get(id)
    this.pending.delete(id)
    this.clock.clearTimeout(pending?.timer)
    return pending
  }
}
