/*
 * Streams microphone audio to a recognition service and turns its JSON messages into transcript
 * events. Each chunk goes into `kept` first and is sent from there, and it stays until the service
 * has written its sentence down, so that `recover` can send it again over a new connection. `take`
 * handles the service's messages: `updated` opens the session for audio, later ones change the
 * transcript and wake waiting flushes. `forgetConnection` resets what belongs to one socket, while
 * transcript and kept audio outlive it.
 */
import { encodeBase64 } from 'tamber-shared/base64'
import { type Clock, systemClock } from '@/lib/clock'
import { openSocket } from '@/platform/network/sockets'
import { pcmDurationMs } from '../capture/pcm'
import type { MobileVoiceCredential } from '../service/voice-credential'
import { classifyMobileVoiceFailure, VoiceError } from '../service/voice-errors'
import { logMobileVoice } from '../service/voice-log'
import type { AsrConnection } from '../service/voice-run-context'
import type { AsrEvent, AudioTrace, MobileAsrProvider } from './asr-provider'
import { KeptAudio } from './kept-audio'
import {
  appendMessage,
  buildSessionUpdateMessage,
  commitMessage,
  finishMessage,
  readServiceMessage,
  type ServiceMessage,
} from './realtime-messages'
import { openServiceSocket, type ServiceSocket } from './service-socket'
import { TranscriptItems } from './transcript-items'

export interface AsrProviderOptions {
  credential: MobileVoiceCredential
  connectionProvider?: (provider: string) => Promise<AsrConnection>
  sourceLanguage?: string
  websocketFactory?: typeof openSocket
  connectTimeoutMs?: number
  flushTimeoutMs?: number
  clock?: Clock
}

const PROFILES = ['quenmar-transcription-v1', 'qwen-asr-server-vad', 'openai-transcription-manual']
export const DEFAULT_CONNECT_TIMEOUT_MS = 5_000
const SESSION_FINISH_FLUSH_TIMEOUT_MS = 20_000
export const DEFAULT_FLUSH_TIMEOUT_MS = 4_000
export const RECOVERY_WAIT_MS = 3_000
const MIN_COMMIT_AUDIO_MS = 100

/** Recognition over a socket that speaks JSON. The service hears by itself where a sentence ends. */
export class MobileRealtimeAsrProvider implements MobileAsrProvider {
  private readonly options: AsrProviderOptions
  private readonly clock: Clock
  private readonly profile: string
  private readonly sampleRate: number
  private listener: (event: AsrEvent) => void = () => {}
  private readonly transcript = new TranscriptItems()
  private readonly kept = new KeptAudio<string>()
  private service: ServiceSocket | null = null
  /**
   * True from the service's `updated` message until the connection is lost or dropped; `send`
   * refuses without it.
   */
  private sessionReady = false
  private stopped = true
  /**
   * Set while a recovery runs. New audio is then only kept, so that it cannot go out before the
   * repeated audio.
   */
  private recovery: Promise<void> | null = null
  private finishRequested = false
  private sessionFinished = false
  /**
   * Milliseconds of audio sent on this connection since the last flush.
   */
  private bufferedMs = 0
  /**
   * Commits of the manual profile whose text has not come yet.
   */
  private commits = 0
  private flushes: (() => void)[] = []

  constructor(options: AsrProviderOptions) {
    const { asr } = options.credential
    this.options = options
    this.clock = options.clock ?? systemClock
    this.profile = asr.protocolProfile ?? ''
    this.sampleRate = asr.pcmSampleRate ?? 16_000
    if (!PROFILES.includes(this.profile)) throw new VoiceError('serviceUnavailable')
  }

  private get isManaged(): boolean {
    return this.profile === 'quenmar-transcription-v1'
  }

  onEvent(listener: (event: AsrEvent) => void): void {
    // There is one listener; a later one replaces the earlier.
    this.listener = listener
  }
  private emit(type: 'connected' | 'disconnected'): void {
    this.listener({ type, at: Date.now() })
  }
  private emitText(type: 'partial' | 'stable'): void {
    const text = this.transcript.text()
    // An empty partial text is reported, as it can take back words shown before; an empty stable
    // one is not.
    if (text || type === 'partial') this.listener({ type, text, at: Date.now() })
  }
  private emitError(): void {
    const { message } = new VoiceError('recognitionFailed')
    this.listener({ type: 'error', message, at: Date.now() })
  }

