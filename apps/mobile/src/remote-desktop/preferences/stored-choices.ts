import { isRemoteDesktopIdleMinutes, REMOTE_DESKTOP_DEFAULT_IDLE_MINUTES } from 'tamber-shared/remote-desktop/protocol'
import { createPersistedValue, type PersistedValue } from '@/lib/persisted-value'
import { keyValueStore } from '@/platform/storage/key-value-store'
import type { InputMode } from '../viewer/viewer-messages'

const PREFIX = 'zephyn.mobile.remote-desktop.'

const choice = <Value>(name: string, fallback: Value, parse: (text: string) => Value | null) =>
  createPersistedValue({ storage: keyValueStore, key: PREFIX + name, fallback, parse, serialize: String })
const isOn = (text: string) => text === 'true'

export const inputModeChoice = choice<InputMode>('input-mode.v1', 'touch', (text) =>
  text === 'touch' || text === 'pointer' ? text : null,
)

/** What somebody has chosen for one computer. */
export interface ComputerChoices {
  lockOnExit: PersistedValue<boolean>
  idleMinutes: PersistedValue<number>
  clipboardSync: PersistedValue<boolean>
}
const computers = new Map<string, ComputerChoices>()

export function computerChoices(deviceId: string): ComputerChoices {
  const known = computers.get(deviceId)
  if (known) return known
  const id = encodeURIComponent(deviceId)
  const choices = {
    lockOnExit: choice(`lock-on-exit.v1.${id}`, true, isOn),
    clipboardSync: choice(`clipboard-sync.v1.${id}`, false, isOn),
    idleMinutes: choice(`idle-timeout.v1.${id}`, REMOTE_DESKTOP_DEFAULT_IDLE_MINUTES, (text) =>
      /^\d+$/.test(text) && isRemoteDesktopIdleMinutes(Number(text)) ? Number(text) : null,
    ),
  }
  computers.set(deviceId, choices)
  return choices
}
