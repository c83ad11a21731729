/*
 * Cuts quoted session messages to token budgets, using an estimate instead of a real tokenizer.
 * One step picks messages of a single session by their content alone; the other measures the
 * finished JSON of several references, in which keys, escapes and titles count too, and shortens
 * what is inside. Both keep the end of a message and put an ellipsis where its beginning was.
 */
import {
  MobileSessionReferenceError,
  type SessionReferenceContext,
  type SessionReferenceMessage,
} from './session-reference-types'

export const MAX_MOBILE_REFERENCE_TOKENS = 8_000
export const MAX_MOBILE_REFERENCE_PAYLOAD_TOKENS = 7_872

/** A rough count: four letters of English make a token, and every other sign one of its own. */
export function estimateMobileReferenceTokens(text: string): number {
  let ascii = 0
  let others = 0
  // Goes by code point, so an emoji of two code units counts once. The word "hello" followed by
  // two Chinese signs gives 2 for the signs and 5 / 4 rounded up to 2, together 4.
  for (const sign of text) {
    if (sign <= '\u007f') ascii += 1
    else others += 1
  }
  return others + Math.ceil(ascii / 4)
}

/** The end of a text, as much as fits. */
export function sliceTailToTokenBudget(text: string, budget: number): string {
  if (budget <= 0) return ''
  if (estimateMobileReferenceTokens(text) <= budget) return text
  if (budget === 1) return '…'
  let low = 0
  let high = text.length
  // Searches for the longest tail, with one token held back for the ellipsis. Forty ASCII letters
  // and a budget of 5 leave 4 tokens, thus 16 letters. Rounding middle up keeps it above 0, where
  // slice(-0) would return the whole text, and lets the loop end once low and high are neighbours.
  while (low < high) {
    const middle = Math.ceil((low + high) / 2)
    if (estimateMobileReferenceTokens(text.slice(-middle)) <= budget - 1) low = middle
    else high = middle - 1
  }
  return `…${low === 0 ? '' : sliceFromCodePointBoundary(text, text.length - low)}`
}

/**
 * A cut inside a surrogate pair moves one unit on, so that no half sign opens the text.
 */
const sliceFromCodePointBoundary = (text: string, start: number) =>
  text.slice(/^[\udc00-\udfff]/.test(text.slice(start, start + 1)) ? start + 1 : start)

export interface FittedMessages {
  messages: SessionReferenceMessage[]
  usedTokens: number
  /** Where the linked message stands among them; -1 when it is not there. */
  anchorAt: number
  truncated: boolean
}

/** Takes messages from the linked one outward, or from the newest back, until the budget is spent. */
export function fitMessagesToTokenBudget(
  window: readonly SessionReferenceMessage[],
  budget: number,
  anchorIndex = -1,
  { excludeAnchor = false } = {},
): FittedMessages {
  const anchor = window[anchorIndex]
  const taken = new Map<number, SessionReferenceMessage>()
  let left = budget
  let isCut = false
  /** False when nothing more fits. */
  const take = (at: number): boolean => {
    const message = window[at]
    // A place outside the window or already taken counts as a success, so the walk goes on at one
    // side after the other has reached its end.
    if (!message || taken.has(at)) return true
    const tokens = estimateMobileReferenceTokens(message.content)
    if (tokens <= left) {
      taken.set(at, message)
      left -= tokens
      return true
    }
    const content = sliceTailToTokenBudget(message.content, left)
    if (content !== '') taken.set(at, { ...message, content })
    // The rest counts as spent even if the cut text came out a little shorter, so usedTokens then
    // reports the full budget.
    left = 0
    isCut = true
    return false
  }

  if (!anchor) {
    for (let at = window.length - 1; at >= 0; at--) if (!take(at)) break
  } else if (!excludeAnchor && estimateMobileReferenceTokens(anchor.content) >= budget) {
    // An anchor that fills the budget by itself leaves no room for neighbours and is returned
    // alone.
    const content = sliceTailToTokenBudget(anchor.content, budget)
    return { messages: [{ ...anchor, content }], usedTokens: budget, anchorAt: 0, truncated: true }
  } else {
    if (!excludeAnchor) take(anchorIndex)
    // At each distance the earlier neighbour goes before the later one. With a budget of 10, an
    // anchor of 4 leaves 6, an earlier message of 3 leaves 3, and a later one of 5 is cut to 3,
    // which ends the walk.
    for (let distance = 1; distance < window.length && left > 0; distance++)
      if (!take(anchorIndex - distance) || !take(anchorIndex + distance)) break
  }
  // Messages were taken from the anchor outward or from the newest back; sorting the places
  // restores the order of the window.
  const places = [...taken.keys()].sort((a, b) => a - b)
  // An anchor left out on purpose is not missed, so its absence does not mark the result as
  // truncated.
  const wanted = window.length - (anchor && excludeAnchor ? 1 : 0)
  return {
    messages: places.map((at) => taken.get(at) as SessionReferenceMessage),
    usedTokens: budget - left,
    anchorAt: anchor ? places.indexOf(anchorIndex) : -1,
    truncated: isCut || places.length < wanted,
  }
}

export const serializeMobileSessionReferencePayload = (references: readonly SessionReferenceContext[]): string =>
  JSON.stringify({ version: 1, kind: 'quoted_session_references', references })

/** Shortens the longest messages, the linked ones last, until everything travels together. */
export function fitSerializedPayloadBudget(
  contexts: readonly SessionReferenceContext[],
  anchors: readonly number[],
): SessionReferenceContext[] {
  // Messages and titles are changed in place below, so the work is done on a copy and the contexts
  // of the caller stay as they are.
  const fitted = structuredClone(contexts) as SessionReferenceContext[]
  for (;;) {
    const excess =
      estimateMobileReferenceTokens(serializeMobileSessionReferencePayload(fitted)) -
      MAX_MOBILE_REFERENCE_PAYLOAD_TOKENS
    if (excess <= 0) return fitted
    const places = fitted.flatMap((context, of) =>
      context.messages.map((message, at) => ({ context, message, isAnchor: anchors[of] === at })),
    )
    const longest = (candidates: typeof places) =>
      candidates
        .filter(({ message }) => message.content.length > 1)
        .reduce<(typeof places)[number] | null>(
          (best, place) => (best && best.message.content.length >= place.message.content.length ? best : place),
          null,
        )
    const chosen = longest(places.filter(({ isAnchor }) => !isAnchor)) ?? longest(places)
    if (chosen) {
      const { message, context } = chosen
      // The excess is in tokens but the cut is in code units, so ASCII text may need several
      // passes. With 500 units and an excess of 120, slicing at 121 and adding the ellipsis leaves
      // 380. Each pass takes away at least one unit, which is why the loop ends.
      const cut = Math.min(message.content.length - 1, Math.max(1, excess))
      message.content = `…${sliceFromCodePointBoundary(message.content, cut + 1)}`
      context.truncated = true
      continue
    }
    // Titles go one at a time, and only after no message is longer than one unit. When no title is
    // left either, nothing more can be shortened and the call fails.
    const titled = fitted.find(({ title }) => title !== undefined)
    if (!titled)
      throw new MobileSessionReferenceError(
        'SESSION_REFERENCE_INVALID',
        'Session reference metadata exceeds the request budget',
      )
    delete titled.title
  }
}
