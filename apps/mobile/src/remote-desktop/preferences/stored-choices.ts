/*
 * Declares the stored preferences of the remote desktop as persisted values, each with a key, a
 * fallback and a parser that turns stored text back into a value. Some are shared by all
 * computers; the others are made per computer on first request and then kept in a map. Before a
 * session relies on them, readChoices hydrates both groups together.
 */
import { isRemoteDesktopIdleMinutes, REMOTE_DESKTOP_DEFAULT_IDLE_MINUTES } from 'tamber-shared/remote-desktop/protocol'
import { createPersistedValue, type PersistedValue } from '@/lib/persisted-value'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { DEFAULT_FOLD_DESKTOP_SKIN, FOLD_DESKTOP_SKINS, type FoldSkin } from '../fold/skins'
import type { InputMode } from '../viewer/viewer-messages'

const PREFIX = 'zephyn.mobile.remote-desktop.'

const choice = <Value>(name: string, fallback: Value, parse: (text: string) => Value | null, prefix = PREFIX) =>
  createPersistedValue({ storage: keyValueStore, key: prefix + name, fallback, parse, serialize: String })
/**
 * Never gives null: any text other than "true" reads as off, also for choices whose fallback is
 * on.
 */
const isOn = (text: string) => text === 'true'

export const inputModeChoice = choice<InputMode>('input-mode.v1', 'touch', (text) =>
  text === 'touch' || text === 'pointer' ? text : null,
)
export const audioChoice = choice('audio.v1', true, isOn)
export const mouseButtonsChoice = choice('show-mouse-buttons.v1', false, isOn)
export const foldSkinChoice = choice<FoldSkin>(
  'fold-skin.v1',
  DEFAULT_FOLD_DESKTOP_SKIN,
  (text) => FOLD_DESKTOP_SKINS.find((skin) => skin === text) ?? null,
)
/** Whether the picture may go on in a small window; devices of plugins are asked about apart. */
export const floatingChoices = {
  desktop: choice('picture-in-picture.v1', false, isOn),
  liveScreen: choice('picture-in-picture.v1', false, isOn, 'zephyn.mobile.live-screen.'),
}

/** What somebody has chosen for one computer. */
export interface ComputerChoices {
  lockOnExit: PersistedValue<boolean>
  idleMinutes: PersistedValue<number>
  clipboardSync: PersistedValue<boolean>
  privacyScreen: PersistedValue<boolean>
  hostMute: PersistedValue<boolean>
}
/**
 * Holds one set for each computer asked about, for as long as the module lives.
 */
const computers = new Map<string, ComputerChoices>()

/**
 * The same deviceId gets the same objects back, so a screen that sets a choice and a hook that
 * watches it work on one value.
 */
export function computerChoices(deviceId: string): ComputerChoices {
  const known = computers.get(deviceId)
  if (known) return known
  const id = encodeURIComponent(deviceId)
  // The idle time has to be digits only before it is converted, because Number would also accept
  // text such as "1e1" or " 5 ". The protocol's own check then decides whether that number of
  // minutes is allowed.
  const choices = {
    lockOnExit: choice(`lock-on-exit.v1.${id}`, true, isOn),
    clipboardSync: choice(`clipboard-sync.v1.${id}`, false, isOn),
    privacyScreen: choice(`privacy-screen.v1.${id}`, true, isOn),
    hostMute: choice(`host-mute.v1.${id}`, false, isOn),
    idleMinutes: choice(`idle-timeout.v1.${id}`, REMOTE_DESKTOP_DEFAULT_IDLE_MINUTES, (text) =>
      /^\d+$/.test(text) && isRemoteDesktopIdleMinutes(Number(text)) ? Number(text) : null,
    ),
  }
  computers.set(deviceId, choices)
  return choices
}

/** Nothing is asked of a computer before this is known. */
export const readChoices = (deviceId: string): Promise<unknown> =>
  Promise.all(
    [
      ...Object.values(computerChoices(deviceId)),
      ...[inputModeChoice, audioChoice, mouseButtonsChoice, foldSkinChoice, ...Object.values(floatingChoices)],
    ].map((one) => one.hydrate()),
  )
