/*
 * Turns a stream of microphone sound into separate utterances by way of a transcription
 * connection. Sound passes an optional gate, is measured for speech and goes to the connection, or
 * waits while none is ready. Segments coming back build up a transcript, and once nothing is open
 * and each kind of quiet has lasted long enough, the text is emitted and the transcript settled.
 * Connections are replaced on a timer while that goes on, and a generation number keeps reports of
 * an old one out. A failure emits the text so far and closes the input for good.
 */
import { type Clock, every, systemClock, type Timer } from '@/lib/clock'
import type { AudioTrace } from '../recognition/asr-provider'
import { type ActivityResult, ConversationActivity } from './conversation-activity'
import { ConversationTranscript, QUIET_WINDOW_MS, TEXT_STABLE_MS } from './conversation-transcript'
import type {
  ConversationFailure,
  ConversationInputEvent,
  ConversationInputOptions,
  ConversationSegment,
  ConversationTranscriptionProvider,
} from './conversation-types'

const BLOCKED_REPORT_INTERVAL_MS = 5_000
const FINAL_WAIT_MS = 8_000
/**
 * 5 seconds of sound at 32 bytes per millisecond.
 */
const MAX_PENDING_AUDIO_BYTES = 160_000
const MAX_DRAFT_CHARS = 16_000
const DEFAULT_ROTATION_MS = 150_000
/**
 * 16,000 samples a second of 2 bytes each, one channel. Sound at another rate would put all
 * positions and durations here wrong.
 */
const BYTES_PER_MS = 32

/**
 * Dispose runs even when stopping fails, and the failure still reaches the caller.
 */
async function end(provider: ConversationTranscriptionProvider): Promise<void> {
  try {
    await provider.stop()
  } finally {
    await provider.dispose?.()
  }
}

/** Listens for the length of a conversation and hands over one utterance after the other. */
export class VoiceConversationInput {
  private readonly options: ConversationInputOptions
  private readonly clock: Clock
  private readonly activity = new ConversationActivity()
  private readonly transcript = new ConversationTranscript()
  private provider: ConversationTranscriptionProvider | null = null
  /** Until a connection has started, all sound waits: later words must not overtake earlier ones. */
  private takesAudio = false
  /**
   * Raised when a connection is opened, given up or stopped; callbacks that hold an older number
   * do nothing.
   */
  private generation = 0
  private sequence = 0
  private closed = false
  private rotating = false
  private speaking = false
  /** Ended by hand: nobody waits for quiet. */
  private manual = false
  private pending: { pcm: Uint8Array; trace: AudioTrace }[] = []
  private pendingBytes = 0
  /**
   * Counts over the whole conversation, while the next field starts at 0 with each connection.
   */
  private audioPositionMs = 0
  private providerAudioMs = 0
  private filteredQuietMs = 0
  /**
   * A moment on the clock, not a duration: quiet is long enough once it has passed. The same holds
   * for the next field.
   */
  private acousticQuietAfter = 0
  private stableAfter = 0
  /**
   * Null while there is nothing to hand over; set by speech or by text, and cleared when the
   * utterance is settled.
   */
  private awaitingSince: number | null = null
  private finalWaitFrom: number | null = null
  private lastActivity: ActivityResult | null = null
  private lastCaptureAt: number | null = null
  private lastForwardedAt: number | null = null
  private lastAsrUpdateAt: number | null = null
  private settleTimer: Timer | null = null
  private rotationTimer: Timer | null = null
  private finalTimer: Timer | null = null
  private endBlockedReport = () => {}

  constructor(options: ConversationInputOptions) {
    this.options = options
    this.clock = options.clock ?? systemClock
  }

  private get now(): number {
    return this.clock.monotonic()
  }
  private isCurrent = (): boolean => !this.closed && this.options.isCurrent?.() !== false
  private emit(event: ConversationInputEvent): void {
    this.options.emit(event)
  }
  draft = (): string => this.transcript.draft()

  async start(): Promise<void> {
    if (this.closed) return
    // The gate begins before the connection is opened, so sound that comes meanwhile is already
    // filtered.
    this.options.audioGate?.begin((pcm, trace) => this.forwardAudio(pcm, trace))
    await this.open()
  }

