import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { prewarmMobileRealtimeAudio } from './capture/capture'
import type { MobileAsrProvider } from './recognition/asr-provider'
import { createMobileAsrProvider } from './recognition/create-asr-provider'
import { createMobileZephynVoiceCredential, type MobileVoiceCredential } from './service/voice-credential'
import { isMobileVoiceRateLimited } from './service/voice-errors'
import { MobileZephynVoiceRunContext, type VoiceAccount } from './service/voice-run-context'

export const MOBILE_VOICE_PREWARM_TTL_MS = 15_000

export interface VoicePrewarm {
  credential: MobileVoiceCredential
  voiceContext: MobileZephynVoiceRunContext
  asr: MobileAsrProvider
}

let pending: { deviceId: string; createdAt: number; made: VoicePrewarm; timer: Timer } | null = null

/** The user is about to speak: recognition connects meanwhile. One that is not used ends by itself. */
export function prewarmMobileVoiceStart(deviceId: string, account: VoiceAccount, clock: Clock = systemClock): void {
  prewarmMobileRealtimeAudio()
  if (pending?.deviceId === deviceId && clock.monotonic() - pending.createdAt < MOBILE_VOICE_PREWARM_TTL_MS) return
  discardPendingPrewarm()
  try {
    const credential = createMobileZephynVoiceCredential(deviceId)
    const voiceContext = new MobileZephynVoiceRunContext(account, credential.settings.language)
    const connectionProvider = voiceContext.createAsrConnection
    const made = {
      credential,
      voiceContext,
      asr: startedAhead(createMobileAsrProvider({ credential, connectionProvider })),
    }
    const timer = clock.setTimeout(() => {
      if (pending?.made === made) discardPendingPrewarm()
    }, MOBILE_VOICE_PREWARM_TTL_MS)
    pending = { deviceId, createdAt: clock.monotonic(), made, timer }
  } catch {
    // The dictation itself says what is wrong.
  }
}

export function takePrewarmedMobileVoiceAsr(deviceId: string, clock: Clock = systemClock): VoicePrewarm | null {
  const taken = pending
  if (taken?.deviceId !== deviceId || clock.monotonic() - taken.createdAt >= MOBILE_VOICE_PREWARM_TTL_MS) return null
  pending = null
  clock.clearTimeout(taken.timer)
  return taken.made
}

export function discardPendingPrewarm(clock: Clock = systemClock): void {
  const dropped = pending
  pending = null
  clock.clearTimeout(dropped?.timer)
  void dropped?.made.asr.stop().catch(() => undefined)
}

/** Its first start is the one that is under way already; should that have failed, it tries once more. */
function startedAhead(provider: MobileAsrProvider): MobileAsrProvider {
  let connectionLost = false
  provider.onEvent(({ type }) => {
    if (type === 'disconnected' || type === 'error') connectionLost = true
  })
  let early: Promise<void> | null = provider.start()
  early.catch(() => undefined)
  return {
    async start() {
      const begun = early
      early = null
      try {
        if (!begun) return await provider.start()
        await begun
      } catch (error) {
        if (!begun || isMobileVoiceRateLimited(error)) throw error
        connectionLost = true
      }
      if (connectionLost) await provider.start()
    },
    appendAudio: (chunk, trace) => provider.appendAudio(chunk, trace),
    flushAudio: () => provider.flushAudio(),
    stop: () => provider.stop(),
    get recover() {
      return provider.recover
    },
    dispose: async () => provider.dispose?.(),
    onEvent: (listener) => provider.onEvent(listener),
  }
}
