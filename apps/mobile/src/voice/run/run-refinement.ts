/*
 * Decides when a dictation's text is sent to the refiner, and whether the answer may still be
 * used. There are up to three occasions: a pause, the moment of stopping, and the final text. The
 * first two are guesses, and a guess is reused if its text turns out to be the final one. The
 * clock and the request budget are shared by all of them. Because the run can change during each
 * wait, its id and state are looked at again before an answer is used. begin() has to come first
 * in each run, and end() releases a finish() that is still waiting.
 */
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { errorMessage } from '@/lib/coded-error'
import { randomUuid } from '@/platform/device/crypto'
import type { VoiceRunState, VoiceSegment, VoiceTextRange } from './voice-run'
import type { VoiceRunEvent } from './voice-timeline'

export interface RefineRequest {
  text: string
  runId: string
  segmentIds: string[]
  /** Hears the text while the model writes it. */
  onPartial?: (text: string) => void
}
export interface RefinementResult {
  accepted: boolean
  refinedText?: string
  rejectionReason?: string
  sourceSegmentIds: string[]
  /** What the model has worked on. */
  basedOnText: string
  elapsedMs: number
}
export interface Refiner {
  refine(request: RefineRequest): Promise<RefinementResult>
}

export interface RefinementOptions {
  refiner: Refiner
  /** Also polishes what has been said so far whenever the speaker pauses. */
  pauseRefinementEnabled?: boolean
  /** The service counts the requests of each of its sessions. */
  refineRequestBudget?: () => { sessionKey: string; limit: number } | undefined
  isRangeUserTouched?: (range: VoiceTextRange) => boolean | undefined
  applyRefinement?: (range: VoiceTextRange, refinedText: string) => boolean
  onRefinementPreview?: (text: string, segment: VoiceSegment, range: VoiceTextRange) => void
  clock?: Clock
}

/** The dictation that is refined, as it stands at this moment. */
export interface RefinedRun {
  runId(): string
  state(): VoiceRunState
  isCancelled(): boolean
  transcript(): { text: string; isStable: boolean }
  record(runId: string, event: VoiceRunEvent): void
  /** The draft looks different now. */
  redraw(): void
  /** Nothing more will change. */
  complete(): void
}

type Outcome = { result?: RefinementResult; error?: unknown }
/**
 * One request on its way. `settled` holds the outcome once it is there, for code that can't wait.
 * The two callbacks are set only while waitFor() listens; `latestPreview` keeps what was written
 * before that.
 */
export interface PendingRefinement {
  text: string
  segmentId: string
  startedAt: number
  outcome: Promise<Outcome>
  settled: Outcome | null
  latestPreview: string
  onProgress: (() => void) | null
  onPreview: ((text: string) => void) | null
}

const PAUSE_MS = 2_000
const INACTIVITY_MS = 8_000

export const normalized = (text: string): string => text.replace(/\s+/g, ' ').trim()
/**
 * Counts letters and digits of any script, so that changed punctuation or spacing doesn't look
 * like more speech.
 */
const countLetters = (text: string) => text.match(/[\p{L}\p{N}]/gu)?.length ?? 0
/**
 * A point ends a sentence only before a space or the end: "3.5 plants. And then" has two. Pieces
 * without a letter or digit, as after a closing mark, don't count.
 */
const countSentences = (text: string) => text.split(/[。！？!?]+|\.(?=\s|$)/).filter(countLetters).length

/** More was said, and it was another sentence. */
export const hasAdditionalSentence = (previous: string, current: string): boolean =>
  countLetters(current) > countLetters(previous) && countSentences(current) > countSentences(previous)

/**
 * Expects `text` to be normalized. An answer that was rejected, is empty or was made from another
 * text gives null.
 */
const usableText = ({ result }: Outcome, text: string): string | null =>
  result?.accepted && normalized(result.basedOnText) === text ? result.refinedText || null : null

/** When which text of a dictation goes to the refiner, and what becomes of the answer. */
export class RunRefinement {
  private readonly options: RefinementOptions
  private readonly run: RefinedRun
  private readonly clock: Clock
  private sessionKey: string | null = null
  private requestsStarted = 0
  private skipRecorded = false
  private lastSoundAt = 0
  private lastChangeAt = 0
  /**
   * Stays after its answer has come: the next pause is measured against its text, and atStop() may
   * take it over.
   */
  private pause: PendingRefinement | null = null
  private polished: { basedOnText: string; text: string } | null = null
  private endWait: (() => void) | null = null

  constructor(options: RefinementOptions, run: RefinedRun) {
    this.options = options
    this.run = run
    this.clock = options.clock ?? systemClock
  }

  begin(): void {
    // With the key gone, the first budget of the new run counts as a new session.
    this.sessionKey = this.pause = this.polished = null
    this.requestsStarted = 0
    this.skipRecorded = false
    this.lastSoundAt = this.lastChangeAt = this.clock.monotonic()
  }
  noteSound(): void {
    this.lastSoundAt = this.clock.monotonic()
  }
  noteChange(): void {
    this.lastChangeAt = this.clock.monotonic()
  }
  /** The run is over: nobody waits any more. */
  end(): void {
    this.endWait?.()
  }