  async start(): Promise<void> {
    const { asr } = this.options.credential
    if (asr.mode !== 'realtime-websocket' || asr.auth !== 'api-key') throw new VoiceError('serviceUnavailable')
    this.transcript.clear()
    this.kept.clear()
    this.forgetConnection()
    this.flushes = []
    this.stopped = false
    await this.connect()
  }

  private forgetConnection(): void {
    this.sessionReady = false
    this.bufferedMs = 0
    this.commits = 0
    this.finishRequested = false
    this.sessionFinished = false
    const { service } = this
    this.service = null
    service?.close()
  }

  private async connect(): Promise<void> {
    const { connectionProvider, credential, websocketFactory = openSocket } = this.options
    if (!connectionProvider) throw new VoiceError('serviceUnavailable')
    const connection = await connectionProvider(credential.asr.provider)
    // A stop may have come while the connection details were fetched; no socket is opened then.
    if (this.stopped) throw new VoiceError('cancelled')
    const service = openServiceSocket({
      ...{ connection, open: websocketFactory, clock: this.clock },
      timeoutMs: this.options.connectTimeoutMs ?? DEFAULT_CONNECT_TIMEOUT_MS,
      // Goes to the socket directly: `send` would refuse, because the session becomes ready only
      // through the answer to this message.
      onOpen: () => {
        const language = this.options.sourceLanguage ?? credential.settings.language
        const update = buildSessionUpdateMessage(credential.asr.model, language, this.sampleRate, this.profile)
        service.send(JSON.stringify(update))
      },
      onMessage: (data) => {
        const message = readServiceMessage(data)
        if (message) this.take(message)
      },
      onLost: () => {
        this.sessionReady = false
        this.service = null
        // Wakes those who wait for a flush; `finishSession` then finds the session unfinished and
        // reports an interruption.
        this.endFlushes()
        if (!this.stopped) this.emit('disconnected')
      },
    })
    // Has to be set before the wait, because `take` accepts or refuses the session through this
    // field while `ready` is still open.
    this.service = service
    try {
      await service.ready
    } catch (error) {
      // A stop or a recovery may have put another state in place by now, which this failure must
      // not reset.
      if (this.service === service) this.forgetConnection()
      throw error
    }
  }

  private take(message: ServiceMessage): void {
    switch (message.type) {
      case 'updated':
        this.sessionReady = true
        this.emit('connected')
        this.service?.accept()
        // During a recovery `sayAgain` sends the kept audio itself, as it has to know whether that
        // succeeded.
        if (!this.recovery) this.sendKept()
        return
      case 'committed':
        if (message.itemId === null) return
        this.transcript.note(message.itemId)
        // After the finish request nothing more is said, so the pause at the end belongs to the
        // last sentence too.
        this.kept.endSentence(message.itemId, this.finishRequested)
        return
      case 'delta':
        this.transcript.add(message.itemId, message.text)
        this.emitText('partial')
        return
      case 'text':
        this.transcript.write(message.itemId, message.text)
        this.emitText('partial')
        return
      case 'completed':
        this.transcript.finish(message.itemId, message.text)
        // Sound without a text stays: another connection may understand it.
        if (message.text.trim()) this.kept.release(message.itemId)
        // With two commits open, the first text leaves 1 and the flush goes on waiting; the second
        // leaves 0 and ends it. The managed profile waits for `finished` instead.
        this.commits = Math.max(0, this.commits - 1)
        this.emitText('stable')
        if (!this.isManaged && this.commits === 0) this.endFlushes()
        return
      case 'finished':
        if (this.isManaged && !this.finishRequested) return
        this.sessionFinished = true
        this.endFlushes()
        return
      case 'failed': {
        logMobileVoice('warn', 'recognition failed', { reason: classifyMobileVoiceFailure(message.message) })
        const isLateCommit = this.finishRequested && /input_audio_buffer|commit/i.test(message.message)
        // For this profile, a complaint about the audio buffer after the finish request is not
        // reported once there is a text.
        const isHarmless = this.profile === 'qwen-asr-server-vad' && isLateCommit && this.transcript.text() !== ''
        // Before the session is ready the failure goes to the waiting `connect`, not to the
        // listener.
        if (!this.sessionReady) this.service?.refuse(new VoiceError('recognitionFailed', { isFinal: false }))
        else if (!isHarmless) this.emitError()
        this.endFlushes()
      }
    }
  }

  private send(message: object): boolean {
    if (!this.service?.isOpen() || !this.sessionReady) return false
    this.service.send(JSON.stringify(message))
    return true
  }

