/*
 * Carries one dictation at a time from sound to placed text. Sound enters through appendAudio,
 * passes the optional gate and reaches the recogniser, whose events update the latest transcript
 * and, while listening, the draft. Stopping flushes the recogniser, waits briefly for a stable
 * text and gives the result to onSubmitted, after which a refinement may go on working. Other
 * calls can run during an await, so the async steps check run id and state again before they touch
 * the run. Failures during a run end in fail, which still tries to place what was heard.
 */
import { type Clock, every, systemClock } from '@/lib/clock'
import { errorMessage } from '@/lib/coded-error'
import { randomUuid } from '@/platform/device/crypto'
import { isVoiced } from '../capture/pcm'
import type { AsrEvent, AudioTrace, MobileAsrProvider } from '../recognition/asr-provider'
import { keepTrying } from '../recognition/keep-trying'
import { AsrLiveness } from './asr-liveness'
import type { AudioGate } from './audio-gate'
import { normalized, type RefinementOptions, RunRefinement } from './run-refinement'
import type { VoiceInputCallbacks, VoiceRunState, VoiceSegment, VoiceTextRange } from './voice-run'
import type { VoiceRunEvent, VoiceTimelineLogger } from './voice-timeline'

export interface VoiceInputControllerOptions {
  asr: MobileAsrProvider
  logger: VoiceTimelineLogger
  callbacks: VoiceInputCallbacks
  stableWaitMs?: number
  retryEmptyTranscript?: boolean
  recoveryErrorMessage?: (error: unknown) => string | undefined
  /** Refusals: another attempt would meet the same answer. */
  isFinalFailure?: (error: unknown) => boolean
  audioGate?: AudioGate
  /** A language model that polishes the text once it stands in its place. */
  refinement?: RefinementOptions
  clock?: Clock
}

/**
 * Counts rounds within one run, and success does not reset it: after three lost connections that
 * were restored, the fourth ends the run. Each round may itself make several tries.
 */
const MAX_RECOVERIES = 3
/** A tunnel, or the change from one network to another. */
const RECOVERY_PATIENCE_MS = 15_000
const STALL_CHECK_MS = 1_000

/** One press of the microphone button: from sound to the text that its owner places. */
export class VoiceInputController {
  private readonly options: VoiceInputControllerOptions
  private readonly clock: Clock
  private readonly refinement: RunRefinement | null
  private runId = ''
  private state: VoiceRunState = 'idle'
  private startedAt = 0
  private latestPartial = ''
  private latestStable = ''
  private latestTranscript = ''
  /**
   * Follows the newest event, so a partial that comes after a stable text sets it back to
   * 'partial' and waitForStable waits again.
   */
  private latestTranscriptSource: 'partial' | 'stable' = 'partial'
  private firstAudioChunkSeen = false
  private firstPartialSeen = false
  private speechActivitySeen = false
  private currentRunCancelled = false
  private transcriptEmitted = false
  /**
   * Keeps salvageTranscript from offering the same text again to a callback that has just thrown.
   */
  private submitCallbackThrew = false
  /**
   * Waits of stop that are still open. fail and cancel must release them, or stop would hang until
   * the timeout.
   */
  private stableWaiters = new Set<(text?: string) => void>()
  private readonly liveness: AsrLiveness
  /**
   * Set while a lost connection is being restored. Further errors then start no second round, the
   * stall check pauses, and stop waits for it before flushing.
   */
  private recovery: Promise<void> | null = null
  private networkRecoveryAttempts = 0
  private endStallCheck = () => {}

  constructor(options: VoiceInputControllerOptions) {
    this.options = options
    this.clock = options.clock ?? systemClock
    this.liveness = new AsrLiveness(this.clock)
    this.refinement =
      options.refinement === undefined
        ? null
        : new RunRefinement(
            { clock: this.clock, ...options.refinement },
            {
              runId: () => this.runId,
              state: () => this.state,
              isCancelled: () => this.currentRunCancelled,
              transcript: () => ({ text: this.latestTranscript, isStable: this.latestTranscriptSource === 'stable' }),
              record: (runId, event) => this.record(event, runId),
              redraw: () => this.publishDraft(this.latestTranscript, this.latestTranscriptSource),
              complete: () => this.setState('done'),
            },
          )
    // Registered once for the life of the controller. The handler looks at no run id in the
    // events, so it judges them by the current state.
    options.asr.onEvent((event) => this.handleAsrEvent(event))
  }

