/*
 * Sends a dictation with its context to a language model and decides whether the answer may
 * replace the dictated text. An answer passes through a fixed order of checks: empty, unchanged,
 * too far from the original. These outcomes are returned as results with a reason, while a failed
 * request throws. The warmup request is built by the same payload method as a real one, so that
 * both begin alike.
 */
import { type Clock, systemClock } from '@/lib/clock'
import { asRecord, readText } from '@/lib/read-record'
import { VOICE_INPUT_HISTORY_HEADER } from '../history/history-text'
import type { RefinementResult, RefineRequest, Refiner } from '../run/run-refinement'
import type { MobileLiteLlmTextModelClient } from './chat-completion'
import { buildUserDictionaryMatches, type DictionaryAliasHint } from './dictionary-matches'
import { REFINEMENT_PROMPT, REFINEMENT_PROMPT_VERSION, straysTooFar } from './refinement-prompt'
import { takeRefinementContextHead, takeRefinementContextTail, truncateRefinementReply } from './refinement-text'

export const REFINEMENT_SCHEMA = 'dictation_refinement'

/** What the model should know when it reads a dictation. */
export interface RefinementContext {
  uiLanguage?: string
  sourceLanguage?: string
  userRefinementInstructions?: string
  /** One word a line. */
  userDictionary?: string
  voiceInputHistory?: string
  selectionBefore?: string
  selectedText?: string
  selectionAfter?: string
  replyToMessage?: string
  dictionaryAliasHints?: readonly DictionaryAliasHint[]
}

export interface DictationRefinerOptions {
  client: Pick<MobileLiteLlmTextModelClient, 'requestJson'>
  model: string
  /**
   * Asked anew for each payload, so it may return more as data finishes loading.
   */
  contextProvider?: () => RefinementContext
  /** Oldest first; used when the context has no history. */
  historyProvider?: () => readonly string[]
  promptCacheScope?: string
  systemPrompt?: string
  promptVersion?: string
  clock?: Clock
}

const MAX_INSTRUCTION_CHARS = 2_000
const MAX_DICTIONARY_CHARS = 8_000

/**
 * Takes out line breaks as well, unlike tidyLines, which keeps the lines apart.
 */
const collapsed = (text: string | undefined): string => (text ?? '').replace(/\s+/g, ' ').trim()
const tidyLines = (text: string): string[] =>
  text.split(/\r\n?|\n/).map((line) => line.replace(/[ \t\f\v]+/g, ' ').trim())
const filledLines = (text: string | undefined): string =>
  tidyLines(text ?? '')
    .filter(Boolean)
    .join('\n')

/** With single blanks, and at most one empty line in a row. */
const tidy = (text: string): string =>
  tidyLines(text)
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
/**
 * Differences in blanks alone do not count: "a  b" equals "a b". A line break in place of a blank
 * does.
 */
export const sameNormalized = (a: string, b: string): boolean => tidy(a) === tidy(b)

/** Lets a language model tidy up what was dictated, and judges its answer. */
export class DictationRefiner implements Refiner {
  private readonly options: DictationRefinerOptions
  private readonly system: string
  private readonly promptVersion: string

  constructor(options: DictationRefinerOptions) {
    this.options = options
    this.system = options.systemPrompt ?? REFINEMENT_PROMPT
    this.promptVersion = options.promptVersion ?? REFINEMENT_PROMPT_VERSION
  }

  async refine({ text, segmentIds, onPartial }: RefineRequest): Promise<RefinementResult> {
    const { client, model, promptCacheScope, clock = systemClock } = this.options
    const begun = clock.monotonic()
    const basedOnText = collapsed(text)
    // A function, so that the elapsed time is taken when a result is returned and not when the
    // work begins.
    const about = () => ({ sourceSegmentIds: segmentIds, basedOnText, elapsedMs: clock.monotonic() - begun })
    // Returns before the model is asked, so silence costs no request.
    if (!basedOnText) return { accepted: false, rejectionReason: 'empty_input', ...about() }
    const answer = await client.requestJson({
      ...{ model, schemaName: REFINEMENT_SCHEMA, system: this.system, promptCacheScope },
      ...{ user: this.payload(basedOnText), onTextSnapshot: onPartial },
    })
    const refinedText = tidy(readText(asRecord(answer)?.text) ?? '')
    const reject = (rejectionReason: string) => ({ accepted: false, rejectionReason, refinedText, ...about() }) as const
    if (!refinedText) return { accepted: false, rejectionReason: 'empty_output', ...about() }
    // Comes before the distance check, since an unchanged text needs no measuring.
    if (sameNormalized(refinedText, basedOnText)) return reject('no_change')
    // The distance is judged just for the built-in prompt; another prompt may ask for changes that
    // this measure would refuse.
    if (this.system === REFINEMENT_PROMPT && straysTooFar(basedOnText, refinedText)) return reject('diverged_too_far')
    return { accepted: true, refinedText, ...about() }
  }

  /** What fills the model's cache before the first dictation: all of a request but the dictation. */
  buildWarmupRequest() {
    // With an empty dictation no dictionary matches arise, and the message replied to is left out
    // here.
    const { dictationText, context, promptVersion } = this.payload('')
    // The keys stand in the same order as in payload(), with the dictation last. Written as JSON,
    // both requests then share their beginning up to the dictation, provided the context has not
    // changed in between.
    return { system: this.system, promptVersion, user: { promptVersion, context, dictationText } }
  }

  private payload(dictationText: string) {
    const given = this.options.contextProvider?.() ?? {}
    // An empty reply leaves its key out of the payload below.
    const replyToMessage = truncateRefinementReply(given.replyToMessage ?? '')
    const userDictionaryMatches = buildUserDictionaryMatches(dictationText, given.dictionaryAliasHints)
    // Limits differ by side: the text before the selection keeps its end, the text after it its
    // beginning, so what stands nearest to the dictation survives. The history from
    // historyProvider steps in only when the context brings none.
    const context = {
      uiLanguage: collapsed(given.uiLanguage),
      sourceLanguage: collapsed(given.sourceLanguage),
      userRefinementInstructions: collapsed(given.userRefinementInstructions).slice(0, MAX_INSTRUCTION_CHARS).trim(),
      userDictionary: filledLines(given.userDictionary).slice(0, MAX_DICTIONARY_CHARS).trim(),
      voiceInputHistory: filledLines(given.voiceInputHistory) || this.history(),
      selectionBefore: takeRefinementContextTail(given.selectionBefore ?? ''),
      selectedText: takeRefinementContextHead(given.selectedText ?? ''),
      selectionAfter: takeRefinementContextHead(given.selectionAfter ?? ''),
    }
    // What depends on the single dictation follows the context, which keeps the front part stable
    // between requests. Empty context fields are dropped, so the model sees no blank entries.
    return {
      promptVersion: this.promptVersion,
      context: Object.fromEntries(Object.entries(context).filter(([, text]) => text !== '')),
      dictationText,
      ...(replyToMessage && { replyToMessage }),
      ...(userDictionaryMatches && { userDictionaryMatches }),
    }
  }

  private history(): string {
    // Each text is brought onto one line, because a line stands for one entry in the list.
    const texts = (this.options.historyProvider?.() ?? []).map(collapsed).filter(Boolean)
    return texts.length > 0 ? [VOICE_INPUT_HISTORY_HEADER, ...texts.map((text) => `- ${text}`)].join('\n') : ''
  }
}
