/*
 * Answers what a remote path is from two bounded caches, one for final verdicts and one for the
 * times until which a failure counts. A request that neither can answer joins the running check
 * for its key or starts one, which waits for a free slot before stat is called. The outcome is
 * stored first and announced afterwards, so a listener that reads at once finds the new value. A
 * single timer ends the failures and announces their keys, after which the next request asks
 * again.
 */
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { Listeners } from '@/lib/listeners'
import { LruCache } from '@/lib/lru-cache'
import { SingleFlight } from '@/lib/single-flight'
import { createSlots } from '@/lib/slots'

/** What a path on the computer is. "unknown": the computer could not be asked. */
export type RemotePathVerdict = 'file' | 'directory' | 'nonfile' | 'unknown'
type FinalVerdict = Exclude<RemotePathVerdict, 'unknown'>
export type StatPath = (path: string) => Promise<{ kind: string }>

const MAX_KEPT = 1000
const MAX_RUNNING = 3
const UNKNOWN_MS = 30_000

/** Asks the computer about each path once, a few at a time, and leaves it alone for a while after a failure. */
export class PathVerdicts {
  private readonly verdicts = new LruCache<string, FinalVerdict>({ maxEntries: MAX_KEPT })
  private readonly unknownUntil = new LruCache<string, number>({ maxEntries: MAX_KEPT })
  private readonly checks = new SingleFlight<string, RemotePathVerdict>()
  private readonly inTurn = createSlots(MAX_RUNNING)
  private readonly listeners = new Listeners<[key: string]>()
  private sweep: Timer | null = null
  private readonly clock: Clock

  constructor(clock: Clock = systemClock) {
    this.clock = clock
  }

  subscribeRemotePathVerdictChange(listener: (key: string) => void): () => void {
    return this.listeners.add(listener)
  }

  peekRemotePathVerdict(key: string): FinalVerdict | undefined {
    return this.verdicts.get(key)
  }

  peekRemotePathVerdictForRender(key: string): RemotePathVerdict | undefined {
    return this.peekRemotePathVerdict(key) ?? (this.isUnknown(key) ? 'unknown' : undefined)
  }

  verifyRemotePathCached(key: string, path: string, stat: StatPath): Promise<RemotePathVerdict> {
    const known = this.peekRemotePathVerdictForRender(key)
    if (known) return Promise.resolve(known)
    return this.checks.run(key, () => this.ask(key, path, stat))
  }

  private isUnknown(key: string): boolean {
    // A key without an entry gives 0 and is not unknown. At the exact end a failure no longer
    // counts, so the sweep set for that moment finds it over.
    return (this.unknownUntil.peek(key) ?? 0) > this.clock.now()
  }

  private async ask(key: string, path: string, stat: StatPath): Promise<RemotePathVerdict> {
    // A rejection becomes a verdict too, so those who share this check get "unknown" instead of an
    // error.
    const verdict = await this.inTurn(() => stat(path)).then(
      ({ kind }): RemotePathVerdict => (kind === 'dir' ? 'directory' : kind === 'file' ? 'file' : 'nonfile'),
      (): RemotePathVerdict => 'unknown',
    )
    if (verdict === 'unknown') {
      this.unknownUntil.set(key, this.clock.now() + UNKNOWN_MS)
      // A timer that already runs is kept: it belongs to an earlier failure, and its sweep sets
      // the next one for those still waiting.
      this.sweep ??= this.clock.setTimeout(() => this.forgetFailures(), UNKNOWN_MS)
    } else this.verdicts.set(key, verdict)
    this.listeners.emit(key)
    return verdict
  }

  /** What failed may be asked again; those who show it are told. */
  private forgetFailures(): void {
    this.sweep = null
    const now = this.clock.now()
    const over = [...this.unknownUntil.keys()].filter((key) => !this.isUnknown(key))
    for (const key of over) this.unknownUntil.delete(key)
    // With nothing left this is Infinity and no timer is set. A failure that ends at 45,000 when
    // it is 30,000 now brings the next sweep 15,000 ms later.
    const next = Math.min(...[...this.unknownUntil.keys()].map((key) => this.unknownUntil.peek(key) ?? now))
    if (Number.isFinite(next)) {
      this.sweep = this.clock.setTimeout(() => this.forgetFailures(), Math.max(1, next - now))
    }
    // Told last, when the entries are gone, so that a listener can ask again at once.
    for (const key of over) this.listeners.emit(key)
  }
}

export const remotePathVerdicts = new PathVerdicts()
export const remotePathVerdictKey = (deviceId: string, workdir: string, path: string): string =>
  [deviceId, workdir, path].join('|')