  get id(): string {
    return this.runId
  }
  get currentState(): VoiceRunState {
    return this.state
  }

  async start(): Promise<string> {
    // A second start during an active run changes nothing and returns the id of that run.
    if (this.state === 'listening' || this.state === 'submitting' || this.state === 'refining') return this.runId
    const runId = randomUuid()
    this.runId = runId
    this.startedAt = this.clock.monotonic()
    this.liveness.begin()
    this.latestPartial = this.latestStable = this.latestTranscript = ''
    this.latestTranscriptSource = 'partial'
    this.firstAudioChunkSeen = this.firstPartialSeen = this.speechActivitySeen = false
    this.currentRunCancelled = this.transcriptEmitted = this.submitCallbackThrew = false
    this.recovery = null
    this.networkRecoveryAttempts = 0
    this.refinement?.begin()
    // The callback holds this run's id, so sound that the gate releases after a newer start is
    // dropped in forwardAudio.
    this.options.audioGate?.begin((chunk, trace) => this.forwardAudio(runId, chunk, trace))
    this.endStallCheck = every(STALL_CHECK_MS, () => this.checkAsrStall(), this.clock)
    // Set before the connection is awaited, so that sound and events arriving meanwhile are
    // already accepted.
    this.setState('listening')
    this.record({ type: 'start_clicked' })
    try {
      await this.options.asr.start()
    } catch (error) {
      // The caller gets the error in any case, but a run that has since been replaced must not
      // make the new one fail.
      if (this.runId === runId) this.fail(errorMessage(error))
      throw error
    }
    return runId
  }

  appendAudio(chunk: Uint8Array, trace: AudioTrace = {}): void {
    if (this.state !== 'listening') return
    if (this.options.audioGate) this.options.audioGate.push(chunk, trace)
    else this.forwardAudio(this.runId, chunk, trace)
  }

  private forwardAudio(runId: string, chunk: Uint8Array, trace: AudioTrace): void {
    // A gate may still let sound through after the stop.
    if (runId !== this.runId || (this.state !== 'listening' && this.state !== 'submitting')) return
    if (!this.firstAudioChunkSeen) {
      this.firstAudioChunkSeen = true
      this.record({ type: 'first_audio_chunk', elapsedMs: this.elapsed() })
    }
    const voiced = isVoiced(chunk)
    if (voiced) {
      // Decides at stop what an empty transcript means: speech was heard and lost, which is an
      // error, or there was only silence.
      this.speechActivitySeen = true
      this.refinement?.noteSound()
    }
    this.liveness.noteAudio(trace.durationMs ?? 0, voiced)
    this.options.asr.appendAudio(chunk, trace)
  }

  private handleAsrEvent(event: AsrEvent): void {
    if (this.runId === '') return
    // Text that arrives once the run is refining or finished is ignored. While submitting it still
    // counts, because stop may be waiting for it.
    const isOpen = this.state === 'listening' || this.state === 'submitting'
    switch (event.type) {
      case 'connected':
        this.record({ type: 'asr_connected', elapsedMs: this.elapsed() })
        return
      case 'partial':
      case 'stable': {
        if (!isOpen) return
        const { type, text } = event
        // Must compare before the next line overwrites the old text. Each event replaces the
        // transcript as a whole; nothing is appended.
        if (text !== this.latestTranscript) this.refinement?.noteChange()
        this.latestTranscript = text
        this.latestTranscriptSource = type
        if (type === 'partial') this.latestPartial = text
        else this.latestStable = text
        this.liveness.noteSignal(true)
        if (type === 'stable') this.record({ type: 'stable_received', text })
        else if (this.state === 'listening' && !this.firstPartialSeen) {
          this.firstPartialSeen = true
          this.record({ type: 'first_partial', elapsedMs: this.elapsed(), text })
        }
        if (this.state === 'listening') this.publishDraft(text, type)
        // Comes after the fields are updated, so that a waiting stop goes on with the new
        // transcript in place.
        if (type === 'stable') this.settleStable(text)
        return
      }
      case 'error':
        this.handleAsrError(event.message)
        return
      case 'disconnected':
        // tryRecover comes last because it starts a recovery; it must not run for a cancelled run
        // or after the stop, where finalText handles a failed flush itself.
        if (this.currentRunCancelled || this.state !== 'listening' || this.tryRecover('disconnected')) return
        this.fail('Voice input connection was interrupted. Please try again.', 'connection_interrupted')
    }
  }

