/*
 * Joins the microphone, the recognition and a text field into one dictation. Chunks go from the
 * capture through takeChunk() to the controller, whose callbacks hand the drafts and the final
 * text to `placing` for the field. A polished text, where one is wanted, comes later, takes the
 * place of the spoken one and is passed on to the history entry. All of these steps look at the
 * shared `phase` to know what may still go through. start() comes first; stop() waits for the last
 * word, whereas cancel() lets nothing more into the field.
 */
import { errorMessage, WordedError } from '@/lib/coded-error'
import { createDeferred } from '@/lib/deferred'
import { MobileVoiceAudioLevels } from '../capture/audio-levels'
import { type RealtimeAudioChunk, type StopCapture, startMobileRealtimeAudio } from '../capture/capture'
import { hasPcmSound } from '../capture/sound-activity'
import type { MobileAsrProvider } from '../recognition/asr-provider'
import { BufferedAsrProvider } from '../recognition/buffered-asr-provider'
import { createMobileAsrProvider } from '../recognition/create-asr-provider'
import { keepTrying } from '../recognition/keep-trying'
import type { RunRefinerOptions } from '../refinement/run-refiner'
import { type MobileVoiceCredential, redactMobileVoiceCredentialText } from '../service/voice-credential'
import { classifyMobileVoiceFailure, isFinalVoiceFailure, VoiceError, voiceErrorText } from '../service/voice-errors'
import { logMobileVoice, shortRunId } from '../service/voice-log'
import type { AsrConnection } from '../service/voice-run-context'
import { type AudioGate, MobilePendingAudioGate } from './audio-gate'
import type { RefinementOptions } from './run-refinement'
import { VoiceInputController } from './voice-input-controller'
import { type TextSelection, VoicePlacing, type VoiceTextTarget } from './voice-placing'
import type { VoiceRunState } from './voice-run'
import { VoiceTimelineLogger } from './voice-timeline'

export interface DictationSessionOptions {
  credential: MobileVoiceCredential
  connectionProvider: (provider: string) => Promise<AsrConnection>
  audioGate?: Promise<AudioGate | null>
  requestedAt?: number
  /** Recognition that was connected ahead of time. */
  asr?: MobileAsrProvider
  target: VoiceTextTarget
  initialSelection?: TextSelection
  onStateChanged(state: VoiceRunState): void
  onError(message: string): void
  /** The microphone is closed: a sound disturbs nothing any more. */
  onReadyForEndCue?(): void
  /** Gives the entry's id, so that a polished text can take its place. */
  recordHistory?(text: string): Promise<string | null>
  updateHistoryEntry?(id: string, text: string): Promise<void>
  /** The way to the language model; used where the credential asks for it. */
  refinement?: Omit<RunRefinerOptions, 'credential'> & Pick<RefinementOptions, 'refineRequestBudget'>
  onRefinementApplied?(insertion: RefinedInsertion): void
}

/** A polished text and what it was made of. */
export interface RefinedInsertion extends TextSelection {
  /** All of the field. */
  draft: string
  refinedText: string
  rawTranscriptText: string
}

export interface MobileVoiceControllerSession {
  /** Completes when recognition is ready; the microphone is open long before. */
  start(): Promise<void>
  /** Completes with the whole text of the field, once the last word stands in it. */
  stop(): Promise<string>
  cancel(): Promise<void>
}

/** A network that is just coming back is worth another attempt before anybody is told. */
const START_PATIENCE_MS = 8_000