  private limit(): number | null {
    const budget = this.options.refineRequestBudget?.()
    if (!budget) return null
    // Another session of the service has its own count, so ours starts again at zero. No budget at
    // all means no limit.
    if (budget.sessionKey !== this.sessionKey) {
      this.sessionKey = budget.sessionKey
      this.requestsStarted = 0
      this.skipRecorded = false
    }
    return budget.limit
  }

  /** A request on a guess must leave one for the text that counts. */
  private mayGuess(stage: 'pause' | 'stop'): boolean {
    const requestLimit = this.limit()
    const { requestsStarted } = this
    // The 2 stands for this guess and the final request. With a limit of 3, guesses go out at 0
    // and 1 requests started; at 2 the sum is 4, and the last one is kept.
    if (requestLimit === null || requestsStarted + 2 <= requestLimit) return true
    const figures = { reason: 'final_request_reserved', requestLimit, requestsStarted }
    // duringPause() comes by again and again, so the skip is recorded once and not at every call.
    if (!this.skipRecorded) this.record({ type: 'speculative_refine_skipped', stage, ...figures })
    this.skipRecorded = true
    return false
  }

  private ask(text: string, segmentId: string = randomUuid()): PendingRefinement {
    // Called for its side effect: a changed session must reset the count before this request is
    // added to it.
    this.limit()
    this.requestsStarted += 1
    this.record({ type: 'refine_requested', text })
    // Complete before the refiner is called, since onPartial writes into it and could be called at
    // once. The empty outcome is replaced below.
    const request: PendingRefinement = {
      ...{ text, segmentId, startedAt: this.clock.monotonic(), outcome: Promise.resolve({}) },
      ...{ settled: null, latestPreview: '', onProgress: null, onPreview: null },
    }
    const onPartial = (snapshot: string) => {
      // Only new text that isn't blank counts as progress. A model that repeats itself doesn't put
      // off the time limit.
      if (snapshot.trim() && snapshot !== request.latestPreview) request.onProgress?.()
      request.latestPreview = snapshot
      request.onPreview?.(snapshot)
    }
    const settle = (outcome: Outcome) => {
      request.settled = outcome
      return outcome
    }
    // A rejection becomes an outcome with an error, so those who wait need no catch. `settled` is
    // set before any of them goes on.
    request.outcome = this.options.refiner
      .refine({ text, runId: this.run.runId(), segmentIds: [segmentId], onPartial })
      .then(
        (result) => settle({ result }),
        (error) => settle({ error }),
      )
    return request
  }

  /** Asked again and again while somebody speaks. */
  duringPause(): void {
    const now = this.clock.monotonic()
    // Both must have been still for 2 s: text can arrive after the sound has ended, and would make
    // the request outdated at once.
    const isQuiet = now - this.lastSoundAt >= PAUSE_MS && now - this.lastChangeAt >= PAUSE_MS
    if (!this.options.pauseRefinementEnabled || !isQuiet || (this.pause && !this.pause.settled)) return
    const text = normalized(this.run.transcript().text)
    // The budget is asked last, because a refusal is recorded and should stand for a request that
    // was really wanted.
    if (!hasAdditionalSentence(this.pause?.text ?? '', text) || !this.mayGuess('pause')) return
    const runId = this.run.runId()
    const request = this.ask(text)
    this.pause = request
    void request.outcome.then((outcome) => {
      const isListening = this.run.runId() === runId && this.run.state() === 'listening' && !this.run.isCancelled()
      const refined = usableText(outcome, text)
      if (!isListening || this.pause !== request || !refined) return
      // The recognition may have revised earlier words during the wait. The polished text fits
      // only while the draft still begins with what it was made from.
      if (!normalized(this.run.transcript().text).startsWith(text)) return
      this.polished = { basedOnText: text, text: refined }
      this.run.redraw()
    })
  }

  /** The draft, with the sentences that are polished already in place of what was heard. */
  draftOf(text: string): { text: string; basedOnText?: string } {
    const whole = normalized(text)
    // Checked at every draft: once the heard text no longer begins with the polished part, it is
    // shown as it was heard.
    if (!this.polished || !whole.startsWith(this.polished.basedOnText)) return { text }
    // From "water the 3.5 plants and then" the 20 characters already polished are cut off, and "
    // and then" follows the polished text. `basedOnText` keeps all that was heard.
    return { text: this.polished.text + whole.slice(this.polished.basedOnText.length), basedOnText: whole }
  }

  /** Begins before the last word is certain: mostly nothing changes any more. */
  atStop(): PendingRefinement | null {
    const { text: latest, isStable } = this.run.transcript()
    const text = normalized(latest)
    if (!text) return null
    if (this.pause?.text === text) return this.pause
    // With pauses polished, another guess is made only if no pause has asked yet and the text is
    // stable. Otherwise finish() asks for the final text.
    if (this.options.pauseRefinementEnabled && (this.pause || !isStable)) return null
    return this.mayGuess('stop') ? this.ask(text) : null
  }