  private handleAsrError(message: string): void {
    if (this.currentRunCancelled) return
    const known = normalized(this.latestStable || this.latestPartial)
    // After the stop, an error costs nothing if some text is known: it is recorded and the text
    // goes its way. With no text, the run fails.
    if ((this.state === 'submitting' || this.state === 'refining') && known !== '') {
      this.record({ type: 'asr_stop_error_ignored', message, textChars: known.length })
      return
    }
    if (this.state === 'listening' && this.tryRecover('error')) return
    this.fail(message)
  }

  private publishDraft(text: string, source: 'partial' | 'stable'): void {
    const trimmed = text.trim()
    if (!trimmed) return
    const { text: shown, basedOnText } = this.refinement?.draftOf(trimmed) ?? { text: trimmed }
    const isRefined = basedOnText !== undefined
    const [reason, origin] = isRefined
      ? (['refinement_preview', 'refinement'] as const)
      : ([`asr_${source}`, source] as const)
    // The fixed id replaces the random one from segment, so all drafts of a run share one
    // identity.
    const segment = { ...this.segment(shown, 'draft'), id: `draft-${this.runId}`, ...(isRefined && { basedOnText }) }
    this.options.callbacks.onDraftChanged(shown, segment, origin)
    this.record({ type: 'draft_changed', text: shown, reason, source: origin })
  }

  private segment = (text: string, status: VoiceSegment['status']): VoiceSegment => ({
    ...{ id: randomUuid(), source: 'mic', status, text },
    updatedAt: Date.now(),
  })

  async stop(): Promise<void> {
    if (this.state !== 'listening') return
    const { asr, audioGate, retryEmptyTranscript, callbacks } = this.options
    const { runId } = this
    // True as long as this call still owns the run. It turns false on cancel, on failure and when
    // another run begins.
    const isOpen = () => this.runId === runId && this.state === 'submitting'
    this.endStallCheck()
    // Set before the first await: a second stop and new sound are turned away at once, while
    // forwardAudio still accepts what the gate lets out.
    this.setState('submitting')
    this.record({ type: 'stop_clicked' })
    // Has to finish before the flush, so that sound held by the gate is part of it. A failing gate
    // does not stop the submission.
    await audioGate?.finish().catch(() => undefined)
    if (!isOpen()) return
    // From here on each way out must either discard this early result or hand it to finish.
    const early = this.refinement?.atStop() ?? null
    // Passes the captured run id, since this.runId may belong to a newer run by then.
    const drop = (reason: string) =>
      this.refinement?.discard(early, this.currentRunCancelled ? 'cancelled' : reason, runId)
    let stable: string | undefined
    try {
      stable = await this.finalText(isOpen)
      const isEmpty = () => normalized(stable || this.latestTranscript) === ''
      // A second attempt is worth it only if speech was heard; after silence an empty result is
      // right.
      if (isOpen() && isEmpty() && this.speechActivitySeen && retryEmptyTranscript && asr.recover)
        stable = await this.retryEmptyRecording(isOpen)
    } catch (error) {
      drop('run_failed')
      if (!isOpen()) return
      this.fail(this.options.recoveryErrorMessage?.(error) ?? errorMessage(error))
      await asr.stop()
      return
    }
    if (!isOpen()) {
      drop('run_failed')
      return
    }
    // Fixed before the recogniser is stopped, so events during that wait cannot change what is
    // submitted.
    const text = normalized(stable || this.latestTranscript)
    const source = stable ? 'stable' : this.latestTranscriptSource
    await asr.stop()
    if (!isOpen() || this.transcriptEmitted) {
      drop('run_failed')
      return
    }
    if (text === '') {
      drop('no_submitted_text')
      if (this.speechActivitySeen)
        this.fail('Voice input detected speech but returned no transcript. Please try again.', 'empty_transcript')
      else this.setState('done', 'no_speech')
      return
    }
    // Fields from the refinement win over the plain ones, so the owner may receive a text other
    // than the heard one, which is what the timeline records.
    const segment = { ...this.segment(text, 'submitted'), ...this.refinement?.submission(early, text) }
    let range: VoiceTextRange | undefined
    try {
      range = callbacks.onSubmitted(segment.text, segment)
    } catch (error) {
      // Must be set before fail, which would otherwise salvage the text through the same callback.
      this.submitCallbackThrew = true
      drop('run_failed')
      this.fail(errorMessage(error))
      return
    }
    this.transcriptEmitted = range !== undefined
    this.record({ type: 'submitted', text, source })
    if (this.refinement && range) {
      this.setState('refining')
      // Not awaited: stop resolves while the refinement is still at work, and its complete
      // callback moves the state to 'done'.
      void this.refinement.finish(text, segment, range, early)
    } else {
      drop('no_editable_range')
      this.setState('done')
    }
  }

