/*
 * Wires up the refiner for one dictation: credential, token source, history and dictionary.
 * Loading starts at once but is not awaited, so refining never waits for it; the context is built
 * at each request from what has arrived by then. Warming up goes through the same refiner, so that
 * it can prepare the cache entry the real request will use.
 */
import { hydrateMobileVoiceDictionary, readCachedMobileVoiceDictionary } from '../dictionary/dictionary-cache'
import { getMobileVoiceInputHistoryForHost } from '../history/voice-history'
import type { Refiner } from '../run/run-refinement'
import { type MobileVoiceCredential, ZEPHYN_MANAGED_REFINER_PROVIDER } from '../service/voice-credential'
import { classifyMobileVoiceFailure } from '../service/voice-errors'
import { logMobileVoice } from '../service/voice-log'
import { MobileLiteLlmTextModelClient, makeMobileRefinerPromptCacheKey, type RefinerTarget } from './chat-completion'
import { DictationRefiner, REFINEMENT_SCHEMA, type RefinementContext } from './dictation-refiner'
import { buildMobileVoiceRefinementContext } from './refinement-context'

export interface RunRefinerOptions {
  credential: MobileVoiceCredential
  refinerTargetProvider(provider: string, options: { refreshAccessToken: boolean }): Promise<RefinerTarget>
  warmRefiner(request: { system: string; user: unknown; promptCacheKey: string }): Promise<void>
  refinementContext?: RefinementContext
}

const model = ZEPHYN_MANAGED_REFINER_PROVIDER

/** The refiner of one dictation, with what this computer's user has dictated before and how their words are spelt. */
export function createRunRefiner(options: RunRefinerOptions): Refiner & { warm(): void } {
  const { credential, refinerTargetProvider, refinementContext, warmRefiner } = options
  const { hostDeviceId } = credential
  // Stays undefined until the history is read, and also if that fails; the credential's history is
  // used in the meantime.
  let localVoiceInputHistory: readonly string[] | undefined
  void getMobileVoiceInputHistoryForHost(hostDeviceId).then(
    (texts) => {
      localVoiceInputHistory = texts
    },
    () => undefined,
  )
  void hydrateMobileVoiceDictionary(hostDeviceId)
  const refiner = new DictationRefiner({
    model,
    client: new MobileLiteLlmTextModelClient((target) => refinerTargetProvider(model, target)),
    promptCacheScope: hostDeviceId,
    // Must remain a function: a context built here once would miss history and dictionary entries
    // that arrive later.
    contextProvider: () =>
      buildMobileVoiceRefinementContext(credential, {
        dictionaryEntries: readCachedMobileVoiceDictionary(hostDeviceId)?.entries,
        ...{ localVoiceInputHistory, refinementContext },
      }),
  })
  return {
    refine: (request) => refiner.refine(request),
    warm() {
      const { system, promptVersion, user } = refiner.buildWarmupRequest()
      // Model, schema, version, system prompt and scope must be those that requestJson uses, or
      // the warmup fills an entry that the dictation never meets.
      const promptCacheKey = makeMobileRefinerPromptCacheKey({
        ...{ model, schemaName: REFINEMENT_SCHEMA, promptVersion, system, scope: hostDeviceId },
      })
      // The user part is wrapped as in requestJson. A failure is logged and goes no further, since
      // the dictation works without a warm cache.
      warmRefiner({ system, user: { schemaName: REFINEMENT_SCHEMA, input: user }, promptCacheKey }).then(
        () => logMobileVoice('debug', 'refiner prompt cache warmed'),
        (error) =>
          logMobileVoice('warn', 'refiner warmup failed (non-fatal)', { reason: classifyMobileVoiceFailure(error) }),
      )
    },
  }
}
