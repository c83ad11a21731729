/*
 * Streams microphone audio to the Volcengine service and turns its answers into partial and stable
 * text events. Audio passes through a store of kept chunks before it is sent, so sound that is not
 * yet settled can be repeated on a new connection. Each answer is joined to the text settled on
 * earlier connections, and newly settled text releases its sound. start must come before
 * appendAudio, flushAudio asks for the last words, and stop ends the run. The stopped flag is
 * checked after waits, so a late connection does not revive a stopped run.
 */
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { openSocket } from '@/platform/network/sockets'
import { pcmDurationMs } from '../../capture/pcm'
import { StopSoundActivity } from '../../capture/sound-activity'
import { VoiceError } from '../../service/voice-errors'
import { logMobileVoice } from '../../service/voice-log'
import type { AsrEvent, AudioTrace, MobileAsrProvider } from '../asr-provider'
import { KeptAudio } from '../kept-audio'
import {
  type AsrProviderOptions,
  DEFAULT_CONNECT_TIMEOUT_MS,
  DEFAULT_FLUSH_TIMEOUT_MS,
  RECOVERY_WAIT_MS,
} from '../realtime-asr-provider'
import { openServiceSocket, type ServiceSocket } from '../service-socket'
import {
  decodeVolcengineMessage,
  encodeVolcengineAudioOnlyRequest,
  encodeVolcengineFullClientRequest,
  SERVER_ERROR,
  type VolcengineMessage,
} from './frames'
import {
  definiteVolcengineTranscriptPrefix,
  getVolcengineTranscriptConfirmation,
  mergeRecoveredTranscript,
  volcengineTranscript,
} from './transcript'

/** A pause so long ends a sentence in the service. */
const VOLCENGINE_END_WINDOW_MS = 300
const FAST_FINISH_MIN_SILENCE_MS = 2_000
/**
 * Both types carry text, but take accepts just the first of them as a final answer.
 */
const RESPONSES = [9, 11]
const LAST = 3

type FlushEnd = 'final_response' | 'server_error' | 'transport_closed' | 'stopped' | 'reset' | 'timeout'

/** Recognition by the Volcengine service, whose frames are binary and whose answers hold the whole text each time. */
export class MobileVolcengineSaucAsrProvider implements MobileAsrProvider {
  private readonly options: AsrProviderOptions
  private readonly clock: Clock
  private readonly sampleRate: number
  private readonly soundActivity: StopSoundActivity
  private readonly kept = new KeptAudio<Uint8Array>(VOLCENGINE_END_WINDOW_MS)
  private listener: (event: AsrEvent) => void = () => {}
  private service: ServiceSocket | null = null
  private stopped = true
  /**
   * Stays true until the next start, and rules out the fast finish from then on.
   */
  private recovered = false
  private recovery: Promise<void> | null = null
  /** The service counts what it gets; the request that begins a connection is the first. */
  private sequence = 1
  /**
   * Counts appended audio from start on, including chunks still waiting for a connection.
   */
  private sentAudioMs = 0
  private lastTranscript = ''
  private finalizedTranscript = ''
  /** What was settled before the connection was last lost. */
  private sessionTranscriptPrefix = ''
  /**
   * Where the service's confirmed text ends in the audio, in its own time; 0 while the latest text
   * is not fully confirmed.
   */
  private confirmedEndMs = 0
  private finalRequested = false
  /**
   * Whether the latest emitted text was stable. A new connection sets it back.
   */
  private stableEmitted = false
  private flushes: ((end: FlushEnd) => void)[] = []

  constructor(options: AsrProviderOptions) {
    this.options = options
    this.clock = options.clock ?? systemClock
    this.sampleRate = options.credential.asr.pcmSampleRate ?? 16_000
    this.soundActivity = new StopSoundActivity(this.sampleRate)
  }

  onEvent(listener: (event: AsrEvent) => void): void {
    this.listener = listener
  }
  private emit(type: 'connected' | 'disconnected'): void {
    this.listener({ type, at: Date.now() })
  }

