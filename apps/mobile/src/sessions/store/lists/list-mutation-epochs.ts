/** Moves when a session or computer goes: a list that was asked for before must not bring it back. */
export class ListMutationEpochs {
  private readonly epochs = new Map<string, number>()
  private counter = 0
  private base = 0

  captureDeviceSessionListMutationEpoch = (deviceId: string): number => this.epochs.get(deviceId) ?? this.base
  isDeviceSessionListMutationEpochCurrent = (deviceId: string, epoch: number): boolean =>
    this.captureDeviceSessionListMutationEpoch(deviceId) === epoch

  has(deviceId: string): boolean {
    return this.epochs.has(deviceId)
  }
  bump(deviceId: string): void {
    this.epochs.set(deviceId, ++this.counter)
  }
  reset(): void {
    this.base = ++this.counter
    this.epochs.clear()
  }
}
