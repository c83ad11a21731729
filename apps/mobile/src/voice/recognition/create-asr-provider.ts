/*
 * Turns a voice credential into a provider. The credential gives a chain of entries, and each
 * entry's mode and protocol profile decide the class. A single entry is built at once; several go
 * to `MobileFallbackAsrProvider`, which builds each one only when its turn comes.
 */
import type { AsrEntry, MobileVoiceCredential } from '../service/voice-credential'
import { isMobileVoiceRateLimited, VoiceError } from '../service/voice-errors'
import type { MobileAsrProvider } from './asr-provider'
import { MobileFallbackAsrProvider } from './fallback-asr-provider'
import { type AsrProviderOptions, MobileRealtimeAsrProvider } from './realtime-asr-provider'
import { MobileVolcengineSaucAsrProvider } from './volcengine/sauc-provider'

export function mobileAsrCredentialChain({ asr, asrProviderChain }: MobileVoiceCredential): AsrEntry[] {
  const chain = asrProviderChain && asrProviderChain.length > 0 ? asrProviderChain : [asr]
  // Keeps the first entry of each provider name: of A, B, A the last has index 2, but A is first
  // found at 0, so A, B remain.
  return chain.filter(({ provider }, at) => chain.findIndex((other) => other.provider === provider) === at)
}

function createFor(entry: AsrEntry, options: AsrProviderOptions): MobileAsrProvider {
  // The providers read their settings from `credential.asr`, so each gets a copy in which that is
  // its own entry.
  const credential = { ...options.credential, asr: entry }
  if (entry.mode === 'realtime-websocket') return new MobileRealtimeAsrProvider({ ...options, credential })
  const isVolcengine =
    entry.mode === 'provider-native-websocket' && entry.protocolProfile === 'volcengine-sauc-duration'
  if (isVolcengine) return new MobileVolcengineSaucAsrProvider({ ...options, credential })
  throw new VoiceError('serviceUnavailable')
}

/** Recognition by the service that the credential names, or by the first of several that answers. */
export function createMobileAsrProvider(options: AsrProviderOptions): MobileAsrProvider {
  const chain = mobileAsrCredentialChain(options.credential)
  const [only = options.credential.asr] = chain
  if (chain.length < 2) return createFor(only, options)
  return new MobileFallbackAsrProvider(
    chain.map((entry) => ({ provider: entry.provider, create: () => createFor(entry, options) })),
    isMobileVoiceRateLimited,
  )
}
