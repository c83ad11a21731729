/** Around a reference that only the model's own tools understand. */
const CITATION_START = '\ue200cite\ue202'
const CITATION_END = '\ue201'
const STOP_TOKENS = ['<|endoftext|>', '<|eot_id|>', '<|im_end|>', '<|eos|>']
const BLANK = /\s/

/** What follows the stop tokens and blanks at the start of a text. */
function afterStopTokens(text: string): { rest: string; hasToken: boolean } {
  let at = 0
  let hasToken = false
  while (at < text.length) {
    const token = STOP_TOKENS.find((candidate) => text.startsWith(candidate, at))
    if (!token && !BLANK.test(text.charAt(at))) break
    hasToken ||= token !== undefined
    at += token?.length ?? 1
  }
  return { rest: text.slice(at), hasToken }
}

/** An answer of nothing but a model's stop tokens is empty. */
export function stripStandaloneModelStopToken(text: string): string {
  const { rest, hasToken } = afterStopTokens(text)
  return !rest && hasToken ? '' : text
}

export function isPossibleStandaloneStopPrefix(text: string): boolean {
  const { rest } = afterStopTokens(text)
  return !rest || STOP_TOKENS.some((token) => token.startsWith(rest))
}

export const stableStandaloneModelStopTokenBoundary = (text: string): number =>
  isPossibleStandaloneStopPrefix(text) ? 0 : text.length

/** Up to where a text can be shown: a citation that has not ended yet may still go. */
export function stableInternalWebCitationBoundary(text: string): number {
  for (let start = text.indexOf(CITATION_START); start >= 0; ) {
    const end = text.indexOf(CITATION_END, start)
    if (end < 0) return start
    start = text.indexOf(CITATION_START, end)
  }
  for (let length = Math.min(text.length, CITATION_START.length - 1); length > 0; length--) {
    if (text.endsWith(CITATION_START.slice(0, length))) return text.length - length
  }
  return text.length
}

function withoutCitations(text: string): string {
  if (!text.includes('\ue200')) return text
  const settled = text.slice(0, stableInternalWebCitationBoundary(text))
  let result = ''
  let from = 0
  for (let start = settled.indexOf(CITATION_START); start >= 0; start = settled.indexOf(CITATION_START, from)) {
    result += settled.slice(from, start)
    from = settled.indexOf(CITATION_END, start) + 1
  }
  return result + settled.slice(from)
}

export const stripInternalWebCitations = (text: string): string => stripStandaloneModelStopToken(withoutCitations(text))

/** Belongs to one stream; starts as `{ pending: '', emitted: false }`. */
export interface StopTokenHoldState {
  /** Received and not shown yet. */
  pending: string
  emitted: boolean
}

/** What can be shown now of a stream, or null: nothing appears that would have to go again. */
export function holdStandaloneStopTokenDelta(state: StopTokenHoldState, piece: string): string | null {
  const text = state.pending + piece
  if (!state.emitted && isPossibleStandaloneStopPrefix(text)) {
    state.pending = text
    return null
  }
  const boundary = stableInternalWebCitationBoundary(text)
  state.pending = text.slice(boundary)
  const settled = text.slice(0, boundary)
  const shown = state.emitted ? withoutCitations(settled) : stripInternalWebCitations(settled)
  if (!shown) return null
  state.emitted = true
  return shown
}
