/*
 * Starts the candidates in their order and keeps the first whose start succeeds; from then on
 * audio, flushes and events go through that one alone. A candidate is created only when its turn
 * comes. `stopped` is checked around each attempt, so that a stop during the search ends it.
 */
import { classifyMobileVoiceFailure } from '../service/voice-errors'
import { logMobileVoice } from '../service/voice-log'
import type { AsrEvent, AudioTrace, MobileAsrProvider } from './asr-provider'

export interface AsrProviderCandidate {
  provider: string
  create(): MobileAsrProvider
}

const STOPPED = 'Mobile ASR fallback provider stopped.'

/** Tries one service after the other until one works. */
export class MobileFallbackAsrProvider implements MobileAsrProvider {
  private readonly candidates: readonly AsrProviderCandidate[]
  private readonly endsSearch: (error: unknown) => boolean
  private readonly listeners: ((event: AsrEvent) => void)[] = []
  /**
   * The candidate whose start is under way. `stop` and `dispose` have to reach it as well as the
   * chosen one.
   */
  private pending: MobileAsrProvider | null = null
  private active: MobileAsrProvider | null = null
  private stopped = false
  activeProviderKind = ''
  recover?: () => Promise<void>

  constructor(candidates: readonly AsrProviderCandidate[], endsSearch: (error: unknown) => boolean) {
    if (candidates.length === 0) throw new Error('Mobile ASR fallback requires at least one candidate.')
    this.candidates = candidates
    this.endsSearch = endsSearch
  }

  onEvent(listener: (event: AsrEvent) => void): void {
    this.listeners.push(listener)
  }

  async start(): Promise<void> {
    this.stopped = false
    let last: unknown
    for (const [at, candidate] of this.candidates.entries()) {
      if (this.stopped) throw new Error(STOPPED)
      const provider = candidate.create()
      const attempt = at + 1
      this.pending = provider
      provider.onEvent((event) => {
        // What a candidate reports during its own start is not passed on, since it is chosen only
        // afterwards; its `connected` at that time stays unheard.
        if (this.active === provider) for (const listener of this.listeners) listener(event)
      })
      try {
        await provider.start()
      } catch (error) {
        if (this.pending === provider) this.pending = null
        last = error
        await provider.dispose?.().catch(() => undefined)
        if (this.stopped) throw error
        const rateLimited = this.endsSearch(error)
        logMobileVoice('warn', 'asr candidate failed', {
          ...{ provider: candidate.provider, attempt, totalCandidates: this.candidates.length, rateLimited },
          reason: classifyMobileVoiceFailure(error),
        })
        // With A, B and C, where A fails by the network and B by a rate limit, C is not tried and
        // the error of B is thrown.
        if (rateLimited) throw error
        continue
      }
      if (this.pending === provider) this.pending = null
      // The start succeeded although a stop came meanwhile. The provider is stopped here, for it
      // never becomes `active` and no later call would reach it.
      if (this.stopped) {
        await provider.stop().catch(() => undefined)
        throw new Error(STOPPED)
      }
      this.active = provider
      this.activeProviderKind = candidate.provider
      // Set only now, because only the chosen provider tells whether it can recover.
      this.recover = provider.recover && (() => provider.recover?.() ?? Promise.resolve())
      logMobileVoice('info', 'asr provider selected', { provider: candidate.provider, attempt })
      return
    }
    throw last instanceof Error ? last : new Error('All mobile ASR providers failed to start.')
  }

  appendAudio(chunk: Uint8Array, trace?: AudioTrace): void {
    // Before a provider is chosen, chunks are dropped; a caller with earlier audio has to hold it,
    // as `BufferedAsrProvider` does.
    this.active?.appendAudio(chunk, trace)
  }
  async flushAudio(): Promise<void> {
    await this.active?.flushAudio()
  }
  async stop(): Promise<void> {
    this.stopped = true
    await Promise.all([this.pending?.stop(), this.active?.stop()])
  }
  async dispose(): Promise<void> {
    await this.stop()
    await Promise.all([this.pending?.dispose?.(), this.active?.dispose?.()])
  }
}