  /** A connection that is lost between the last word and its text is made anew: the words are still there. */
  private async finalText(isOpen: () => boolean): Promise<string | undefined> {
    const { asr } = this.options
    // A recovery that gives up has already put the run in 'error', so the check below ends this
    // path.
    await this.recovery
    if (!isOpen()) return undefined
    try {
      await asr.flushAudio()
    } catch (error) {
      if (!asr.recover || !isOpen() || this.options.isFinalFailure?.(error)) throw error
      await this.recoverPatiently(isOpen)
      // One more flush on the new connection; if this fails too, the error goes up to stop.
      if (isOpen()) await asr.flushAudio()
    }
    return isOpen() ? this.waitForStable() : undefined
  }

  private waitForStable(): Promise<string | undefined> {
    // A stable text that is still the newest event needs no waiting.
    if (this.latestTranscriptSource === 'stable' && this.latestTranscript) return Promise.resolve(this.latestTranscript)
    return new Promise((resolve) => {
      const settle = (text?: string) => {
        this.clock.clearTimeout(timer)
        this.stableWaiters.delete(settle)
        resolve(text)
      }
      // On timeout the result is undefined and stop falls back to the latest transcript: if only
      // the partial "buy mil" has come after 500 ms, that is submitted with source 'partial'.
      const timer = this.clock.setTimeout(() => settle(), this.options.stableWaitMs ?? 500)
      this.stableWaiters.add(settle)
    })
  }
  private settleStable(text?: string): void {
    // Iterates over a copy, because each settle removes itself from the set.
    for (const settle of [...this.stableWaiters]) settle(text)
  }

  private async retryEmptyRecording(isOpen: () => boolean): Promise<string | undefined> {
    const begun = this.clock.monotonic()
    this.record({ type: 'asr_recovery_attempted', trigger: 'empty_transcript', attempt: 1, ...this.liveness.figures() })
    const failed = (reason: string) =>
      this.record({ type: 'asr_recovery_failed', elapsedMs: this.clock.monotonic() - begun, reason })
    try {
      await this.options.asr.recover?.()
      if (!isOpen()) return undefined
      await this.options.asr.flushAudio()
      if (!isOpen()) return undefined
      const stable = await this.waitForStable()
      if (!isOpen()) return undefined
      // Another empty result is only recorded here; stop then reports it as 'empty_transcript'.
      // Thrown errors also reach stop.
      if (normalized(stable || this.latestTranscript) === '') failed('empty_transcript')
      else this.record({ type: 'asr_recovery_succeeded', elapsedMs: this.clock.monotonic() - begun })
      return stable
    } catch (error) {
      if (isOpen()) failed(errorMessage(error))
      throw error
    }
  }

  /**
   * True means that a recovery is running, old or new, and the caller must not fail the run. False
   * leaves the failure to the caller.
   */
  private tryRecover(trigger: 'error' | 'disconnected'): boolean {
    if (!this.options.asr.recover) return false
    if (this.recovery) return true
    if (this.networkRecoveryAttempts >= MAX_RECOVERIES) return false
    this.networkRecoveryAttempts += 1
    this.record({
      ...{ type: 'asr_recovery_attempted', trigger, attempt: this.networkRecoveryAttempts },
      ...this.liveness.figures(Math.round),
    })
    this.recovery = this.recoverNetwork(this.runId).finally(() => {
      this.recovery = null
    })
    return true
  }

