import { createStore } from '@/lib/store'
import { useStore } from '@/lib/use-store'
import { keyValueStore } from '@/platform/storage/key-value-store'
import type { ThemeMode } from '@/theme/palettes'

const KEY = 'zephyn.login.firstLaunchLightShown'

/** The very first run shows the brand in light, as the shop window has it. */
export type LoginFirstLaunchGateState = 'pending' | 'light' | 'passthrough'

const gate = createStore<LoginFirstLaunchGateState>('pending')

async function readGate(): Promise<void> {
  try {
    const isFirstRun = (await keyValueStore.getItem(KEY)) === null
    gate.set(isFirstRun ? 'light' : 'passthrough')
    if (isFirstRun) await keyValueStore.setItem(KEY, String(Date.now()))
  } catch {
    gate.set((state) => (state === 'pending' ? 'passthrough' : state))
  }
}

export const getLoginFirstLaunchGateState = gate.get
void readGate()

export const useLoginFirstLaunchLight = (): LoginFirstLaunchGateState => useStore(gate)

export interface StartupSplashHandoff {
  /** Keep the picture that the system showed while the app loaded. */
  showNativeBridge: boolean
  targetTheme: ThemeMode | null
}

export function resolveStartupSplashHandoff(state: LoginFirstLaunchGateState, mode: ThemeMode): StartupSplashHandoff {
  if (state === 'pending') return { showNativeBridge: true, targetTheme: null }
  return { showNativeBridge: false, targetTheme: state === 'light' ? 'light' : mode }
}
