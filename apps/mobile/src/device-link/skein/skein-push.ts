import { Listeners } from '@/lib/listeners'

/** By whom the peer network has notifications delivered. Its runtime installs one; without it the cloud delivers them. */
export interface MobileSkeinPushController {
  selected(): boolean
  clear(): void
  refreshPreferences(): Promise<void>
  /** Names the account and network for which notifications are sealed now. */
  scope(): string | null
  mutate(method: 'PUT' | 'DELETE', body?: unknown): Promise<void>
}

let controller: MobileSkeinPushController | null = null
const scopeListeners = new Listeners()

export function installMobileSkeinPush(next: MobileSkeinPushController): void {
  controller = next
}
export const mobileSkeinPushSelected = (): boolean => controller?.selected() ?? false
export const clearMobileSkeinPush = (): void => controller?.clear()
export const refreshMobileSkeinPushPreferences = async (): Promise<void> => controller?.refreshPreferences()
export const mobileSkeinPushScope = (): string | null => controller?.scope() ?? null
export const publishMobileSkeinPushScope = (): void => scopeListeners.emit()
export const subscribeMobileSkeinPushScope = (listener: () => void): (() => void) => scopeListeners.add(listener)

/** False, without doing anything, when notifications do not go that way. */
export async function mutateMobileSkeinPush(method: 'PUT' | 'DELETE', body?: unknown): Promise<boolean> {
  if (!controller?.selected()) return false
  await controller.mutate(method, body)
  return true
}