  private async open(): Promise<void> {
    const generation = ++this.generation
    const isOpen = () => !this.closed && generation === this.generation
    const provider = await this.options.createProvider()
    // A stop during the creation could not see this provider, so it is ended here. From the next
    // line on, stop finds it in the field.
    if (!isOpen()) return end(provider)
    this.provider = provider
    this.providerAudioMs = 0
    // Where this connection's millisecond 0 lies in the conversation. At 12,000 ms with 16,000
    // bytes waiting it is 11,500, so a segment that ends at 800 ends at 12,300.
    const baseMs = this.audioPositionMs - this.pendingBytes / BYTES_PER_MS
    if (!provider.onSegment) throw new Error('Continuous transcription is unavailable.')
    provider.onSegment((segment) => {
      if (isOpen()) this.takeSegment(segment, generation, baseMs)
    })
    provider.onEvent(({ type }) => {
      // While connections change, a disconnect is no failure; a change that goes wrong is reported
      // where the rotation timer catches it.
      if (!isOpen() || this.rotating) return
      if (type === 'error') this.fail('upstream_error')
      else if (type === 'disconnected') this.fail('upstream_disconnected')
    })
    await provider.start()
    if (!isOpen()) return
    this.rotating = false
    // From here to the end of the loop nothing is awaited, so no new chunk can slip in ahead of
    // those that waited.
    this.takesAudio = true
    const waiting = this.pending.splice(0)
    this.pendingBytes = 0
    for (const { pcm, trace } of waiting) this.appendToProvider(pcm, trace)
    // Speech that ended while its sound was waiting did not reach the commit in forwardAudio, so
    // it is made up for here.
    if (waiting.length > 0 && !this.speaking) provider.commitUtterance?.()
    this.rotationTimer = this.clock.setTimeout(
      () => void this.rotate().catch(() => this.fail('rotation_failed')),
      this.options.rotationMs ?? DEFAULT_ROTATION_MS,
    )
    this.emit({ type: 'ready' })
  }

  appendAudio(pcm: Uint8Array, trace: AudioTrace = {}): void {
    if (this.closed) return
    this.lastCaptureAt = this.now
    if (this.options.audioGate) this.options.audioGate.push(pcm, trace)
    else this.forwardAudio(pcm, trace)
  }

  private appendToProvider(pcm: Uint8Array, trace: AudioTrace): void {
    this.provider?.appendAudio(pcm, trace)
    this.providerAudioMs += pcm.byteLength / BYTES_PER_MS
  }

  private forwardAudio(pcm: Uint8Array, trace: AudioTrace): void {
    if (!this.isCurrent()) return
    const durationMs = pcm.byteLength / BYTES_PER_MS
    // Measured before the connection is looked at, so speech is followed while sound waits too.
    const heard = this.activity.push(pcm)
    this.audioPositionMs += durationMs
    this.lastActivity = heard
    this.lastForwardedAt = this.now
    this.speaking = heard.active
    this.filteredQuietMs = heard.sound ? 0 : Math.min(QUIET_WINDOW_MS, this.filteredQuietMs + durationMs)
    if (heard.sound) {
      this.acousticQuietAfter = this.now + QUIET_WINDOW_MS
      // Sound puts off an end that waits for quiet, but not one asked for by hand.
      if (!this.manual) this.clock.clearTimeout(this.settleTimer)
    }
    if (heard.started) {
      this.awaitSettlement()
      // New speech calls off the wait for final text; it begins again when that speech ends.
      this.clearFinalWait()
      this.emit({ type: 'speech-started' })
    }
    if (this.takesAudio && !this.rotating) {
      this.appendToProvider(pcm, trace)
      if (heard.ended) this.finishUtterance()
      else if (!heard.active) this.scheduleSettlement()
      return
    }
    this.pending.push({ pcm, trace })
    this.pendingBytes += pcm.byteLength
    if (this.pendingBytes > MAX_PENDING_AUDIO_BYTES) this.fail('audio_buffer_overflow')
  }

  private awaitSettlement(): void {
    // The first cause counts, so the waiting time runs from there and a single report timer
    // exists.
    if (this.awaitingSince !== null) return
    this.awaitingSince = this.now
    if (this.options.blockedDiagnostic)
      this.endBlockedReport = every(BLOCKED_REPORT_INTERVAL_MS, () => this.reportBlockers(), this.clock)
  }

  private takeSegment(segment: ConversationSegment, generation: number, baseMs: number): void {
    const { audioEndMs } = segment
    // An end beyond the sound this connection was given cannot be right; such a segment goes
    // without an audio position.
    const isEndKnown =
      segment.final && audioEndMs !== undefined && audioEndMs >= 0 && audioEndMs <= this.providerAudioMs
    const news = this.transcript.take(segment, generation, isEndKnown ? baseMs + audioEndMs : null, this.now)
    if (!news) return
    this.awaitSettlement()
    this.lastAsrUpdateAt = this.now
    this.stableAfter = this.now + TEXT_STABLE_MS
    // Text can arrive though the sound was too soft or short to count as speech, so the start is
    // announced here.
    if (news.isFirstText && !this.speaking) this.emit({ type: 'speech-started' })
    // Repeating the same provisional text does not restart the wait, so a segment that stays open
    // runs into the timeout.
    if (!segment.final && !this.speaking && !this.manual && (news.changed || this.finalWaitFrom === null))
      this.startFinalWait(Math.max(this.transcript.textQuietAfter, this.acousticQuietAfter, this.now))
    const text = this.draft()
    this.emit({ type: 'draft', text })
    if (text.length > MAX_DRAFT_CHARS) this.fail('transcript_limit')
    else this.scheduleSettlement()
  }