  /** What is handed to the owner at the end of a dictation. */
  submission(early: PendingRefinement | null, text: string): { id: string; text: string; basedOnText?: string } {
    if (early?.text !== text) return { id: randomUuid(), text }
    // An answer that is already there goes into the field at once, without the spoken text showing
    // first.
    const refined = this.options.pauseRefinementEnabled && early.settled ? usableText(early.settled, text) : null
    // Takes over the id that was sent with the request, so that the submitted segment is the one
    // the refiner was asked about.
    return { id: early.segmentId, ...(refined ? { text: refined, basedOnText: text } : { text }) }
  }

  /** The text stands in its place; the better one may still come. */
  async finish(
    text: string,
    segment: VoiceSegment,
    range: VoiceTextRange,
    early: PendingRefinement | null,
  ): Promise<void> {
    const runId = this.run.runId()
    if (early && early.text !== text) this.discard(early, 'final_text_changed')
    // Asks without mayGuess(), since this is the request that the guesses have left room for.
    const request = early?.text === text ? early : this.ask(text, segment.id)
    const { result, error } = request.settled ?? (await this.waitFor(request, segment, range))
    // The wait may have outlasted the run. The event is then recorded under the old id, and
    // complete() isn't called, as it would end a run this text doesn't belong to.
    const isStale = this.run.runId() !== runId
    if (isStale || this.run.isCancelled() || this.run.state() === 'error') {
      this.discard(request, isStale ? 'stale_run' : this.run.isCancelled() ? 'cancelled' : 'run_failed', runId)
      return
    }
    if (result?.accepted && result.refinedText) this.apply(range, result)
    else {
      // A wait that was given up has no result and so no time of its own; it is reckoned from the
      // start of the request.
      const elapsedMs = result?.elapsedMs ?? this.clock.monotonic() - request.startedAt
      const { basedOnText, refinedText, rejectionReason = 'unknown' } = result ?? {}
      const reason = result ? rejectionReason : errorMessage(error)
      this.record({ type: 'refine_rejected', reason, elapsedMs, ...(result && { basedOnText, refinedText }) })
    }
    this.run.complete()
  }

  /**
   * The owner's answer goes first; the flag on the range counts only when there is none.
   */
  private isTouched = (range: VoiceTextRange): boolean => this.options.isRangeUserTouched?.(range) ?? range.userTouched

  private apply(range: VoiceTextRange, { basedOnText, refinedText = '', elapsedMs }: RefinementResult): void {
    this.record({ type: 'refine_accepted', basedOnText, refinedText, elapsedMs })
    // Looked at only now, after the model has finished, because the user may have corrected the
    // text during the wait. The answer was still accepted, so that is recorded either way.
    if (this.isTouched(range)) this.record({ type: 'refine_skipped_user_touched', rangeId: range.id })
    else if (this.options.applyRefinement?.(range, refinedText))
      this.record({ type: 'refine_applied', rangeId: range.id, refinedText })
  }

  /** As long as the model writes; one that falls silent is given up. */
  private waitFor(request: PendingRefinement, segment: VoiceSegment, range: VoiceTextRange): Promise<Outcome> {
    return new Promise((resolve) => {
      let timer: Timer | undefined
      const settle = (outcome: Outcome) => {
        this.clock.clearTimeout(timer)
        request.onProgress = request.onPreview = null
        // A later wait may have put its own end here, which must not be removed.
        if (this.endWait === end) this.endWait = null
        resolve(outcome)
      }
      const end = () => settle({})
      const wait = () => {
        this.clock.clearTimeout(timer)
        const silent = new Error('Refinement stopped producing text')
        // Begins anew with each progress. Parts after 7 s and 14 s keep the request alive, and 8 s
        // without one end it, however long it took in all.
        timer = this.clock.setTimeout(() => settle({ error: silent }), INACTIVITY_MS)
      }
      const runId = this.run.runId()
      this.endWait = end
      request.onProgress = wait
      request.onPreview = (snapshot) => {
        const text = snapshot.replace(/\r\n?/g, '\n').trim()
        const isCurrent = this.run.runId() === runId && !this.run.isCancelled() && this.run.state() !== 'error'
        // Nothing is shown that equals the spoken text, belongs to an ended run or would cover the
        // user's own correction.
        if (!text || text === request.text || !isCurrent || this.isTouched(range)) return
        const preview = { ...segment, status: 'draft', text, basedOnText: request.text, updatedAt: Date.now() } as const
        this.options.onRefinementPreview?.(text, preview, range)
      }
      wait()
      // A request begun before the final text may have written something already, which is shown
      // without waiting for the next part.
      if (request.latestPreview) request.onPreview(request.latestPreview)
      // An answer that comes after the wait was given up changes nothing, since the promise is
      // resolved already.
      void request.outcome.then(settle)
    })
  }

  discard(request: PendingRefinement | null, reason: string, runId = this.run.runId()): void {
    if (request) this.run.record(runId, { type: 'refine_discarded', reason, basedOnText: request.text })
  }
  private record(event: VoiceRunEvent): void {
    this.run.record(this.run.runId(), event)
  }
}