  private sendKept(): boolean {
    // Sends in the order of speaking and stops at the first failure. A chunk is marked only after
    // it went out, so the next call goes on with the one that failed.
    for (const chunk of this.kept.unsent()) {
      if (!this.send(appendMessage(chunk.sound, this.profile))) return false
      chunk.sent = true
      this.bufferedMs += chunk.durationMs
    }
    return true
  }

  appendAudio(bytes: Uint8Array, trace: AudioTrace = {}): void {
    if (this.stopped) return
    const durationMs = trace.durationMs ?? pcmDurationMs(bytes.byteLength, trace.sampleRate ?? this.sampleRate)
    // Kept even without a ready session; it is sent once there is one.
    this.kept.add(bytes, encodeBase64(bytes), durationMs, this.clock.now())
    if (this.sessionReady && !this.recovery) this.sendKept()
  }

  async flushAudio(): Promise<void> {
    await this.settledRecovery()
    if (this.isManaged) return this.finishSession()
    const isManual = this.profile === 'openai-transcription-manual'
    // So little audio is not committed: at 16,000 samples a second, 2,560 bytes are 1,280 samples
    // or 80 ms, below the 100 needed.
    if (isManual && this.bufferedMs < MIN_COMMIT_AUDIO_MS) {
      this.bufferedMs = 0
      return
    }
    if (!this.send(isManual ? commitMessage() : finishMessage())) return
    if (isManual) this.commits += 1
    else this.finishRequested = true
    this.bufferedMs = 0
    // Running out of time is no error here, unlike in `finishSession`; the text so far stands.
    await this.waitForFlush(DEFAULT_FLUSH_TIMEOUT_MS)
  }

  private async finishSession(): Promise<void> {
    if (this.stopped || this.sessionFinished) return
    const interrupted = () => new VoiceError('connectionInterrupted', { isFinal: false })
    if (!this.sessionReady) throw interrupted()
    // A second call does not ask again but waits for the same end.
    if (!this.finishRequested) {
      this.finishRequested = true
      if (!this.send(finishMessage())) throw interrupted()
    }
    const isInTime = await this.waitForFlush(SESSION_FINISH_FLUSH_TIMEOUT_MS)
    if (this.sessionFinished || this.stopped) return
    // Woken without `finished`, by a lost connection or a failure of the service. Only when the
    // time ran out is the service called silent and the provider stopped.
    if (isInTime) throw interrupted()
    await this.stop()
    throw new VoiceError('serviceSilent')
  }

  /** False when the time is over. */
  private waitForFlush(defaultMs: number): Promise<boolean> {
    return new Promise((resolve) => {
      const timer = this.clock.setTimeout(() => resolve(false), this.options.flushTimeoutMs ?? defaultMs)
      this.flushes.push(() => {
        this.clock.clearTimeout(timer)
        resolve(true)
      })
    })
  }
  private endFlushes(): void {
    // Empties the list before calling, so that each waiting flush is woken once.
    for (const end of this.flushes.splice(0)) end()
  }

  private async settledRecovery(): Promise<void> {
    if (!this.recovery) return
    const timeout = new Promise<void>((resolve) => void this.clock.setTimeout(resolve, RECOVERY_WAIT_MS))
    // A recovery that fails or takes longer than three seconds does not hold up the caller, who
    // then goes by the state it finds.
    await Promise.race([this.recovery.catch(() => undefined), timeout])
  }

  async stop(): Promise<void> {
    // Comes first: a connection lost from here on is not reported by `onLost`, a connect under way
    // gives up, and `disconnected` is told at the end.
    this.stopped = true
    this.endFlushes()
    this.kept.clear()
    this.forgetConnection()
    await this.settledRecovery()
    this.emit('disconnected')
  }

  recover = (): Promise<void> => {
    if (this.stopped) return Promise.resolve()
    // Calls during a recovery share the one that is running.
    this.recovery ??= this.sayAgain().finally(() => {
      this.recovery = null
      // What was said while the rest was being repeated.
      if (this.sessionReady) this.sendKept()
    })
    return this.recovery
  }

  private async sayAgain(): Promise<void> {
    // Sentences without a final text are dropped because their audio is sent again and would
    // otherwise appear twice.
    this.transcript.dropUnfinished()
    // Marks the kept chunks as unsent and takes away their sentence ids, which belong to the old
    // connection.
    this.kept.forgetConnection()
    this.endFlushes()
    this.forgetConnection()
    await this.connect()
    // The new connection may be lost while the kept audio goes out; the recovery then fails, and
    // the audio stays kept for another.
    if (!this.stopped && !this.sendKept()) throw new VoiceError('connectionInterrupted', { isFinal: false })
  }
}
