import { subscribeMobileAuthOwner } from '@/auth/auth-owner'
import { createStore, type ReadableStore } from '@/lib/store'
import { appState } from '@/platform/device/app-state'
import { speakerModels } from '@/platform/sound/speaker-models'
import { playHaptic } from '@/ui/play-haptic'
import { isMobileRealtimeAudioAvailable } from './capture/capture'
import { playMobileVoiceInputEndCue } from './capture/end-cue'
import { resolveMobileVoiceRecordingPermission } from './capture/recording-permission'
import { refreshMobileVoiceDictionary } from './dictionary/dictionary-cache'
import {
  recordMobileVoiceInputHistoryForHost,
  updateMobileVoiceInputHistoryEntryForHost,
} from './history/voice-history'
import { prewarmMobileVoiceStart } from './prewarm'
import { takePrewarmedMobileVoiceAsr } from './prewarmed'
import { createMobileVoiceControllerSession, type MobileVoiceControllerSession } from './run/dictation-session'
import type { TextSelection, VoiceTextTarget } from './run/voice-placing'
import type { VoiceRunState } from './run/voice-run'
import { createMobileZephynVoiceCredential } from './service/voice-credential'
import {
  mobileVoiceMicPermissionError,
  mobileVoiceRealtimeAudioUnavailableError,
  VoiceError,
  voiceErrorText,
} from './service/voice-errors'
import { MobileZephynVoiceRunContext, type VoiceAccount } from './service/voice-run-context'

/** A field that can be spoken into. */
export interface DictationField {
  /** The computer that the words are meant for; empty while there is none. */
  deviceId: string
  account: VoiceAccount | null
  target: VoiceTextTarget
  selection(): TextSelection | undefined
  /** The message that is being answered, for whoever polishes the text. */
  replyToMessage?(): string
  /** Asks a computer how it spells the words of its user. */
  readDictionary?(deviceId: string): Promise<unknown>
}

export interface DictationStatus {
  state: VoiceRunState
  /** Asked for, and the microphone is not open yet. */
  isStarting: boolean
  error: string | null
  /** A moment ago somebody else spoke, and was left out. */
  isFiltering: boolean
}

export interface Dictation {
  status: ReadableStore<DictationStatus>
  /** The user reaches for the microphone: what takes long begins now. */
  prepare(): void
  start(): Promise<void>
  /**
   * Closes the microphone. Completes once the last word stands in the field: true when all of them do. Without a
   * dictation there is nothing to wait for.
   */
  finish(): Promise<boolean>
  /** The user has turned to something else: nobody is listened to there, and what was said is still written down. */
  leave(): void
  /** Closes the microphone at once; what stands in the field stays. */
  cancel(): void
}

interface Run {
  permission: AbortController
  session: MobileVoiceControllerSession | null
  /** Let go before there was anything to stop. */
  stopPending: boolean
  finishing: Promise<boolean> | null
  end: () => void
}

/** There is one microphone: whoever begins ends what another field had begun. */
const current = createStore<{ cancel(): void } | null>(null)
/** Somebody is being listened to, or what they have said is still being written down. */
export const isDictating: ReadableStore<boolean> = {
  get: () => current.get() !== null,
  subscribe: current.subscribe,
}

const RESTING: DictationStatus = { state: 'idle', isStarting: false, error: null, isFiltering: false }
const SPEAKER_FILTER_NOTICE_MS = 4_000