  /** What was said so far belongs together; by hand it is handed over without a wait for quiet. */
  finishUtterance(manual = false): void {
    if (this.closed) return
    // Once set by hand it holds until the utterance is settled; a later end found by quiet does
    // not undo it.
    this.manual ||= manual
    this.provider?.commitUtterance?.()
    this.scheduleSettlement()
    this.startFinalWait(this.now)
  }

  /**
   * The start may lie ahead: from 1,000 ms in the future, the timer runs for 9,000 ms.
   */
  private startFinalWait(from: number): void {
    this.clearFinalWait()
    this.finalWaitFrom = from
    this.finalTimer = this.clock.setTimeout(
      () => {
        this.finalWaitFrom = null
        // If all segments have become final meanwhile, the timeout passes without effect.
        if (this.transcript.openCount > 0) this.fail('final_timeout')
      },
      Math.max(0, from - this.now) + FINAL_WAIT_MS,
    )
  }
  private clearFinalWait(): void {
    this.clock.clearTimeout(this.finalTimer)
    this.finalWaitFrom = null
  }

  /** How much of each kind of quiet is still missing. */
  private missing() {
    // The first two shrink as sound arrives, the other three as the clock runs.
    return {
      filtered: this.options.audioGate ? QUIET_WINDOW_MS - this.filteredQuietMs : 0,
      audio: this.transcript.audioQuietMissingMs(this.audioPositionMs),
      acoustic: Math.max(0, this.acousticQuietAfter - this.now),
      text: Math.max(0, this.transcript.textQuietAfter - this.now),
      stable: Math.max(0, this.stableAfter - this.now),
    }
  }

  /** Null while something else than time is missing. */
  private settlementWait(): number | null {
    if ((this.speaking && !this.manual) || this.rotating || this.awaitingSince === null) return null
    // Open text holds back an end by hand as well, since its words may still change.
    if (this.transcript.openCount > 0) return null
    if (this.manual) return 0
    const { filtered, audio, acoustic, text, stable } = this.missing()
    // The longest wait counts: 300, 700 and 100 ms give 700.
    return filtered > 0 || audio > 0 ? null : Math.max(acoustic, text, stable)
  }

  private scheduleSettlement(): void {
    this.clock.clearTimeout(this.settleTimer)
    const wait = this.settlementWait()
    if (wait === null) return
    this.settleTimer = this.clock.setTimeout(() => {
      // Checked again when the timer fires, as text or a rotation may have come in between.
      if (this.isCurrent() && this.settlementWait() === 0) this.settle()
    }, wait)
  }

  private settle(): void {
    const text = this.draft()
    // The figures are read before the lines below clear what they are reckoned from.
    this.options.diagnostic?.(this.settledFigures(text))
    this.transcript.settle()
    this.awaitingSince = null
    this.endBlockedReport()
    this.acousticQuietAfter = this.stableAfter = 0
    this.manual = false
    this.clearFinalWait()
    // Without text no number is used up, and the caller hears that speech is idle instead.
    if (text) this.emit({ type: 'utterance', id: String(++this.sequence), text })
    this.emit({ type: 'draft', text: '' })
    if (!text) this.emit({ type: 'speech-idle' })
  }

  /** A service ends its connections after a while; the next one takes over without a gap. */
  private async rotate(): Promise<void> {
    const { provider } = this
    if (this.closed || !provider) return
    // From now on new sound goes to the waiting list, until the next connection has started.
    this.rotating = true
    this.clock.clearTimeout(this.settleTimer)
    await provider.flushAudio()
    if (this.closed) return
    // The next connection cannot finish a segment of this one, so text still open after the flush
    // ends the conversation.
    if (this.transcript.openCount > 0) {
      this.fail('rotation_unfinalized')
      return
    }
    // Raised before the old connection is ended, so whatever it reports while closing is ignored.
    this.generation += 1
    this.provider = null
    this.takesAudio = false
    await end(provider)
    this.transcript.forgetSettled()
    if (this.closed) return
    await this.open()
    // No settlement could be planned during the change, and text kept from before it may be due.
    this.scheduleSettlement()
  }

