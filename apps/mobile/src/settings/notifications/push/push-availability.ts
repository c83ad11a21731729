/** Whether the system's push service carries this device's notifications; "unknown" until a registration says so. */
export type PushAvailability = 'available' | 'unavailable' | 'unknown'

let availability: PushAvailability = 'unknown'

export const readAndroidPushAvailability = (): PushAvailability => availability
export function setAndroidPushAvailability(next: PushAvailability): void {
  availability = next
}
