/*
 * Chooses the texts for an empty home. The kind is decided first, and only when no computer can be
 * used does the code look for a reason and the names that go with it. Reason and kind both become
 * parts of the text keys, so a new value of either needs its own title and copy.
 */
import { i18n } from '@/i18n/i18n'
import { presentationText, type TextSource } from '@/labels/presentation-text'
import type { HomeDeviceInput } from './home-device-filters'
import type { HomeEmptyKind, HomeNoDevice, MobileHomePresentation } from './home-presentation-types'

type EmptyState = Pick<MobileHomePresentation, 'emptyKind' | 'emptyNoDevice' | 'emptyTitle' | 'emptyCopy'>

/** Why nothing is listed, and what the user can do about it. */
export function homeEmptyState(
  devices: readonly HomeDeviceInput[],
  { isSearch, isArchive }: { isSearch: boolean; isArchive: boolean },
  localizer: TextSource,
): EmptyState {
  const text = (key: string, values?: Record<string, unknown>) =>
    presentationText(localizer, `devices.presentation.home.${key}`, '', values)
  const emptyKind = emptyKindOf(devices, isSearch, isArchive)
  const emptyNoDevice = emptyKind === 'noDevice' ? unusableDevices(devices) : undefined
  // With no computers at all, or none in a listed state, there is no reason to name, and the
  // general texts for `noDevice` below are used.
  if (emptyNoDevice) {
    const names = quotedNames(emptyNoDevice.devices.map(({ name }) => name))
    const key = `noDevice.${emptyNoDevice.reason}`
    return {
      emptyKind,
      emptyNoDevice,
      emptyTitle: text(`${key}.title`, { names }),
      emptyCopy: text(`${key}.copy`, { names }),
    }
  }
  return { emptyKind, emptyTitle: text(`empty.${emptyKind}.title`), emptyCopy: text(`empty.${emptyKind}.copy`) }
}

function emptyKindOf(devices: readonly HomeDeviceInput[], isSearch: boolean, isArchive: boolean): HomeEmptyKind {
  if (isSearch) return 'search'
  // Also true for an empty list. A computer without `canOpen` counts as usable; only an explicit
  // false rules it out.
  if (!devices.some(({ canOpen }) => canOpen !== false)) return 'noDevice'
  return isArchive ? 'archived' : 'noTasks'
}

/**
 * The order is the precedence. With two computers offline and one `remote_disabled`, the reason is
 * `remoteDisabled` and only that one computer is named.
 */
const REASONS = [
  ['remote_disabled', 'remoteDisabled'],
  ['access_revoked', 'accessRevoked'],
  ['offline', 'offline'],
] as const

/** The reason that the user can do most about, with the computers that it keeps away. */
function unusableDevices(devices: readonly HomeDeviceInput[]): HomeNoDevice | undefined {
  for (const [state, reason] of REASONS) {
    const named = devices.filter((device) => device.state === state)
    if (named.length > 0) return { reason, devices: named.map(({ name }) => ({ name })) }
  }
  return undefined
}

function quotedNames(names: readonly string[]): string {
  const quoted = names.map((name) => `“${name}”`)
  try {
    return new Intl.ListFormat(i18n.language, { style: 'long', type: 'conjunction' }).format(quoted)
  } catch {
    // `Intl.ListFormat` may be absent from the JavaScript engine or reject the language tag. Plain
    // commas then keep the empty screen from failing.
    return quoted.join(', ')
  }
}
