/*
 * Reads and writes the widgets' state as one JSON text held by a native module. Where that module
 * isn't found, writing returns false, reading gives no store and the pins are an empty list, so
 * callers need no check of their own.
 */
import { asRecord, parseJson } from '@/lib/read-record'
import { findNativeModule } from '@/platform/device/native-module'

/** Made by a computer for the widgets, which alone read its content. */
export interface UsageSnapshot {
  version: 1
  sources: unknown[]
  usage: { daily: unknown[]; days: unknown[] }
}
export type UsageWidgetComputerState =
  | { kind: 'snapshot'; receivedAtMs: number; deviceName: string; snapshot: UsageSnapshot }
  | { kind: 'update-desktop'; receivedAtMs: number }

export interface UsageWidgetStore {
  version: 2
  /** What a widget shows that the user has pinned to no computer. */
  autoDeviceId: string | null
  computers: { id: string; name: string }[]
  states: Record<string, UsageWidgetComputerState>
  /**
   * Added by the caller on writing; the refresh itself returns a store without it.
   */
  accountId?: string
}

interface UsageWidgetsModule {
  writeSnapshot(text: string): boolean
  readSnapshot(): string | null
  clearSnapshot(): void
  readPinnedDeviceIds(): string[]
}

const widgets = findNativeModule<UsageWidgetsModule>('ZephynUsageWidgets')

export const usageWidgetsSupported = widgets !== null

export const writeUsageWidgetStore = (store: UsageWidgetStore): boolean =>
  widgets?.writeSnapshot(JSON.stringify(store)) ?? false

export const readUsageWidgetStore = (): UsageWidgetStore | null => readStore(widgets?.readSnapshot())

export function clearUsageWidgetState(): void {
  widgets?.clearSnapshot()
}

export const readPinnedUsageWidgetDevices = (): string[] => widgets?.readPinnedDeviceIds() ?? []

/**
 * A store of another version, or one that lacks states or the list of computers, comes back as
 * null. The entries inside are not checked.
 */
function readStore(text: string | null | undefined): UsageWidgetStore | null {
  const store = asRecord(parseJson(text ?? ''))
  const isStore = store?.version === 2 && store.states && Array.isArray(store.computers)
  return isStore ? (store as unknown as UsageWidgetStore) : null
}
