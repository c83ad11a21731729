/*
 * Asks a page for PNGs by posting requests and matching the answers by id. A request first waits
 * for the page to report that it is ready, then for its own answer, each for up to 20 seconds.
 * Whoever waits is held with a timer, and an answer, a timeout or closing takes it out again, so
 * each promise is settled once.
 */
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { asRecord, readText } from '@/lib/read-record'

const READY_MS = 20_000
const ANSWER_MS = 20_000
const SCALE = 2
const NOT_READY = 'conversation share webview not ready'

interface Waiting<Result> {
  resolve(result: Result): void
  reject(error: Error): void
  timer: Timer
}

/** Asks a share page for pictures of itself, by messages in both directions. */
export class PageExport {
  private isReady = false
  /**
   * Counts up and is never reset, so a late answer can't be taken for that of a newer request.
   */
  private requests = 0
  private readonly waiters = new Set<Waiting<void>>()
  private readonly pending = new Map<string, Waiting<string>>()
  /** Null while there is no page. */
  private readonly post: () => ((text: string) => void) | null
  private readonly clock: Clock

  constructor(post: () => ((text: string) => void) | null, clock: Clock = systemClock) {
    this.post = post
    this.clock = clock
  }

  async exportPng({ scale = SCALE }: { scale?: number } = {}): Promise<string> {
    if (!this.isReady) await this.untilReady()
    // Read after the wait, because the page may have gone in the meantime.
    const post = this.post()
    if (!post) throw new Error(NOT_READY)
    this.requests += 1
    const id = `conversation-share-${this.requests}`
    return new Promise((resolve, reject) => {
      const giveUp = () => {
        this.pending.delete(id)
        reject(new Error('conversation share export timed out'))
      }
      // Entered before the request is posted, so that even an immediate answer finds it.
      this.pending.set(id, { resolve, reject, timer: this.clock.setTimeout(giveUp, ANSWER_MS) })
      post(JSON.stringify({ id, scale }))
    })
  }

  private untilReady(): Promise<void> {
    return new Promise((resolve, reject) => {
      const timer = this.clock.setTimeout(() => {
        this.waiters.delete(waiter)
        reject(new Error(NOT_READY))
      }, READY_MS)
      const waiter = { resolve, reject, timer }
      this.waiters.add(waiter)
    })
  }

  receive(text: string): void {
    const message = asRecord(parse(text))
    if (message?.type === 'conversation-share-ready') {
      this.isReady = true
      for (const { resolve, timer } of this.waiters) {
        this.clock.clearTimeout(timer)
        resolve()
      }
      this.waiters.clear()
    }
    const id = message?.type === 'conversation-share-export' ? readText(message.id) : null
    const request = id && this.pending.get(id)
    // An answer that comes after its timeout finds no entry and is dropped.
    if (!id || !request) return
    this.pending.delete(id)
    this.clock.clearTimeout(request.timer)
    // Success needs both the flag and a picture; an answer with ok but no base64 text is rejected.
    const png = message?.ok === true ? readText(message.base64) : null
    if (png) request.resolve(png)
    else request.reject(new Error(readText(message?.error) ?? 'conversation share export failed'))
  }

  /** Another page stands there now. */
  pageChanged(): void {
    // Later requests wait for the new page's ready message; those already posted keep their
    // timers.
    this.isReady = false
  }

  close(): void {
    for (const { reject, timer } of [...this.waiters, ...this.pending.values()]) {
      this.clock.clearTimeout(timer)
      reject(new Error('conversation share webview unmounted'))
    }
    this.waiters.clear()
    this.pending.clear()
  }
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}