export function createDictation(field: () => DictationField): Dictation {
  const status = createStore<DictationStatus>(RESTING)
  let run: Run | null = null
  let noticeTimer: ReturnType<typeof setTimeout> | undefined

  /** What stands around the words to come. */
  const surroundings = (selection: TextSelection | undefined) => {
    const draft = field().target.readCurrentDraft()
    const { start, end } = selection ?? { start: draft.length, end: draft.length }
    return {
      ...{ selectionBefore: draft.slice(0, start), selectedText: draft.slice(start, end) },
      ...{ selectionAfter: draft.slice(end), replyToMessage: field().replyToMessage?.() },
    }
  }
  const set = (change: Partial<DictationStatus>) => status.set((before) => ({ ...before, ...change }))
  const noticeOthers = (heardIn: Run) => {
    if (run !== heardIn) return
    clearTimeout(noticeTimer)
    noticeTimer = setTimeout(() => set({ isFiltering: false }), SPEAKER_FILTER_NOTICE_MS)
    set({ isFiltering: true })
  }
  const release = (ended: Run) => {
    ended.end()
    if (run === ended) run = null
    if (current.get() === dictation) current.set(null)
  }
  const failWith = (ended: Run, error: string) => {
    if (run !== ended) return
    release(ended)
    set({ state: 'error', isStarting: false, error })
  }

  function finishRun(ended: Run): Promise<boolean> {
    const { session } = ended
    if (!session) {
      ended.stopPending = true
      return Promise.resolve(false)
    }
    ended.finishing ??= (async () => {
      set({ state: 'submitting', isStarting: false, error: null })
      try {
        await session.stop()
        if (run !== ended) return false
        release(ended)
        set({ state: 'done' })
        return true
      } catch (error) {
        failWith(ended, error instanceof Error ? error.message : voiceErrorText(error))
        return false
      }
    })()
    return ended.finishing
  }

  const dictation: Dictation = {
    status,
    prepare() {
      const { deviceId, account } = field()
      if (run || !account || !deviceId || !isMobileRealtimeAudioAvailable()) return
      prewarmMobileVoiceStart(deviceId, account)
      prepareSpeakerFilter()
    },
    async start() {
      if (run) return
      const requestedAt = Date.now()
      const { deviceId, account, target, selection, readDictionary } = field()
      if (!account || !deviceId) {
        set({ state: 'error', error: new VoiceError('noComputer').message })
        return
      }
      if (!isMobileRealtimeAudioAvailable()) {
        set({ state: 'error', error: mobileVoiceRealtimeAudioUnavailableError() })
        return
      }
      current.get()?.cancel()
      current.set(dictation)
      const permission = new AbortController()
      const unsubscribeOwner = subscribeMobileAuthOwner(() => dictation.cancel())
      // Out of sight nobody is listened to; what was said is still written down.
      const unsubscribeApp = appState.subscribe(() => {
        if (appState.get() === 'background' && begun.session) void finishRun(begun)
      })
      const begun: Run = {
        ...{ permission, session: null, stopPending: false, finishing: null },
        end() {
          unsubscribeOwner()
          unsubscribeApp()
        },
      }
      run = begun
      set({ ...RESTING, isStarting: true })
      try {
        const outcome = await resolveMobileVoiceRecordingPermission(permission.signal)
        if (run !== begun) return
        if (outcome === 'denied') {
          failWith(begun, mobileVoiceMicPermissionError())
          return
        }
        if (outcome === 'cancelled') {
          release(begun)
          set({ isStarting: false })
          return
        }
        if (readDictionary) void refreshMobileVoiceDictionary(deviceId, () => readDictionary(deviceId))
        const ready = takePrewarmedMobileVoiceAsr(deviceId)
        const credential = ready?.credential ?? createMobileZephynVoiceCredential(deviceId)
        const context = ready?.voiceContext ?? new MobileZephynVoiceRunContext(account, credential.settings.language)
        const initialSelection = selection()
        begun.session = createMobileVoiceControllerSession({
          ...{ credential, requestedAt, target },
          ...(ready && { asr: ready.asr }),
          audioGate: openGate(() => noticeOthers(begun)),
          ...(credential.settings.playInteractionSound && { onReadyForEndCue: playMobileVoiceInputEndCue }),
          recordHistory: (text) => recordMobileVoiceInputHistoryForHost(deviceId, text),
          updateHistoryEntry: (id, text) => updateMobileVoiceInputHistoryEntryForHost(deviceId, id, text),
          connectionProvider: context.createAsrConnection,
          refinement: {
            refinerTargetProvider: context.createRefinerTarget,
            refineRequestBudget: context.refineRequestBudget,
            warmRefiner: context.warmRefiner,
            refinementContext: surroundings(initialSelection),
          },
          initialSelection,
          onStateChanged(state) {
            if (run !== begun) return
            if (state === 'refining') set({ state })
            if (begun.finishing) return
            if (state === 'listening') {
              playHaptic('commit')
              set({ state, isStarting: false })
              // Let go while the microphone was opening: what it has heard since is little, and the user's.
              if (begun.stopPending) void finishRun(begun)
            }
          },
          onError: (message) => failWith(begun, message),
        })
        await begun.session.start()
      } catch (error) {
        failWith(begun, voiceErrorText(error))
      }
    },
    async finish() {
      return run ? finishRun(run) : true
    },
    leave() {
      if (run?.session) void finishRun(run)
      else dictation.cancel()
    },
    cancel() {
      const ended = run
      if (!ended) return
      release(ended)
      ended.permission.abort()
      set(RESTING)
      void ended.session?.cancel().catch(() => undefined)
    },
  }
  return dictation
}

/** The filter's code is read only where it can work. */
const speakerFilter = () => (speakerModels.isAvailable() ? import('./speaker/speaker-filter') : null)

/** Its models take seconds to load on a slow device: where it is on, that should be over before somebody speaks. */
export function prepareSpeakerFilter(): void {
  void speakerFilter()
    ?.then(({ prepareMobileSpeakerGate }) => prepareMobileSpeakerGate())
    .catch(() => undefined)
}

/** Should the filter fail, everybody may speak. */
async function openGate(onFiltered: () => void) {
  return (await speakerFilter())?.createMobileSpeakerGate(onFiltered) ?? null
}
