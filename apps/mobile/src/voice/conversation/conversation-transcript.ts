import type { ConversationSegment } from './conversation-types'

/** So long must it be quiet before an utterance counts as over. */
export const QUIET_WINDOW_MS = 1_250
export const TEXT_STABLE_MS = 350

interface HeldSegment extends ConversationSegment {
  generation: number
  /** On the clock of all sound, across connections; null where the service does not tell. */
  audioEndPositionMs: number | null
  /** Without an audio end, the text itself must have rested until then. */
  textQuietAfter: number
}

/** The words of the utterance that is not settled yet. */
export class ConversationTranscript {
  private readonly held = new Map<string, HeldSegment>()
  private readonly consumed = new Set<string>()

  /** Null when the segment says nothing new. */
  take(
    segment: ConversationSegment,
    generation: number,
    audioEndPositionMs: number | null,
    now: number,
  ): { changed: boolean; isFirstText: boolean } | null {
    const key = `${generation}:${segment.id}`
    const known = this.held.get(key)
    if (this.consumed.has(key) || known?.final) return null
    const text = segment.text.trim()
    const before = known?.text.trim() ?? ''
    const changed = known === undefined || (text !== '' && text !== before)
    const textQuietAfter = changed ? now + QUIET_WINDOW_MS : known.textQuietAfter
    this.held.set(key, { ...segment, generation, audioEndPositionMs, textQuietAfter })
    return { changed, isFirstText: before === '' && text !== '' }
  }

  get all(): HeldSegment[] {
    return [...this.held.values()]
  }
  get openCount(): number {
    return this.all.filter(({ final }) => !final).length
  }
  /** When the texts that have only themselves to go by have rested. */
  get textQuietAfter(): number {
    return Math.max(0, ...this.all.map((held) => (held.audioEndPositionMs === null ? held.textQuietAfter : 0)))
  }
  /** How much quiet is still missing behind the segments whose end is known. */
  audioQuietMissingMs(positionMs: number): number {
    const ends = this.all.flatMap(({ audioEndPositionMs: end }) => (end === null ? [] : end))
    return Math.max(0, ...ends.map((end) => QUIET_WINDOW_MS - (positionMs - end)))
  }

  draft(): string {
    return this.all
      .sort((a, b) => a.generation - b.generation || (a.order ?? 0) - (b.order ?? 0))
      .flatMap(({ text }) => text.trim() || [])
      .join(' ')
  }

  /** The utterance is handed over: late reports of it change nothing. */
  settle(): void {
    for (const key of this.held.keys()) this.consumed.add(key)
    this.held.clear()
  }
  forgetSettled(): void {
    this.consumed.clear()
  }
}
