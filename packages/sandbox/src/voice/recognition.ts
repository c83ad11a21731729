import type { Clock } from 'tamber-shared/clock'

/** What goes wrong with the voice service on request. */
export interface VoiceTrouble {
  /** It accepts a connection only after so long. */
  readyAfterMs?: number
  /** It takes connections and never says a word. */
  isSilent?: boolean
  /** All connections end now, and none is taken for so long. */
  awayMs?: number
  /** The next sentence ends in an error of the service. */
  failsNextSentence?: boolean
  /** The model that polishes: it refuses, falls silent in the middle of a text, breaks off, or answers the text. */
  refiner?: 'refuses' | 'silent' | 'breaks' | 'chats'
}

/** What a connection shares with the service that it belongs to. */
export interface Recognition {
  clock: Clock
  trouble(): VoiceTrouble
  /** True once for each sentence that is to fail. */
  takeFailure(): boolean
  noteHeard(bytes: number): void
  noteWritten(sentence: string): void
}
