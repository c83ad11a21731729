import type { Turn } from './turn.ts'

/** A way in which the agent can spend a turn. */
export interface Scene {
  /** Words that call for it, as a person would write them. */
  words: RegExp
  /** Its line in the command's help. */
  about: string
  play: (turn: Turn) => Promise<void>
}
