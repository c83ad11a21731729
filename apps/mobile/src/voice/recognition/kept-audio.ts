import { silenceAround } from '../capture/pcm'

/** A pause so long ends a sentence, here and in the service. */
export const TURN_SILENCE_MS = 400
const SILENCE_KEPT_MS = 10_000
const MOST_KEPT_MS = 600_000

interface KeptChunk<Sound> {
  /** As it is sent. */
  sound: Sound
  durationMs: number
  addedAt: number
  sent: boolean
  hasSound: boolean
  turn: number
  /** The sentence of the service that this belongs to. */
  itemId?: string
}

/** What was said and not yet written down. When the connection is lost, it is said again. */
export class KeptAudio<Sound> {
  private readonly turnSilenceMs: number
  private chunks: KeptChunk<Sound>[] = []
  private turn = 1
  private turnHasVoice = false
  private silenceMs = 0

  constructor(turnSilenceMs = TURN_SILENCE_MS) {
    this.turnSilenceMs = turnSilenceMs
  }

  clear(): void {
    this.chunks = []
    this.turn = 1
    this.turnHasVoice = false
    this.silenceMs = 0
  }

  add(bytes: Uint8Array, sound: Sound, durationMs: number, now: number): void {
    const silence = silenceAround(bytes, durationMs)
    const hasSound = silence !== null
    if (silence) {
      if (this.turnHasVoice && this.silenceMs + silence.beforeMs >= this.turnSilenceMs) this.turn += 1
      this.turnHasVoice = true
      this.silenceMs = silence.afterMs
    } else if (this.turnHasVoice) this.silenceMs += durationMs
    this.chunks.push({ sound, durationMs, addedAt: now, sent: false, hasSound, turn: this.turn })
    this.limit(now)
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

  unsent = (): KeptChunk<Sound>[] => this.chunks.filter(({ sent }) => !sent)

  forgetConnection(): void {
    for (const chunk of this.chunks) {
      chunk.sent = false
      chunk.itemId = undefined
    }
  }

  /**
   * The service has heard the end of a sentence. Much may have been sent since: only the oldest sentence that has not
   * ended yet is meant, and the pause behind it stays: the next word may begin in it. `isLast`: nothing more is said.
   */
  endSentence(itemId: string, isLast = false): void {
    const open = this.chunks.filter((chunk) => chunk.sent && chunk.itemId === undefined)
    const turn = open.find(({ hasSound }) => hasSound)?.turn
    if (turn === undefined) return
    const ended = open.filter((chunk) => chunk.turn <= turn)
    // In a loud room no pause is heard here; the service has heard one.
    const isLoud = !isLast && ended.length === open.length && ended.at(-1)?.hasSound === true
    let pauseMs = 0
    while (pauseMs < this.turnSilenceMs && ended.length > 1 && (isLoud || ended.at(-1)?.hasSound === false))
      pauseMs += ended.pop()?.durationMs ?? 0
    for (const chunk of ended) chunk.itemId = itemId
  }

  /** The sentence is written down. */
  release(itemId: string): void {
    this.chunks = this.chunks.filter((chunk) => chunk.itemId !== itemId)
  }
}
