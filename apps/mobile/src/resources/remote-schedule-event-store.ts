/** What computers push about their schedules. Nothing is kept of it yet, so there is nothing to drop either. */
export const remoteScheduleEventStore = {
  apply(_deviceId: string, _event: unknown): void {},
  invalidateDeviceMirrors(_deviceIds: readonly string[]): void {},
  clearDevice(_deviceId: string): void {},
  clearDeviceMirrorInvalidation(_deviceId: string): void {},
}
