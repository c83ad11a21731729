/*
 * Starts recognition before the dictation asks for it and leaves the result with
 * `keepPrewarmedMobileVoice`, from where it can be taken once. What is left there is a wrapper
 * around the provider: its first `start` joins the attempt that is already running, and later ones
 * start the provider itself.
 */
import { type Clock, systemClock } from '@/lib/clock'
import { prewarmMobileRealtimeAudio } from './capture/capture'
import { discardPendingPrewarm, isMobileVoicePrewarmed, keepPrewarmedMobileVoice } from './prewarmed'
import type { MobileAsrProvider } from './recognition/asr-provider'
import { createMobileAsrProvider } from './recognition/create-asr-provider'
import { createMobileZephynVoiceCredential } from './service/voice-credential'
import { isMobileVoiceRateLimited } from './service/voice-errors'
import { MobileZephynVoiceRunContext, type VoiceAccount } from './service/voice-run-context'

/** The user is about to speak: recognition connects meanwhile. */
export function prewarmMobileVoiceStart(deviceId: string, account: VoiceAccount, clock: Clock = systemClock): void {
  prewarmMobileRealtimeAudio()
  if (isMobileVoicePrewarmed(deviceId, clock)) return
  // Reached when the pending one is for another computer or too old. It has to be stopped before
  // it is replaced, since its own timer ends it only while it is still the pending one.
  discardPendingPrewarm()
  try {
    const credential = createMobileZephynVoiceCredential(deviceId)
    const voiceContext = new MobileZephynVoiceRunContext(account, credential.settings.language)
    const connectionProvider = voiceContext.createAsrConnection
    const asr = startedAhead(createMobileAsrProvider({ credential, connectionProvider }))
    keepPrewarmedMobileVoice(deviceId, { credential, voiceContext, asr }, clock)
  } catch {
    // The dictation itself says what is wrong.
  }
}

/** Its first start is the one that is under way already; should that have failed, it tries once more. */
function startedAhead(provider: MobileAsrProvider): MobileAsrProvider {
  let connectionLost = false
  provider.onEvent(({ type }) => {
    if (type === 'disconnected' || type === 'error') connectionLost = true
  })
  let early: Promise<void> | null = provider.start()
  // Perhaps nobody waits for the early start, and its failure would then count as an unhandled
  // rejection. `start` still sees the failure through `begun`.
  early.catch(() => undefined)
  return {
    async start() {
      const begun = early
      early = null
      try {
        if (!begun) return await provider.start()
        await begun
      } catch (error) {
        // A rate limit would meet a second attempt too, so only other failures of the early start
        // lead to one.
        if (!begun || isMobileVoiceRateLimited(error)) throw error
        connectionLost = true
      }
      // Also reached when the early start succeeded but its connection was lost before the
      // dictation began.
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
