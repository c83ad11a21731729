/*
 * Passes calls on to the native analytics module, looked up anew each time. Where it is absent,
 * setting or clearing the user does nothing.
 */
import { findNativeModule } from '@/platform/device/native-module'

export interface OxbowOptions {
  clientId: string
  clientToken: string
  region: 'cn' | 'global'
  channel: string
  properties: Record<string, string>
}
interface OxbowModule {
  initialize(options: OxbowOptions): Promise<void>
  setUserId(id: string): Promise<void>
  clearUser(): Promise<void>
}

const native = () => findNativeModule<OxbowModule>('ZqtOxbow')

export function isOxbowNativeAvailable(): boolean {
  return native() !== null
}

/** False on a build without the analytics module. */
export async function initializeOxbow(options: OxbowOptions): Promise<boolean> {
  const oxbow = native()
  // A rejection by the module reaches the caller, so false stands only for a missing module and
  // not for a failed start.
  await oxbow?.initialize(options)
  return oxbow !== null
}

export async function setOxbowUserId(id: string): Promise<void> {
  await native()?.setUserId(id)
}

export async function clearOxbowUser(): Promise<void> {
  await native()?.clearUser()
}
