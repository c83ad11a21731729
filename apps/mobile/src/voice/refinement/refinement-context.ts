/*
 * Gathers what the model should know about one user and one dictation from three sources: the
 * credential's settings, the caller's options and the text around the dictation. Lists given as
 * options replace those of the settings, and surrounding fields go before both. The interface
 * language is settled first, because the source language is resolved with it.
 */
import type { DictionaryEntry } from '../dictionary/read-dictionary'
import { formatVoiceInputHistoryContext } from '../history/history-text'
import {
  currentMobileVoiceUiLanguage,
  type MobileVoiceCredential,
  resolveMobileVoiceRefinementSourceLanguage,
} from '../service/voice-credential'
import type { RefinementContext } from './dictation-refiner'

export interface RefinementContextOptions {
  /** Instead of those that come with the credential. */
  dictionaryEntries?: readonly DictionaryEntry[]
  /** Newest first. */
  localVoiceInputHistory?: readonly string[]
  /** What stands around the dictation. */
  refinementContext?: RefinementContext
  uiLanguage?: string
  sourceLanguage?: string
}

export function buildMobileVoiceRefinementContext(
  { settings }: Pick<MobileVoiceCredential, 'settings'>,
  options: RefinementContextOptions = {},
): RefinementContext {
  const { refinementContext: around = {} } = options
  // An empty list counts as given, so the settings are asked only when the option is missing.
  const entries = options.dictionaryEntries ?? settings.dictionaryEntries ?? []
  const history = options.localVoiceInputHistory ?? settings.voiceInputHistory ?? []
  const terms = entries.map(({ text }) => text.trim()).filter(Boolean)
  const uiLanguage = around.uiLanguage?.trim() || options.uiLanguage?.trim() || currentMobileVoiceUiLanguage()
  const spoken = around.sourceLanguage ?? options.sourceLanguage ?? settings.language
  // The spread overrides the fields above it, even with an undefined one that is set explicitly.
  // The two languages stand below it, so their resolved values remain.
  return {
    userRefinementInstructions: settings.refinementInstructions?.trim() || undefined,
    userDictionary: terms.map((term) => `- ${term}`).join('\n') || undefined,
    dictionaryAliasHints: entries.map(({ text, frequency, aliases }) => ({ term: text, frequency, aliases })),
    voiceInputHistory: formatVoiceInputHistoryContext(history.map((text) => ({ text }))) || undefined,
    ...around,
    uiLanguage,
    sourceLanguage: resolveMobileVoiceRefinementSourceLanguage(spoken, uiLanguage),
  }
}
