/*
 * Turns the user's corrections of a polished dictation into requests a dictionary can learn from.
 * A captured insertion is remembered by the text before and after it; each inspected draft is cut
 * along these two, and what lies between is the corrected wording. A difference waits on a timer
 * that every further draft restarts, and is submitted when the timer runs out or flush is called.
 * One insertion is tracked at a time, with at most one request waiting.
 */
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import type { RefinedInsertion } from '../run/dictation-session'

export const MOBILE_VOICE_DICTIONARY_LEARNING_TRACK_TIMEOUT_MS = 15_000
const MAX_CONTEXT_CHARS = 600

/** What a dictionary can learn a word from. */
export interface DictionaryLearningRequest {
  source: 'mobile'
  rawTranscriptText: string
  beforeText: string
  afterText: string
  context: {
    uiLanguage?: string
    sourceLanguage?: string
    selectionBefore?: string
    selectionAfter?: string
  }
}
type TrackedInsertion = RefinedInsertion & { uiLanguage?: string; sourceLanguage?: string }

interface LearningTrackerOptions {
  submit(request: DictionaryLearningRequest): unknown
  timeoutMs?: number
  clock?: Clock
}

const collapsed = (text = ''): string => text.replace(/\s+/g, ' ').trim()

/** Watches how the user corrects the last polished dictation, and tells once they have left it alone for a while. */
export function createMobileVoiceDictionaryLearningTracker(options: LearningTrackerOptions) {
  const { submit, timeoutMs = MOBILE_VOICE_DICTIONARY_LEARNING_TRACK_TIMEOUT_MS, clock = systemClock } = options
  let tracked: { insertion: TrackedInsertion; prefix: string; suffix: string } | null = null
  let pending: { request: DictionaryLearningRequest; timer: Timer } | null = null

  const withdraw = () => {
    clock.clearTimeout(pending?.timer)
    pending = null
  }
  const dispose = () => {
    withdraw()
    tracked = null
  }
  // The request is taken out before dispose clears it. Tracking ends here, so one insertion leads
  // to one request at most.
  const flush = () => {
    if (!pending) return
    const { request } = pending
    dispose()
    // Started inside a promise, so that a submit that throws at once is swallowed just like one
    // that rejects.
    Promise.resolve()
      .then(() => submit(request))
      .catch(() => undefined)
  }
  return {
    flush,
    dispose,
    // An insertion that is empty or does not stand in the draft at its range is ignored, and the
    // one before stays tracked.
    captureRefinedInsertion(insertion: TrackedInsertion): void {
      const { draft, start, end, refinedText, rawTranscriptText } = insertion
      const isPlaced = start >= 0 && start <= end && end <= draft.length
      if (!collapsed(refinedText) || !collapsed(rawTranscriptText) || !isPlaced) return
      if (collapsed(draft.slice(start, end)) !== collapsed(refinedText)) return
      dispose()
      tracked = { insertion, prefix: draft.slice(0, start), suffix: draft.slice(end) }
    },
    inspectDraft(draft: string): void {
      if (!tracked) return
      const { insertion, prefix, suffix } = tracked
      // The length keeps prefix and suffix from sharing characters: with "a b" before and "b"
      // behind, the draft "a b" fits both but is shorter than 4. With "Hello " and "!", the draft
      // "Hello Fubar!" gives "Fubar".
      const isRelated =
        draft.length >= prefix.length + suffix.length && draft.startsWith(prefix) && draft.endsWith(suffix)
      const afterText = isRelated ? collapsed(draft.slice(prefix.length, draft.length - suffix.length)) : ''
      // Text changed outside the insertion, or nothing left of it, ends the tracking for good:
      // undoing that edit does not bring it back.
      if (!afterText) {
        dispose()
        return
      }
      // Before the comparison, so that putting the old wording back also takes back a correction
      // still waiting.
      withdraw()
      const beforeText = collapsed(insertion.refinedText)
      if (afterText === beforeText) return
      // Of long surroundings the 600 characters nearest to the insertion are kept. Fields that end
      // up empty are left out of the request.
      const context = {
        uiLanguage: insertion.uiLanguage?.trim(),
        sourceLanguage: insertion.sourceLanguage?.trim(),
        selectionBefore: prefix.trim().slice(-MAX_CONTEXT_CHARS),
        selectionAfter: suffix.trim().slice(0, MAX_CONTEXT_CHARS),
      }
      const request: DictionaryLearningRequest = {
        ...{ source: 'mobile', rawTranscriptText: collapsed(insertion.rawTranscriptText), beforeText, afterText },
        context: Object.fromEntries(Object.entries(context).filter(([, text]) => text)),
      }
      pending = { request, timer: clock.setTimeout(flush, timeoutMs) }
    },
  }
}
