import { findSameMessage, type RemoteMessage } from './message-identity'

/** The span of the host's history that a window holds without holes, as creation times. */
export interface Coverage {
  readonly since: string
  readonly until: string
  /** The live stream has brought every row since. */
  readonly liveTailTrusted: boolean
}

/** Which rows a window can vouch for: without it nobody could tell a deleted row from one that was never read. */
export class WindowCoverage {
  private readonly spans = new Map<string, Coverage>()
  private readonly liveTails = new Set<string>()

  get = (sessionId: string): Coverage | undefined => this.spans.get(sessionId)

  /** The rows are all that the host has in their span. */
  coverWhole(sessionId: string, rows: readonly RemoteMessage[]): void {
    const [first] = rows
    const last = rows.at(-1)
    if (!first || !last) this.spans.delete(sessionId)
    else {
      const liveTailTrusted = this.liveTails.has(sessionId)
      this.spans.set(sessionId, { since: first.createdAt, until: last.createdAt, liveTailTrusted })
    }
  }

  /** What is held already, when a newest page continues it without a hole and without news inside it. */
  joinable(
    sessionId: string,
    held: readonly RemoteMessage[],
    page: readonly RemoteMessage[],
    oldest: string,
  ): Coverage | null {
    const span = this.spans.get(sessionId)
    if (!span || oldest > span.until) return null
    const isInside = ({ createdAt }: RemoteMessage) => createdAt >= span.since && createdAt <= span.until
    return page.some((row) => isInside(row) && !findSameMessage(held, row)) ? null : span
  }

  coverLatestPage(sessionId: string, oldest: string, newest: string, joined: Coverage | null): void {
    this.spans.set(sessionId, {
      since: joined && joined.since < oldest ? joined.since : oldest,
      until: joined && joined.until > newest ? joined.until : newest,
      liveTailTrusted: (joined?.liveTailTrusted && joined.until >= newest) || this.liveTails.has(sessionId),
    })
  }

  /** An older page that was read from `until` backwards. */
  extendBack(sessionId: string, since: string, until: string | undefined): void {
    const span = this.spans.get(sessionId)
    if (!until) return
    if (!span) {
      if (since <= until) this.spans.set(sessionId, { since, until, liveTailTrusted: false })
    } else if (until >= span.since && until <= span.until && since < span.since) {
      this.spans.set(sessionId, { ...span, since })
    }
  }

  extendLive(sessionId: string, createdAt: string): void {
    const span = this.spans.get(sessionId)
    if (span?.liveTailTrusted && createdAt > span.until) this.spans.set(sessionId, { ...span, until: createdAt })
  }

  /** The host has changed what was read: only the place where it began is still sure. */
  collapse(sessionId: string): void {
    const span = this.spans.get(sessionId)
    if (span) this.spans.set(sessionId, { since: span.since, until: span.since, liveTailTrusted: false })
  }

  /** From now on the computer pushes every new row of the session. */
  noteLiveStreamStarted(sessionId: string): void {
    this.liveTails.add(sessionId)
  }
  /** Rows may have been missed. */
  endLiveTail(sessionId: string): void {
    this.liveTails.delete(sessionId)
    const span = this.spans.get(sessionId)
    if (span?.liveTailTrusted) this.spans.set(sessionId, { ...span, liveTailTrusted: false })
  }

  forget(sessionId: string): void {
    this.spans.delete(sessionId)
  }
  /** With the window itself; true when there was something. */
  drop(sessionId: string): boolean {
    const hadTail = this.liveTails.delete(sessionId)
    return this.spans.delete(sessionId) || hadTail
  }
  clear(): void {
    this.spans.clear()
    this.liveTails.clear()
  }
}
