/** What other apps share into this one, as the device's own module keeps it: one at a time, until it is cleared. */
export interface IncomingShareModule {
  /** JSON text of the share that waits; empty when none does. */
  readSnapshot(): string | null | undefined
  readSnapshotAsync?(): Promise<string | null | undefined>
  /** True when the share equal to this text was removed. */
  clearSnapshot(snapshot: string): boolean
  discardSnapshot?(snapshot: string): void
  rejectUnreadableSnapshot?(): void
}