  async start(): Promise<void> {
    this.stopped = this.recovered = false
    this.sentAudioMs = 0
    this.soundActivity.reset()
    this.kept.clear()
    // Must be emptied before forgetConnection, which copies the finalized text into the prefix;
    // otherwise the last dictation would lead the new one.
    this.lastTranscript = this.finalizedTranscript = ''
    this.forgetConnection('reset')
    await this.connect()
  }

  /**
   * Resets what belongs to one connection and carries the settled text over as the prefix for the
   * next. Closing the socket here does not lead to onLost, because the service socket is marked as
   * over before it closes.
   */
  private forgetConnection(end: FlushEnd): void {
    const { service } = this
    this.service = null
    this.sequence = 1
    this.confirmedEndMs = 0
    this.finalRequested = this.stableEmitted = false
    this.sessionTranscriptPrefix = this.finalizedTranscript
    this.endFlushes(end)
    service?.close()
  }

  private async connect(): Promise<void> {
    const { connectionProvider, credential, websocketFactory = openSocket } = this.options
    const { auth, resourceId, provider } = credential.asr
    if (!connectionProvider || auth !== 'api-key' || !resourceId) throw new VoiceError('serviceUnavailable')
    const connection = await connectionProvider(provider)
    // stop may have been called while the connection details were fetched; without this check a
    // socket would open after it.
    if (this.stopped) throw new VoiceError('cancelled')
    const connectId = `zqt-tamber-${Date.now()}-${Math.random().toString(16).slice(2)}`
    const service = openServiceSocket({
      ...{ connection, open: websocketFactory, clock: this.clock },
      headers: { 'X-Api-Resource-Id': resourceId, 'X-Api-Connect-Id': connectId },
      timeoutMs: this.options.connectTimeoutMs ?? DEFAULT_CONNECT_TIMEOUT_MS,
      onOpen: () => {
        // The request has to be the first frame, as it holds number 1 in the sequence. Accepting
        // comes last and lets connect return.
        service.send(encodeVolcengineFullClientRequest(this.firstRequest()))
        logMobileVoice('debug', 'volcengine sauc connected', { recovery: this.recovered })
        this.emit('connected')
        service.accept()
      },
      onMessage: (data) => this.take(decodeVolcengineMessage(bytesOf(data))),
      onLost: () => {
        logMobileVoice('debug', 'volcengine sauc transport closed', { finalRequested: this.finalRequested })
        this.service = null
        // A waiting flushAudio fails at once instead of sitting out its timeout.
        this.endFlushes('transport_closed')
        if (!this.stopped) this.emit('disconnected')
      },
    })
    // Set before the wait, so stop can close a socket that is still connecting and thereby end the
    // wait.
    this.service = service
    await service.ready
  }

  private firstRequest() {
    const language = (this.options.sourceLanguage ?? this.options.credential.settings.language).trim()
    return {
      user: { uid: 'zqt-tamber' },
      audio: { format: 'pcm', codec: 'raw', rate: this.sampleRate, bits: 16, channel: 1 },
      request: {
        ...{ model_name: 'bigmodel', result_type: 'full', show_utterances: true, enable_nonstream: true },
        ...{ end_window_size: VOLCENGINE_END_WINDOW_MS, enable_punc: true, enable_itn: true },
        ...(language && language.toLowerCase() !== 'auto' && { language }),
      },
    }
  }

  appendAudio(bytes: Uint8Array, trace: AudioTrace = {}): void {
    if (this.stopped) return
    const durationMs = trace.durationMs ?? pcmDurationMs(bytes.byteLength, trace.sampleRate ?? this.sampleRate)
    this.kept.add(bytes, bytes, durationMs, this.clock.now())
    this.sentAudioMs += pcmDurationMs(bytes.byteLength, this.sampleRate)
    this.soundActivity.append(bytes)
    // During a recovery new sound is just kept; the replay, or the step after it, sends it in
    // order.
    if (!this.recovery) this.sendKept()
  }

