/*
 * Holds at most one prepared recognition, in `pending`. It leaves by being taken, discarded or
 * timed out, and whoever takes it has to stop it.
 */
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import type { MobileAsrProvider } from './recognition/asr-provider'
import type { MobileVoiceCredential } from './service/voice-credential'
import type { MobileZephynVoiceRunContext } from './service/voice-run-context'

export const MOBILE_VOICE_PREWARM_TTL_MS = 15_000

export interface VoicePrewarm {
  credential: MobileVoiceCredential
  voiceContext: MobileZephynVoiceRunContext
  asr: MobileAsrProvider
}

let pending: { deviceId: string; createdAt: number; made: VoicePrewarm; timer: Timer } | null = null

export const isMobileVoicePrewarmed = (deviceId: string, clock: Clock): boolean =>
  pending?.deviceId === deviceId && clock.monotonic() - pending.createdAt < MOBILE_VOICE_PREWARM_TTL_MS

/** One that is not used ends by itself. */
export function keepPrewarmedMobileVoice(deviceId: string, made: VoicePrewarm, clock: Clock): void {
  const timer = clock.setTimeout(() => {
    // Compares the object itself: the timer of one that was replaced must not end its successor.
    if (pending?.made === made) discardPendingPrewarm()
  }, MOBILE_VOICE_PREWARM_TTL_MS)
  pending = { deviceId, createdAt: clock.monotonic(), made, timer }
}

export function takePrewarmedMobileVoiceAsr(deviceId: string, clock: Clock = systemClock): VoicePrewarm | null {
  const taken = pending
  // At exactly 15,000 ms it is already too old. One that does not fit stays pending and is left to
  // its timer or to a discard.
  if (taken?.deviceId !== deviceId || clock.monotonic() - taken.createdAt >= MOBILE_VOICE_PREWARM_TTL_MS) return null
  pending = null
  clock.clearTimeout(taken.timer)
  return taken.made
}

export function discardPendingPrewarm(clock: Clock = systemClock): void {
  const dropped = pending
  pending = null
  clock.clearTimeout(dropped?.timer)
  // The caller does not wait for the stop, and a failure of it is ignored.
  void dropped?.made.asr.stop().catch(() => undefined)
}
