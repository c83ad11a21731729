import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { createStore } from '@/lib/store'

const FIRST_ASK_MS = 500
/** The computer may still be thinking about it: a look at what it has is repeated a few times. */
const LOOK_AGAIN_MS = [1_000, 3_000, 5_000]

export interface NextPromptInputs {
  /** Account, computer and session in one. */
  scope: string
  /** Grows with every turn that completes; 0 while there is nothing to go on from. */
  revision: number
  running: boolean
  /** Something else is being written or waits for the user. */
  blocked: boolean
  hasTerminalError: boolean
  available: boolean
  connectionEpoch: number
  /** `cacheOnly` takes only what the computer has thought of already. */
  predict: (revision: number, cacheOnly: boolean) => Promise<string | null>
}
interface Suggestion {
  scope: string
  revision: number
  prompt: string
}
interface Request {
  scope: string
  revision: number
  /** The phone saw this turn end. */
  isWatched: boolean
  cacheOnly: boolean
  recovery: number
  isSent: boolean
  hasFailed: boolean
  timer: Timer | null
}

/** By scope, the revision that nothing is suggested for any more. It outlives the screens. */
const dismissed = new Map<string, number>()

/** Asks the computer what the user may want to say next: once for a turn that was watched, else only what it has. */
export class NextPrompt {
  readonly suggestion = createStore<Suggestion | null>(null)
  private readonly clock: Clock
  private latest: NextPromptInputs | null = null
  private turn = { isRunning: false, wasSeen: false, revisionAtStart: 0, watchedRevision: 0 }
  private request: Request | null = null
  private lastLive: Pick<Request, 'scope' | 'revision'> | null = null
  /** One more whenever the computer came or went: what failed before that is worth another try. */
  private recovery = 0

  constructor(clock: Clock = systemClock) {
    this.clock = clock
  }

  update(next: NextPromptInputs): void {
    const before = this.latest
    this.latest = next
    this.dropUnlessValid()
    const { scope, revision } = next
    if (before && (before.available !== next.available || before.connectionEpoch !== next.connectionEpoch))
      this.recovery += 1
    if (before?.scope !== scope) {
      this.turn = { isRunning: false, wasSeen: false, revisionAtStart: 0, watchedRevision: 0 }
      this.forget()
    }
    if (next.running) {
      this.noteRunning(next)
      return
    }
    this.turn.isRunning = false
    if (this.turn.wasSeen && revision > this.turn.revisionAtStart) this.turn.watchedRevision = revision
    if (!revision || dismissed.get(scope) === revision) return
    if (next.hasTerminalError) {
      this.dismiss()
      return
    }
    if (!next.available || next.blocked || this.holds(scope, revision)) return

    const wasAsked = this.lastLive?.scope === scope && this.lastLive.revision === revision
    const isWatched = this.turn.watchedRevision === revision
    const flight = this.request
    const isSame = flight?.scope === scope && flight.revision === revision && flight.isWatched === isWatched
    if (isSame && !(flight.hasFailed && flight.recovery < this.recovery)) return
    const request: Request = {
      ...{ scope, revision, isWatched, cacheOnly: !isWatched || wasAsked, recovery: this.recovery },
      ...{ isSent: false, hasFailed: false, timer: null },
    }
    this.request = request
    request.timer = this.clock.setTimeout(() => this.ask(request, 0), FIRST_ASK_MS)
  }

  /** Nothing more for this turn, also when the session is opened again. */
  dismiss(): void {
    const { scope, revision } = this.latest ?? { scope: '', revision: 0 }
    if (revision) dismissed.set(scope, revision)
    this.turn.wasSeen = false
    this.turn.watchedRevision = 0
    this.suggestion.set(null)
  }

  stop(): void {
    this.clock.clearTimeout(this.request?.timer ?? null)
    this.request = null
  }

  private noteRunning({ scope, revision }: NextPromptInputs): void {
    if (!this.turn.isRunning) {
      dismissed.delete(scope)
      this.turn = { isRunning: true, wasSeen: true, revisionAtStart: revision, watchedRevision: 0 }
      this.forget()
    }
  }

  private forget(): void {
    this.stop()
    this.lastLive = null
    this.suggestion.set(null)
  }

  private holds(scope: string, revision: number): boolean {
    const held = this.suggestion.get()
    return held?.scope === scope && held.revision === revision
  }

  private isValid(request: Request): boolean {
    const { latest } = this
    return (
      this.request === request &&
      latest?.scope === request.scope &&
      latest.revision === request.revision &&
      !latest.running &&
      !latest.hasTerminalError &&
      dismissed.get(request.scope) !== request.revision
    )
  }

  /** What was sent goes on through changes that leave its answer of use; the rest begins anew. */
  private dropUnlessValid(): void {
    const { request } = this
    if (!request || (request.isSent && this.isValid(request))) return
    this.clock.clearTimeout(request.timer)
    if (!request.isSent) this.request = null
  }

  private ask(request: Request, attempt: number): void {
    const { latest } = this
    if (!latest || !this.isValid(request) || (!request.isSent && latest.blocked)) return
    if (!latest.available) {
      request.hasFailed = true
      return
    }
    request.isSent = true
    if (!request.cacheOnly) {
      this.turn.wasSeen = false
      this.lastLive = request
    }
    const { scope, revision, cacheOnly } = request
    latest.predict(revision, cacheOnly).then(
      (prompt) => {
        if (!this.isValid(request)) return
        const wait = LOOK_AGAIN_MS[attempt]
        if (prompt) this.suggestion.set({ scope, revision, prompt })
        else if (cacheOnly && wait) request.timer = this.clock.setTimeout(() => this.ask(request, attempt + 1), wait)
      },
      () => {
        if (!this.isValid(request)) return
        request.hasFailed = true
        if (this.latest) this.update(this.latest)
      },
    )
  }
}