  private fail(reason: ConversationFailure): void {
    // The first failure counts: the stop below closes the input before it waits for anything, so
    // later ones end here.
    if (this.closed) return
    const { generation, manual, rotating, speaking, finalWaitFrom, now } = this
    const text = this.draft()
    this.options.failureDiagnostic?.({
      ...{ reason, endpointing: this.provider?.endpointing ?? 'segment-final', generation, manual, rotating, speaking },
      ...this.sizes(text),
      finalWaitMs: finalWaitFrom === null || finalWaitFrom > now ? undefined : now - finalWaitFrom,
      asrUpdateAgeMs: this.ageOf(this.lastAsrUpdateAt),
      bufferedAudioMs: this.pendingBytes / BYTES_PER_MS,
    })
    this.emit({ type: 'error', text })
    void this.stop().catch(() => undefined)
  }

  async stop(): Promise<void> {
    if (this.closed) return
    // Set before anything else, so callbacks during the shutdown find the input closed. Text not
    // yet handed over is not emitted.
    this.closed = true
    this.options.audioGate?.abort()
    this.generation += 1
    for (const timer of [this.settleTimer, this.rotationTimer, this.finalTimer]) this.clock.clearTimeout(timer)
    this.endBlockedReport()
    this.pending = []
    this.pendingBytes = 0
    const { provider } = this
    this.provider = null
    if (provider) await end(provider)
  }

  private ageOf = (moment: number | null): number | undefined => (moment === null ? undefined : this.now - moment)
  private sizes = (text: string) => ({
    segments: this.transcript.all.length,
    pendingFinalSegments: this.transcript.openCount,
    characters: text.length,
    pendingMs: this.ageOf(this.awaitingSince) ?? 0,
  })

  private settledFigures(text: string) {
    const { now, acousticQuietAfter, stableAfter } = this
    const segments = this.transcript.all
    const endpointing = this.provider?.endpointing ?? 'segment-final'
    // Without an audio position the quiet is reckoned back from the moment at which the text's
    // quiet is fulfilled.
    const quiet = segments.map(({ audioEndPositionMs: end, textQuietAfter }) =>
      end === null ? now - textQuietAfter + QUIET_WINDOW_MS : this.audioPositionMs - end,
    )
    // Sound last heard one window and 100 ms ago put this moment 100 ms back, so adding the window
    // gives the full silence.
    if (acousticQuietAfter > 0) quiet.push(now - acousticQuietAfter + QUIET_WINDOW_MS)
    return {
      trigger: this.manual ? 'manual' : 'silence',
      inactiveMs: quiet.length > 0 ? Math.max(0, Math.min(...quiet)) : 0,
      pauseBasis: segments.some(({ audioEndPositionMs }) => audioEndPositionMs === null) ? 'text-fallback' : 'audio',
      endpointing,
      endSignal: segments.at(-1)?.turnEnd === endpointing ? endpointing : 'segment-final',
      finalStableMs: stableAfter > 0 ? now - stableAfter + TEXT_STABLE_MS : undefined,
      ...{ segments: segments.length, characters: text.length },
      ...(this.options.audioGate && { filteredQuietMs: this.filteredQuietMs }),
    }
  }

  private reportBlockers(): void {
    // Nothing is reported when the settlement is due at once, as then nothing blocks it.
    if (!this.isCurrent() || this.awaitingSince === null || this.settlementWait() === 0) return
    const { speaking, manual, rotating, lastActivity } = this
    const missing = this.missing()
    const rounded = (value: number | undefined) => (value === undefined ? undefined : Math.round(value))
    // The same conditions as in settlementWait, one by one; an end by hand skips speech and quiet,
    // but not a rotation or open text.
    const blockers: [string, boolean][] = [
      ['speaking', speaking && !manual],
      ['transport-rotation', rotating],
      ['asr-final', this.transcript.openCount > 0],
      ['filtered-silence', !manual && missing.filtered > 0],
      ['audio-silence', !manual && missing.audio > 0],
      ['acoustic-silence', !manual && missing.acoustic > 0],
      ['text-silence', !manual && missing.text > 0],
      ['text-stability', !manual && missing.stable > 0],
    ]
    this.options.blockedDiagnostic?.({
      reasons: blockers.flatMap(([reason, isMet]) => (isMet ? reason : [])),
      ...{ speaking, manual, rotating, ...this.sizes(this.draft()) },
      speakerFilterActive: this.options.audioGate !== undefined,
      acousticQuietRemainingMs: missing.acoustic,
      textQuietRemainingMs: missing.text,
      finalStableRemainingMs: missing.stable,
      filteredQuietRemainingMs: missing.filtered,
      audioQuietRemainingMs: missing.audio,
      captureAgeMs: this.ageOf(this.lastCaptureAt),
      forwardedAudioAgeMs: this.ageOf(this.lastForwardedAt),
      asrUpdateAgeMs: this.ageOf(this.lastAsrUpdateAt),
      rms: rounded(lastActivity?.rms),
      threshold: rounded(lastActivity?.threshold),
      noiseFloor: rounded(lastActivity?.noiseFloor),
    })
  }
}