  /**
   * Sends until the connection is gone and returns false if chunks are left. A chunk is marked
   * after its send, so one whose send throws stays unsent. The number is raised first, which gives
   * the first audio frame 2.
   */
  private sendKept(): boolean {
    for (const chunk of this.kept.unsent()) {
      if (!this.service?.isOpen()) return false
      this.service.send(encodeVolcengineAudioOnlyRequest(chunk.sound, ++this.sequence))
      chunk.sent = true
    }
    return true
  }

  /**
   * Handles one decoded answer. With the prefix 'one two' and the new text 'two three', the
   * transcript becomes 'one two three'. An error frame ends a waiting flush, after which
   * flushAudio still turns the last partial text into a stable one.
   */
  private take({ messageType, flags, payload }: VolcengineMessage): void {
    if (messageType === SERVER_ERROR) {
      logMobileVoice('warn', 'volcengine sauc server error', { code: (payload as { code?: number })?.code })
      this.listener({ type: 'error', message: new VoiceError('recognitionFailed').message, at: Date.now() })
      this.endFlushes('server_error')
      return
    }
    if (!RESPONSES.includes(messageType)) return
    const text = volcengineTranscript(payload)
    const transcript = mergeRecoveredTranscript(this.sessionTranscriptPrefix, text)
    const { confirmed, endMs } = getVolcengineTranscriptConfirmation(payload, text)
    const isFinal = messageType === RESPONSES[0] && flags === LAST
    // A final or fully confirmed answer settles its whole text; otherwise just the part before the
    // first open utterance.
    const definite = isFinal || confirmed ? text : definiteVolcengineTranscriptPrefix(payload, text)
    if (definite) this.settle(mergeRecoveredTranscript(this.sessionTranscriptPrefix, definite))
    if (text) this.confirmedEndMs = endMs
    // Unchanged text is passed on again when its confirmation changes, so a partial can become
    // stable without new words.
    if (transcript && (transcript !== this.lastTranscript || confirmed !== this.stableEmitted))
      this.emitText(transcript, confirmed)
    if (isFinal && this.finalRequested) this.endFlushes('final_response')
  }

  /** One more sentence is written down: its sound will not be needed again. */
  private settle(text: string): void {
    // Answers repeat settled text, so sound is released when that text has grown, not on each
    // repetition.
    if (text.length > this.finalizedTranscript.length) {
      this.kept.endSentence('definite')
      this.kept.release('definite')
    }
    this.finalizedTranscript = text
  }

  private emitText(text: string, isStable: boolean): void {
    this.lastTranscript = text
    this.stableEmitted = isStable
    this.listener({ type: isStable ? 'stable' : 'partial', text, at: Date.now() })
  }

  /**
   * Ends the audio and waits for the closing answer, unless everything is confirmed already. A
   * second call on the same connection, or one without any audio, returns at once. It throws when
   * the connection is gone, leaving the kept sound for a recovery.
   */
  async flushAudio(): Promise<void> {
    await this.settledRecovery()
    if (this.stopped || this.finalRequested || this.sentAudioMs === 0) return
    const interrupted = () => new VoiceError('connectionInterrupted', { isFinal: false })
    if (!this.service?.isOpen()) throw interrupted()
    this.finalRequested = true
    // Samples take two bytes: 16,000 Hz for 300 ms is 4,800 samples, or 9,600 bytes of silence.
    const silence = new Uint8Array(Math.round((this.sampleRate * VOLCENGINE_END_WINDOW_MS) / 1_000) * 2)
    // The negative number marks the last frame: after frame 57 it is -58.
    this.service.send(encodeVolcengineAudioOnlyRequest(silence, -(this.sequence + 1)))
    const decision = this.stopFinalizationDecision()
    logMobileVoice('debug', 'volcengine sauc stop finalization decision', { ...decision })
    if (decision.fastFinish) return
    const begun = this.clock.monotonic()
    const reason = await this.waitForFlush()
    const waitMs = Math.round(this.clock.monotonic() - begun)
    logMobileVoice('debug', 'volcengine sauc flush settled', { waitMs, hasStable: this.stableEmitted, reason })
    // The last words are still here, and can be said again.
    if (reason === 'transport_closed') throw interrupted()
    // After a timeout or a server error the last partial text is the best there is, so it is
    // emitted as stable.
    if (!this.lastTranscript || this.stableEmitted) return
    this.finalizedTranscript = this.lastTranscript
    this.emitText(this.lastTranscript, true)
  }

