/** Short vibrations. A device without them stays still. */
export interface Haptics {
  selection(): void
  impact(): void
}