/** One dictation: microphone, recognition and the field that the words go into. */
export function createMobileVoiceControllerSession(options: DictationSessionOptions): MobileVoiceControllerSession {
  const { credential, target } = options
  const sampleRate = credential.asr.pcmSampleRate ?? 16_000
  const requestedAt = options.requestedAt ?? Date.now()
  // Goes from running to stopping, and from either to failed or cancelled. After those two no
  // chunk is taken, and fail() does nothing.
  let phase: 'running' | 'stopping' | 'cancelled' | 'failed' = 'running'
  let captureFlowing = false
  // The controller was listening before the first chunk came; the owner is told once sound really
  // flows.
  let listeningDeferred = false
  let heardSound = false
  const audioLevels = new MobileVoiceAudioLevels()
  let stopCapture: StopCapture | null = null
  let failure: string | null = null
  let submitted = ''
  // Kept as a promise because the polished text may be there before the entry has its id. Null
  // means there is no entry to update.
  let historyEntry: Promise<string | null> = Promise.resolve(null)
  // Resolves at `done` or `error`, the two states that end a refinement stop() is waiting for.
  const ended = createDeferred<void>()

  const inner = options.asr ?? createMobileAsrProvider({ credential, connectionProvider: options.connectionProvider })
  const placing = new VoicePlacing(target, options.initialSelection)
  // A promise, so that loading the refiner holds up neither the microphone nor the recognition.
  // Whoever uses it awaits it.
  const refiner = credential.settings.refinementEnabled && options.refinement ? openRefiner(options) : null
  const controller = new VoiceInputController({
    asr: new BufferedAsrProvider(startingPatiently(inner, () => phase === 'running' || phase === 'stopping')),
    logger: new VoiceTimelineLogger(),
    ...(options.audioGate && { audioGate: new MobilePendingAudioGate(options.audioGate) }),
    retryEmptyTranscript: true,
    ...(refiner && {
      refinement: {
        refineRequestBudget: options.refinement?.refineRequestBudget,
        refiner: { refine: async (request) => (await refiner).refine(request) },
        isRangeUserTouched: () => placing.userTouched,
        // After cancel() the answer is refused by returning false, so it isn't recorded as
        // applied.
        applyRefinement: (_, refinedText) => phase !== 'cancelled' && polish(refinedText),
      },
    }),
    isFinalFailure: isFinalVoiceFailure,
    recoveryErrorMessage: (error) => voiceErrorText(error, 'connection_interrupted'),
    callbacks: {
      onStateChanged(state) {
        if (state === 'done' || state === 'error') ended.resolve()
        if (state === 'listening' && !captureFlowing) listeningDeferred = true
        else if (state !== 'error' || phase !== 'failed') options.onStateChanged(state)
      },
      onDraftChanged: (text) => placing.show(text),
      onSubmitted(text, { id }) {
        // When the text can't be placed, nothing goes to the history, and the controller gets no
        // range to refine.
        if (!placing.finish(text)) return undefined
        submitted = text
        record(text)
        return { id, userTouched: placing.userTouched }
      },
      onError: (message, code) => fail('asr', code ? voiceErrorText(null, code) : redact(message)),
    },
  })
  const redact = (text: string) => redactMobileVoiceCredentialText(text, credential)

  function record(text: string): void {
    try {
      // Without recordHistory the promise of null stays. A rejected one becomes null as well, and
      // the catch below takes a callback that throws at once: the history must not cost the user
      // the dictation.
      historyEntry = options.recordHistory?.(text).catch(() => null) ?? historyEntry
    } catch (error) {
      logMobileVoice('warn', 'record history failed', { reason: classifyMobileVoiceFailure(error) })
    }
  }

  // Returns whether the field has taken the text. If it hasn't, the history keeps the spoken text
  // too, so that both say the same.
  function polish(refinedText: string): boolean {
    const place = placing.refine(refinedText)
    if (!place) return false
    void historyEntry
      .then((id) => (id ? options.updateHistoryEntry?.(id, refinedText) : undefined))
      .catch(() => undefined)
    options.onRefinementApplied?.({
      ...{ draft: target.readCurrentDraft(), ...place, refinedText },
      rawTranscriptText: submitted,
    })
    return true
  }

  function takeChunk({ pcm16, trace, drained }: RealtimeAudioChunk): boolean {
    // While stopping, only chunks marked as drained still pass: sound that was recorded before the
    // microphone closed. Without them the last word could be cut off.
    if (phase === 'cancelled' || phase === 'failed' || (phase === 'stopping' && !drained)) return false
    heardSound ||= hasPcmSound(pcm16)
    audioLevels.append(pcm16, trace.sampleRate ?? sampleRate)
    // The first chunk of a running dictation proves that the microphone delivers, and releases a
    // `listening` that was held back. The controller may have moved on since, so its state is
    // looked at again.
    if (phase === 'running' && !captureFlowing) {
      captureFlowing = true
      logMobileVoice('debug', 'capture live', {
        runId: shortRunId(controller.id),
        elapsedMs: Date.now() - requestedAt,
      })
      if (listeningDeferred && controller.currentState === 'listening') options.onStateChanged('listening')
      listeningDeferred = false
    }
    controller.appendAudio(pcm16, trace)
    return true
  }

  async function closeMicrophone(): Promise<void> {
    // Taken out before the wait, so that a second caller finds null and the capture is stopped
    // once, even when stop(), cancel() and fail() overlap.
    const stop = stopCapture
    stopCapture = null
    await stop?.().catch(() => undefined)
  }

  /** The one way in which a run ends badly: told once, microphone off, text kept. */
  function fail(stage: 'microphone' | 'asr', message: string): void {
    if (phase === 'cancelled' || phase === 'failed') return
    // Set before anything is told or closed: whatever the steps below set off then finds the run
    // failed and doesn't report it again.
    phase = 'failed'
    failure = message
    const heard = { heardSound, ...audioLevels.summary() }
    logMobileVoice('warn', 'failed', { stage, reason: classifyMobileVoiceFailure(message), ...heard })
    placing.end()
    options.onStateChanged('error')
    options.onError(message)
    void closeMicrophone()
    void controller.cancel().catch(() => undefined)
  }

  return {
    async start() {
      // Begins before the microphone is opened, so both get ready side by side. The failure is
      // turned into a value because nobody awaits it until later; a bare rejection would count as
      // unhandled meanwhile.
      const recognition = controller.start().then(
        () => null,
        (error: unknown) => ({ error }),
      )
      logMobileVoice('info', 'start', {
        ...{ runId: shortRunId(controller.id), provider: credential.asr.provider, sampleRate },
        refinement: refiner !== null,
      })
      try {
        stopCapture = await startMobileRealtimeAudio({
          sampleRate,
          onChunk: takeChunk,
          onError: (error) => fail('microphone', voiceErrorText(error)),
        })
      } catch (error) {
        // A refused permission gets its own message, since the user can do something about it. The
        // error thrown next only tells the caller that start() didn't complete.
        fail('microphone', isRefusal(error) ? new VoiceError('microphoneRefused').message : voiceErrorText(error))
        throw new VoiceError('incomplete')
      }
      // Whoever ended the run meanwhile had no microphone to close yet.
      if (phase !== 'running') await closeMicrophone()
      const failed = await recognition
      // A recognition that failed is told through onError, and start() still completes; only a
      // microphone that won't open makes it reject. If the run has failed already, fail() ignores
      // this.
      if (failed && phase !== 'cancelled') fail('asr', voiceErrorText(failed.error))
      // Warming only saves time, so its failure is dropped; the real request will meet it again.
      if (!failed) void refiner?.then((made) => made.warm()).catch(() => undefined)
    },
    async stop() {
      // Comes before the microphone is closed, so that takeChunk() accepts the drained rest and
      // nothing newer. A run that has failed or was cancelled keeps its phase and gives no end
      // cue.
      if (phase === 'running') phase = 'stopping'
      await closeMicrophone()
      if (phase === 'stopping') options.onReadyForEndCue?.()
      await controller.stop()
      // The spoken text is in the field by now. The wait gives the polished one its chance, so
      // that the text returned below is the final one.
      if (controller.currentState === 'refining') await ended.promise
      placing.end()
      // Checked last, when everything is closed. After cancel() there is no failure, and the
      // field's text is returned as it stands.
      if (failure !== null) throw new Error(failure)
      return target.readCurrentDraft()
    },
    async cancel() {
      if (phase === 'cancelled') return
      // Set before the first wait, so that chunks and polished texts arriving during the clean-up
      // are turned away.
      phase = 'cancelled'
      placing.end()
      await closeMicrophone()
      await controller.cancel()
    },
  }
}

