/** Numbers that tell a slow step whether presence or a sign of life of the same computer arrived since it began. */
export interface PresenceAvailabilityEpochs {
  next: number
  readonly byDevice: Map<string, number>
}

export const createPresenceAvailabilityEpochs = (): PresenceAvailabilityEpochs => ({ next: 0, byDevice: new Map() })

export function markPresenceAvailabilityEpoch(epochs: PresenceAvailabilityEpochs, deviceId: string): void {
  epochs.next += 1
  epochs.byDevice.set(deviceId, epochs.next)
}

export const capturePresenceAvailabilityEpoch = (epochs: PresenceAvailabilityEpochs, deviceId: string): number =>
  epochs.byDevice.get(deviceId) ?? 0

export const isPresenceAvailabilityEpochCurrent = (
  epochs: PresenceAvailabilityEpochs,
  deviceId: string,
  captured: number,
): boolean => capturePresenceAvailabilityEpoch(epochs, deviceId) === captured

export function resetPresenceAvailabilityEpochs(epochs: PresenceAvailabilityEpochs): void {
  epochs.next = 0
  epochs.byDevice.clear()
}
