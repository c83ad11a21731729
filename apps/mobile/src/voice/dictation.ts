import { subscribeMobileAuthOwner } from '@/auth/auth-owner'
import { createStore, type ReadableStore } from '@/lib/store'
import { appState } from '@/platform/device/app-state'
import { speakerModels } from '@/platform/device/speaker-models'
import { playHaptic } from '@/ui/play-haptic'
import { isMobileRealtimeAudioAvailable } from './capture/capture'
import { playMobileVoiceInputEndCue } from './capture/end-cue'
import { resolveMobileVoiceRecordingPermission } from './capture/recording-permission'
import { recordMobileVoiceInputHistoryForHost } from './history/voice-history'
import { prewarmMobileVoiceStart, takePrewarmedMobileVoiceAsr } from './prewarm'
import { createMobileVoiceControllerSession, type MobileVoiceControllerSession } from './run/dictation-session'
import type { VoiceRunState } from './run/voice-input-controller'
import type { TextSelection, VoiceTextTarget } from './run/voice-placing'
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
let current: { cancel(): void } | null = null

const RESTING: DictationStatus = { state: 'idle', isStarting: false, error: null, isFiltering: false }
const FILTER_NOTICE_MS = 4_000

export function createDictation(field: () => DictationField): Dictation {
  const status = createStore<DictationStatus>(RESTING)
  let run: Run | null = null
  let noticeTimer: ReturnType<typeof setTimeout> | undefined

  const set = (change: Partial<DictationStatus>) => status.set((before) => ({ ...before, ...change }))
  const noticeOthers = (heardIn: Run) => {
    if (run !== heardIn) return
    clearTimeout(noticeTimer)
    noticeTimer = setTimeout(() => set({ isFiltering: false }), FILTER_NOTICE_MS)
    set({ isFiltering: true })
  }
  const leave = (ended: Run) => {
    ended.end()
    if (run === ended) run = null
    if (current === dictation) current = null
  }
  const failWith = (ended: Run, error: string) => {
    if (run !== ended) return
    leave(ended)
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
        leave(ended)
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
      if (!run && account && deviceId && isMobileRealtimeAudioAvailable()) prewarmMobileVoiceStart(deviceId, account)
    },
    async start() {
      if (run) return
      const requestedAt = Date.now()
      const { deviceId, account, target, selection } = field()
      if (!account || !deviceId) {
        set({ state: 'error', error: new VoiceError('noComputer').message })
        return
      }
      if (!isMobileRealtimeAudioAvailable()) {
        set({ state: 'error', error: mobileVoiceRealtimeAudioUnavailableError() })
        return
      }
      current?.cancel()
      current = dictation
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
          leave(begun)
          set({ isStarting: false })
          return
        }
        const ready = takePrewarmedMobileVoiceAsr(deviceId)
        const credential = ready?.credential ?? createMobileZephynVoiceCredential(deviceId)
        const context = ready?.voiceContext ?? new MobileZephynVoiceRunContext(account, credential.settings.language)
        begun.session = createMobileVoiceControllerSession({
          ...{ credential, requestedAt, target },
          ...(ready && { asr: ready.asr }),
          audioGate: openGate(() => noticeOthers(begun)),
          ...(credential.settings.playInteractionSound && { onReadyForEndCue: playMobileVoiceInputEndCue }),
          recordHistory: (text) => recordMobileVoiceInputHistoryForHost(deviceId, text),
          connectionProvider: context.createAsrConnection,
          initialSelection: selection(),
          onStateChanged(state) {
            if (run !== begun || begun.finishing) return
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
    cancel() {
      const ended = run
      if (!ended) return
      leave(ended)
      ended.permission.abort()
      set(RESTING)
      void ended.session?.cancel().catch(() => undefined)
    },
  }
  return dictation
}

/** The filter's code is read only where it can work. Should it fail, everybody may speak. */
async function openGate(onFiltered: () => void) {
  if (!speakerModels.isAvailable()) return null
  const { createMobileSpeakerGate } = await import('./speaker/speaker-filter')
  return createMobileSpeakerGate(onFiltered)
}
