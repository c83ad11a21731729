export const RICH_ANSWER_LANGUAGE = 'zephyn-ui'

export interface RichAnswerSegment {
  kind: 'markdown' | 'rich'
  /** Where the segment starts in the answer; for a rich block, where its opening line does. */
  key: number
  source: string
  /** False for the last segment while it may still grow. */
  complete: boolean
}

const FENCE = /^ {0,3}(`{3,}|~{3,})(.*)$/s

/** Cuts an answer into its markdown and its rich blocks, also while it is still arriving. */
export function splitRichAnswer(text: string): RichAnswerSegment[] {
  const segments: RichAnswerSegment[] = []
  let pendingFrom = 0
  let richAt = -1
  let fence: string | null = null
  const add = (kind: RichAnswerSegment['kind'], key: number, end: number, complete: boolean) =>
    void segments.push({ kind, key, source: text.slice(pendingFrom, end), complete })

  // Most answers hold no rich block: then no line has to be looked at.
  for (let at = text.includes(RICH_ANSWER_LANGUAGE) ? 0 : text.length; at < text.length; ) {
    const newline = text.indexOf('\n', at)
    const next = newline < 0 ? text.length : newline + 1
    const [, run = '', info = ''] = mayBeFence(text, at) ? (FENCE.exec(text.slice(at, next)) ?? []) : []
    if (run && fence === null) {
      fence = run
      if (info.trim() === RICH_ANSWER_LANGUAGE) {
        if (pendingFrom < at) add('markdown', pendingFrom, at, true)
        richAt = at
        pendingFrom = next
      }
    } else if (run && fence !== null && run.startsWith(fence) && !info.trim()) {
      fence = null
      if (richAt >= 0) {
        add('rich', richAt, at, true)
        richAt = -1
        pendingFrom = next
      }
    }
    at = next
  }
  if (richAt >= 0) add('rich', richAt, text.length, false)
  else if (pendingFrom < text.length) add('markdown', pendingFrom, text.length, false)
  return segments
}

function mayBeFence(text: string, lineStart: number): boolean {
  const first = text[lineStart]
  return first === '`' || first === '~' || first === ' '
}

export const hasRichAnswer = (text: string): boolean => splitRichAnswer(text).some(({ kind }) => kind === 'rich')
