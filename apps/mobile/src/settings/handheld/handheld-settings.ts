/*
 * Keeps the handheld settings in storage and mirrors them into a store for the components. Writes
 * go to `stored`, whose subscription copies the new value into `state`; hydration fills both
 * fields of `state` together, so `hydrated` is never true beside settings that were not yet read.
 */
import { createPersistedValue, parseVersioned } from '@/lib/persisted-value'
import { readNumber, readText } from '@/lib/read-record'
import { createStore } from '@/lib/store'
import { useStore } from '@/lib/use-store'
import { keyValueStore } from '@/platform/storage/key-value-store'

export interface HandheldSettings {
  enabled: boolean
  voiceKeyCode: number
  /** What the device called a key that was captured. */
  voiceKeyName?: string
  useSecondaryDisplay: boolean
}

const VERSION = 1
/** The keys that neither move the focus nor press, scroll or go back. */
const KEY_LABELS: Readonly<Record<number, string>> = {
  100: 'Y',
  99: 'X',
  104: 'L2',
  105: 'R2',
  106: 'L3',
  107: 'R3',
  108: 'Start',
  109: 'Select',
}
/**
 * Written out because an object lists integer keys in ascending order, which would put 99 before
 * 100.
 */
export const HANDHELD_VOICE_KEY_OPTIONS: readonly number[] = [100, 99, 104, 105, 106, 107, 108, 109]
/**
 * A known label wins over the device's name: 100 is `Y` whatever `name` says.
 */
export const handheldKeyLabel = (keyCode: number, name?: string): string =>
  KEY_LABELS[keyCode] ?? (name || `#${keyCode}`)

const DEFAULT: HandheldSettings = { enabled: false, voiceKeyCode: 100, useSecondaryDisplay: false }

const stored = createPersistedValue<HandheldSettings>({
  storage: keyValueStore,
  key: 'zephyn.mobile.handheld-settings',
  fallback: DEFAULT,
  // Fields fall back one by one: a record without a readable code gets 100 but keeps its switches,
  // which are on only for a literal `true`.
  parse: (text) =>
    parseVersioned(text, VERSION, (record) => {
      const voiceKeyName = readText(record.voiceKeyName)
      return {
        enabled: record.enabled === true,
        voiceKeyCode: readNumber(record.voiceKeyCode) ?? DEFAULT.voiceKeyCode,
        ...(voiceKeyName && { voiceKeyName }),
        useSecondaryDisplay: record.useSecondaryDisplay === true,
      }
    }),
  // JSON drops undefined fields, so a patch with `voiceKeyName: undefined` erases the stored name.
  serialize: (settings) => JSON.stringify({ version: VERSION, ...settings }),
})
const state = createStore({ hydrated: false, settings: DEFAULT })
stored.subscribe(() => state.set((current) => ({ ...current, settings: stored.get() })))

export const useHandheldSettings = () => useStore(state)
export async function hydrateHandheldSettings(): Promise<void> {
  const settings = await stored.hydrate()
  state.set({ hydrated: true, settings })
}
export const updateHandheldSettings = (patch: Partial<HandheldSettings>): Promise<void> =>
  stored.set({ ...stored.get(), ...patch })
export const resetHandheldSettings = (): Promise<void> => stored.set(DEFAULT)
