import { createContext } from 'react'

/** Tells the list that a block is about to close (its height) or open (0). */
export const ProcessDisclosureContext = createContext<((closingHeight: number) => void) | null>(null)

/** What an open block offers to what stands inside it. */
export interface EnclosingProcess {
  /** A touch inside pins the block open. */
  inspect(): void
  /** How far above its end the rail stops, beside a last row that is taller than its text. */
  setRailInset(inset: number): void
}
export const EnclosingProcessContext = createContext<EnclosingProcess | null>(null)