  private async recoverNetwork(runId: string): Promise<void> {
    const begun = this.clock.monotonic()
    // Unlike the check in stop, this stays true while submitting, because stop waits for this very
    // recovery.
    const isCurrent = () => this.runId === runId && !this.currentRunCancelled && this.state !== 'error'
    try {
      await this.recoverPatiently(isCurrent)
      if (!isCurrent()) return
      this.liveness.noteSignal()
      this.record({ type: 'asr_recovery_succeeded', elapsedMs: this.clock.monotonic() - begun })
    } catch (error) {
      if (!isCurrent()) return
      const reason = errorMessage(error)
      this.record({ type: 'asr_recovery_failed', elapsedMs: this.clock.monotonic() - begun, reason })
      const told = this.options.recoveryErrorMessage?.(error)
      if (told) this.fail(told)
      else this.fail('Voice input stopped receiving recognition. Please try again.', 'recognition_stalled')
    }
  }

  private recoverPatiently(isWanted: () => boolean): Promise<void> {
    return keepTrying(() => this.options.asr.recover?.() ?? Promise.resolve(), {
      forMs: RECOVERY_PATIENCE_MS,
      isFinal: this.options.isFinalFailure ?? (() => false),
      isWanted,
      clock: this.clock,
    })
  }

  private checkAsrStall(): void {
    if (this.state !== 'listening') {
      this.endStallCheck()
      return
    }
    if (this.recovery) return
    this.refinement?.duringPause()
    // A stall is only noted in the timeline; it neither reconnects nor ends the run.
    if (this.liveness.takeStall()) this.record({ type: 'asr_stall_warning', ...this.liveness.figures(Math.round) })
  }

  private fail(message: string, code?: string): void {
    // A finished run stays finished: late errors after a cancel or an earlier failure change
    // nothing.
    if (this.state === 'error' || this.state === 'done') return
    this.options.audioGate?.abort()
    if (this.runId) this.record({ type: 'error', message, code })
    this.endStallCheck()
    this.settleStable()
    // Runs before onError, so that transcriptKept tells whether the text found a place.
    this.salvageTranscript()
    this.setState('error', 'failed')
    this.options.callbacks.onError?.(message, code, { transcriptKept: this.transcriptEmitted })
  }

  /** What was understood stays, whatever else went wrong. */
  private salvageTranscript(): void {
    const text = normalized(this.latestTranscript)
    // Skips a text that is already placed, one whose callback threw, and an empty one. Otherwise a
    // connection lost after "buy milk" still submits those words.
    if (this.transcriptEmitted || this.submitCallbackThrew || text === '') return
    let accepted = false
    try {
      accepted = this.options.callbacks.onSubmitted(text, this.segment(text, 'submitted')) !== undefined
    } catch {
      // Counts as not placed.
    }
    this.record({ type: 'transcript_salvaged', text, source: this.latestTranscriptSource, accepted })
    if (accepted) this.transcriptEmitted = true
  }

  async cancel(): Promise<void> {
    if (this.runId === '') return
    // Set first, so that a stop under way discards its early result as 'cancelled'. Unlike fail,
    // cancelling does not place the transcript.
    this.currentRunCancelled = true
    this.options.audioGate?.abort()
    this.endStallCheck()
    this.settleStable()
    this.record({ type: 'cancelled' })
    this.setState('done', 'cancelled')
    await this.options.asr.stop()
  }

  private setState(state: VoiceRunState, reason?: string): void {
    this.state = state
    const usual = state === 'error' ? 'failed' : state === 'done' ? 'success' : undefined
    // The refinement is ended before the owner hears of the final state.
    if (state === 'done' || state === 'error') this.refinement?.end()
    this.options.callbacks.onStateChanged?.(state, reason ?? usual)
  }
  private elapsed = (): number => this.clock.monotonic() - this.startedAt
  /**
   * Work that outlives its run passes its own id, so that its events are filed under the right
   * dictation.
   */
  private record(event: VoiceRunEvent, runId = this.runId): void {
    this.options.logger.record({ ...event, runId, at: Date.now() })
  }
}
