import { silenceAround } from '../capture/pcm'

/** A pause so long ends a sentence, here and in the service. */
export const TURN_SILENCE_MS = 400
const SILENCE_KEPT_MS = 10_000
const MOST_KEPT_MS = 600_000

interface KeptChunk {
  base64: string
  durationMs: number
  addedAt: number
  sent: boolean
  hasSound: boolean
  turn: number
  /** The sentence of the service that this belongs to. */
  itemId?: string
}

/** What was said and not yet written down. When the connection is lost, it is said again. */
export class KeptAudio {
  private chunks: KeptChunk[] = []
  private turn = 1
  private turnHasVoice = false
  private silenceMs = 0

  clear(): void {
    this.chunks = []
    this.turn = 1
    this.turnHasVoice = false
    this.silenceMs = 0
  }

  add(bytes: Uint8Array, base64: string, durationMs: number, now: number): KeptChunk {
    const silence = silenceAround(bytes, durationMs)
    const hasSound = silence !== null
    if (silence) {
      if (this.turnHasVoice && this.silenceMs + silence.beforeMs >= TURN_SILENCE_MS) this.turn += 1
      this.turnHasVoice = true
      this.silenceMs = silence.afterMs
    } else if (this.turnHasVoice) this.silenceMs += durationMs
    const chunk = { base64, durationMs, addedAt: now, sent: false, hasSound, turn: this.turn }
    this.chunks.push(chunk)
    this.limit(now)
    return chunk
  }

  /** An open microphone in a silent room must not fill the memory. Nothing unsent goes. */
  private limit(now: number): void {
    const first = this.chunks[0]
    if (!first || now - first.addedAt < SILENCE_KEPT_MS) return
    let total = this.chunks.reduce((sum, { durationMs }) => sum + durationMs, 0)
    if (total <= MOST_KEPT_MS && first.hasSound) return
    this.chunks = this.chunks.filter((chunk) => {
      const isSpare = (!chunk.hasSound && now - chunk.addedAt > SILENCE_KEPT_MS) || total > MOST_KEPT_MS
      if (!chunk.sent || !isSpare) return true
      total -= chunk.durationMs
      return false
    })
  }

  unsent = (): KeptChunk[] => this.chunks.filter(({ sent }) => !sent)

  forgetConnection(): void {
    for (const chunk of this.chunks) {
      chunk.sent = false
      chunk.itemId = undefined
    }
  }

  /**
   * The service has heard the end of a sentence. Much may have been sent since: only the oldest sentence that has not
   * ended yet is meant, and the pause behind it stays: the next word may begin in it.
   */
  endSentence(itemId: string): void {
    const open = this.chunks.filter((chunk) => chunk.sent && chunk.itemId === undefined)
    const turn = open.find(({ hasSound }) => hasSound)?.turn
    if (turn === undefined) return
    const ended = open.filter((chunk) => chunk.turn <= turn)
    let pauseMs = 0
    while (ended.at(-1)?.hasSound === false && pauseMs < TURN_SILENCE_MS) pauseMs += ended.pop()?.durationMs ?? 0
    for (const chunk of ended) chunk.itemId = itemId
  }

  /** The sentence is written down. */
  release(itemId: string): void {
    this.chunks = this.chunks.filter((chunk) => chunk.itemId !== itemId)
  }
}
