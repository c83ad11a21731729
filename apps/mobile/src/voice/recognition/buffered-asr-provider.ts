/*
 * Wraps a provider so that audio can be handed in from the moment `start` is called. Until the
 * inner start completes, chunks wait in `buffer`; afterwards they go straight through. Each
 * `start` takes a new `runToken`, by which an older run notices after an await that it has been
 * replaced and leaves the shared fields alone.
 */
import type { AsrEvent, AudioTrace, MobileAsrProvider } from './asr-provider'

/** Keeps what is said while recognition is still starting, and hands it over in order. */
export class BufferedAsrProvider implements MobileAsrProvider {
  private readonly inner: MobileAsrProvider
  private runToken = 0
  private buffer: { chunk: Uint8Array; trace?: AudioTrace }[] = []
  private ready = false
  private aborted = false
  private startPromise: Promise<void> | null = null
  private startSettled = true
  private drainingPriorRun = false

  constructor(inner: MobileAsrProvider) {
    this.inner = inner
  }

  /** Some providers learn only by starting whether they can do it. */
  get recover(): (() => Promise<void>) | undefined {
    const { inner } = this
    return inner.recover && (() => inner.recover?.() ?? Promise.resolve())
  }

  start(): Promise<void> {
    const token = ++this.runToken
    // Only a start that has not settled yet has to be waited for; the new run stops what it opened
    // before starting again.
    const prior = this.startSettled ? null : this.startPromise
    this.buffer = []
    this.ready = false
    this.aborted = false
    this.startSettled = false
    this.startPromise = this.run(token, prior)
    return this.startPromise
  }

  private async run(token: number, prior: Promise<void> | null): Promise<void> {
    const isCurrent = () => token === this.runToken
    if (prior) {
      // Events that the old run still causes are kept from the listeners meanwhile.
      this.drainingPriorRun = true
      await prior.catch(() => undefined)
      await this.inner.stop().catch(() => undefined)
      // A still newer run has taken over; it waits for this one and lifts the holding back itself.
      if (!isCurrent()) return
      this.drainingPriorRun = false
    }
    try {
      await this.inner.start()
    } catch (error) {
      // An outdated run must not empty the buffer, which by now belongs to its successor.
      if (isCurrent()) {
        this.startSettled = true
        this.buffer = []
      }
      throw error
    }
    if (!isCurrent()) return
    if (this.aborted) {
      this.buffer = []
      await this.inner.stop().catch(() => undefined)
      if (isCurrent()) this.startSettled = true
      return
    }
    this.startSettled = true
    this.ready = true
    // Nothing is awaited between `ready` and the end of this loop, so no new chunk can overtake
    // the waiting ones.
    for (const { chunk, trace } of this.buffer) this.inner.appendAudio(chunk, trace)
    this.buffer = []
  }

  appendAudio(chunk: Uint8Array, trace?: AudioTrace): void {
    if (this.aborted) return
    if (this.ready) this.inner.appendAudio(chunk, trace)
    else this.buffer.push({ chunk, trace })
  }

  async flushAudio(): Promise<void> {
    // The waiting chunks have to be handed over before the flush. After a failed start `ready` is
    // false and there is nothing to flush.
    await this.startPromise?.catch(() => undefined)
    if (this.ready && !this.aborted) await this.inner.flushAudio()
  }

  async stop(): Promise<void> {
    this.aborted = true
    this.buffer = []
    // A start that is still under way stops the provider itself, once it can be stopped.
    if (this.startSettled) await this.inner.stop()
  }

  async dispose(): Promise<void> {
    await this.inner.dispose?.()
  }

  onEvent(listener: (event: AsrEvent) => void): void {
    this.inner.onEvent((event) => {
      if (!this.drainingPriorRun) listener(event)
    })
  }
}