  /** When everything was settled long before the stop, the service has nothing left to say. */
  private stopFinalizationDecision() {
    const { confirmedEndMs, sentAudioMs } = this
    const { lastSoundEndMs } = this.soundActivity
    const silenceMs = sentAudioMs - lastSoundEndMs
    const reasons = {
      recovered_audio_clock: this.recovered,
      transcript_not_fully_confirmed: !this.stableEmitted,
      no_sound_position: lastSoundEndMs <= 0,
      no_confirmed_audio_position: confirmedEndMs <= 0,
      sound_after_confirmed_audio: confirmedEndMs < lastSoundEndMs,
      confirmed_position_beyond_sent_audio: confirmedEndMs > sentAudioMs,
      silence_under_2000ms: silenceMs < FAST_FINISH_MIN_SILENCE_MS,
    }
    const missed = Object.entries(reasons).flatMap(([reason, isMissed]) => (isMissed ? reason : []))
    const figures = { lastSoundEndMs, confirmedEndMs, sentAudioMs, silenceMs }
    const rounded = Object.fromEntries(Object.entries(figures).map(([name, ms]) => [name, Math.round(ms)]))
    return { fastFinish: missed.length === 0, missed, ...rounded }
  }

  private waitForFlush(): Promise<FlushEnd> {
    return new Promise((resolve) => {
      const timeoutMs = this.options.flushTimeoutMs ?? DEFAULT_FLUSH_TIMEOUT_MS
      const timer: Timer = this.clock.setTimeout(() => resolve('timeout'), timeoutMs)
      this.flushes.push((end) => {
        this.clock.clearTimeout(timer)
        resolve(end)
      })
    })
  }
  private endFlushes(end: FlushEnd): void {
    // The list is emptied before the waiters are told, so each is told once. One that has timed
    // out already ignores the call.
    for (const settle of this.flushes.splice(0)) settle(end)
  }

  /**
   * Waits for a running recovery, but for a limited time, and swallows its failure; flushAudio
   * then judges by whether the connection is open.
   */
  private async settledRecovery(): Promise<void> {
    if (!this.recovery) return
    const timeout = new Promise<void>((resolve) => void this.clock.setTimeout(resolve, RECOVERY_WAIT_MS))
    await Promise.race([this.recovery.catch(() => undefined), timeout])
  }

  async stop(): Promise<void> {
    // Comes first, so that a pending connect gives up and an ending recovery sends nothing more.
    this.stopped = true
    this.kept.clear()
    this.forgetConnection('stopped')
    await this.settledRecovery()
    this.emit('disconnected')
  }

  /**
   * Calls made during a recovery share its promise. The field is cleared on failure too, so a
   * later call can try again.
   */
  recover = (): Promise<void> => {
    if (this.stopped) return Promise.resolve()
    this.recovery ??= this.sayAgain().finally(() => {
      this.recovery = null
      // What was said while the rest was being repeated.
      if (!this.stopped) this.sendKept()
    })
    return this.recovery
  }

  /**
   * Opens a new connection and repeats the kept sound. The old connection is forgotten first,
   * which fixes the prefix that new answers are joined to.
   */
  private async sayAgain(): Promise<void> {
    this.recovered = true
    this.kept.forgetConnection()
    this.forgetConnection('reset')
    await this.connect()
    const chunks = this.kept.unsent().length
    // Losing the new connection midway is a failure, so the caller learns that sound is still
    // unsent.
    if (!this.stopped && !this.sendKept()) throw new VoiceError('connectionInterrupted', { isFinal: false })
    const prefixChars = this.sessionTranscriptPrefix.length
    logMobileVoice('info', 'volcengine sauc recovery replayed audio', { chunks, prefixChars })
  }
}

/**
 * Data that is not an ArrayBuffer becomes empty bytes, which decode to type 0 and are ignored by
 * take.
 */
const bytesOf = (data: unknown): Uint8Array => (data instanceof ArrayBuffer ? new Uint8Array(data) : new Uint8Array())