const isRefusal = (error: unknown): boolean =>
  error instanceof Error && /NotAllowed|permission/i.test(`${error.name} ${errorMessage(error)}`)

/**
 * Passes everything on to the provider except start(), which is tried again for up to
 * START_PATIENCE_MS. Failures that another attempt can't mend, and a run nobody wants any more,
 * end it sooner.
 */
function startingPatiently(provider: MobileAsrProvider, isWanted: () => boolean): MobileAsrProvider {
  return {
    async start() {
      try {
        await keepTrying(() => provider.start(), { forMs: START_PATIENCE_MS, isFinal: isFinalVoiceFailure, isWanted })
      } catch (error) {
        // Worded here, so that the controller gets a message fit for the user.
        throw new WordedError(voiceErrorText(error))
      }
    },
    appendAudio: (chunk, trace) => provider.appendAudio(chunk, trace),
    flushAudio: () => provider.flushAudio(),
    stop: () => provider.stop(),
    // A getter, so that each look finds what the provider offers at that moment and not what it
    // had when it was wrapped.
    get recover() {
      return provider.recover
    },
    dispose: async () => provider.dispose?.(),
    onEvent: (listener) => provider.onEvent(listener),
  }
}

/** The code of the refiner is read only by dictations that are refined. */
async function openRefiner({ credential, refinement }: DictationSessionOptions) {
  const { createRunRefiner } = await import('../refinement/run-refiner')
  if (!refinement) throw new Error('This dictation has no way to a refiner')
  return createRunRefiner({ credential, ...refinement })
}
