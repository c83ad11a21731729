import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { needsBlank } from './word-blanks'

export interface TextSelection {
  start: number
  end: number
}
export interface VoiceDraftReplacement extends TextSelection {
  text: string
}
/** Where the words go. The user may write there at the same time. */
export interface VoiceTextTarget {
  readCurrentDraft(): string
  /** Another step of the dictation; `replacement` says what of the text before it has changed, and how. */
  onDraftChanged(draft: string, caret: TextSelection, replacement: VoiceDraftReplacement): void
  /** Told of every change of the text; each is easier to follow by itself. */
  subscribe?(listener: () => void): () => void
}

const VOICE_DRAFT_PUBLISH_INTERVAL_MS = 150

/** Where a caret that the user has placed stands once a stretch of the text reads otherwise. */
export const followReplacement = (caret: number, { start, end, text }: VoiceDraftReplacement): number => {
  if (caret <= start) return caret
  return caret >= end ? caret + text.length - (end - start) : Math.min(caret, start + text.length)
}

/** Where a stretch of a text lies after the text was edited; `touched` when the edit was within it. */
function followEdit(range: TextSelection, before: string, after: string): TextSelection & { touched: boolean } {
  const most = Math.min(before.length, after.length)
  let head = 0
  while (head < most && before[head] === after[head]) head++
  let tail = 0
  while (tail < most && before[before.length - 1 - tail] === after[after.length - 1 - tail]) tail++
  // Letters that repeat leave open where the edit was: take the place that spares the stretch.
  const places = [
    { from: head, to: before.length - Math.min(tail, most - head) },
    { from: Math.min(head, most - tail), to: before.length - tail },
  ]
  const grown = after.length - before.length
  for (const { from, to } of places) {
    if (to <= range.start) return { start: range.start + grown, end: range.end + grown, touched: false }
    if (from >= range.end) return { ...range, touched: false }
  }
  const { from, to } = places[0] as (typeof places)[0]
  const start = Math.min(range.start, from)
  return { start, end: Math.max(start, Math.max(range.end, to) + grown), touched: true }
}

/** Keeps the words of one dictation at their place in a text that the user goes on writing. */
export class VoicePlacing {
  private readonly target: VoiceTextTarget
  private readonly initialDraft: string
  private readonly initialSelection: TextSelection | undefined
  private readonly clock: Clock
  private range: TextSelection | null = null
  private seen: string
  private placed = ''
  private lead = ''
  private tail = ''
  private touched = false
  private pending: string | null = null
  private timer: Timer | null = null
  private isWriting = false
  private readonly unsubscribe: (() => void) | undefined

  constructor(target: VoiceTextTarget, initialSelection?: TextSelection, clock: Clock = systemClock) {
    this.target = target
    this.initialDraft = target.readCurrentDraft()
    this.initialSelection = initialSelection
    this.seen = this.initialDraft
    this.clock = clock
    this.unsubscribe = target.subscribe?.(() => {
      if (!this.isWriting) this.follow()
    })
  }

  /** The user has changed the dictated words. */
  get userTouched(): boolean {
    this.follow()
    return this.touched
  }

  private follow(): void {
    const now = this.target.readCurrentDraft()
    if (now === this.seen) return
    if (this.range) {
      const { touched, ...range } = followEdit(this.range, this.seen, now)
      this.range = range
      if (touched) this.touched = true
    }
    this.seen = now
  }

  /** Shows what was understood so far, now or in a moment. */
  show(text: string): void {
    if (this.timer) {
      this.pending = text
      return
    }
    this.write(text)
    this.timer = this.clock.setTimeout(() => {
      this.timer = null
      const { pending } = this
      this.pending = null
      if (pending !== null) this.show(pending)
    }, VOICE_DRAFT_PUBLISH_INTERVAL_MS)
  }

  /** The last word: also what the user's corrections have held up. False when there was no place for it. */
  finish(text: string): boolean {
    this.forgetPending()
    this.write(text)
    if (this.touched) this.addRest(text.trim())
    return this.range !== null
  }

  /** Puts a better text in place of the words, unless the user has changed them. Gives the text's place in the field. */
  refine(refined: string): TextSelection | null {
    const text = refined.trim()
    this.write(text)
    if (!this.range || this.touched || this.placed !== text) return null
    const start = this.range.start + this.lead.length
    return { start, end: start + text.length }
  }

  end(): void {
    const { pending } = this
    this.forgetPending()
    if (pending !== null) this.write(pending)
    this.unsubscribe?.()
  }
  private forgetPending(): void {
    this.clock.clearTimeout(this.timer)
    this.timer = null
    this.pending = null
  }

  private write(given: string): void {
    const text = given.trim()
    this.follow()
    if (!text || this.touched || text === this.placed) return
    if (!this.range) this.range = this.firstPlace(text)
    this.replace(this.range, this.lead + text + this.tail)
    this.placed = text
  }

  private firstPlace(text: string): TextSelection {
    const draft = this.seen
    const { length } = draft
    if (this.initialSelection && draft === this.initialDraft) {
      const start = Math.max(0, Math.min(this.initialSelection.start, length))
      const end = Math.max(start, Math.min(this.initialSelection.end, length))
      if (needsBlank(draft.slice(0, start), text)) this.lead = ' '
      if (needsBlank('a', draft.slice(end)) && /[\p{L}\p{N}]$/u.test(text)) this.tail = ' '
      return { start, end }
    }
    if (draft.trim() === '') return { start: 0, end: length }
    if (!/\s$/.test(draft)) this.lead = '\n'
    return { start: length, end: length }
  }

  private addRest(text: string): void {
    let known = 0
    while (known < this.placed.length && this.placed[known] === text[known]) known++
    const rest = text.slice(known)
    if (!this.range || !rest.trim()) return
    const { end } = this.range
    const { start } = this.range
    const isGlued = needsBlank(this.seen.slice(0, end), rest) && known === this.placed.length && !/^\s/.test(rest)
    // A word that was cut in the middle goes on; anything else begins behind a blank.
    const isHalfWord = isGlued && /[\p{L}\p{N}]$/u.test(this.placed)
    const added = isGlued && !isHalfWord ? ` ${rest}` : rest
    this.replace({ start: end, end }, added)
    this.range = { start, end: end + added.length }
    this.placed = text
  }

  private replace({ start, end }: TextSelection, text: string): void {
    const draft = this.seen.slice(0, start) + text + this.seen.slice(end)
    const caret = start + text.length
    this.range = { start, end: caret }
    this.isWriting = true
    try {
      this.target.onDraftChanged(draft, { start: caret, end: caret }, { start, end, text })
    } finally {
      this.isWriting = false
    }
    this.seen = draft
  }
}
