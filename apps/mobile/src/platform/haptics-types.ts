/** Short vibrations. A device without them stays still. */
export interface Haptics {
  selection(): void
  impact(style?: 'light' | 'medium' | 'heavy'): void
  notify(kind: 'success' | 'warning' | 'error'): void
}
