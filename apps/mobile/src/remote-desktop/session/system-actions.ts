/*
 * Turns what a computer's system offers into buttons for the key surface. The chord functions
 * choose key codes by platform, and keyChord makes the down and up events from them. systemActions
 * builds the list from the reported capabilities: desktops with workspace navigation get actions
 * that go through act, the others get search and overview as chords and, where there is a way to
 * it, an entry for windows. Building the list sends nothing; that waits for press.
 */
import { Layers, type LucideIcon, Search } from 'lucide-react-native'
import type { DesktopInput } from 'tamber-shared/remote-desktop/input'
import type { RemoteDesktopCapabilities } from 'tamber-shared/remote-desktop/protocol'
import type { Translate } from '@/i18n/translator'
import { AllWindowsIcon, OmarchyMenuIcon, WorkspaceLeftIcon, WorkspaceRightIcon } from '../keyboard/glyphs'
import type { SystemAction } from '../keyboard/key-surface'

/** Down in this order, up the other way round. */
export const keyChord = (codes: readonly string[]): DesktopInput[] => [
  ...codes.map((code): DesktopInput => ({ kind: 'key', code, down: true })),
  ...codes.toReversed().map((code): DesktopInput => ({ kind: 'key', code, down: false })),
]

/**
 * MetaLeft and KeyD become four events: Meta down, D down, D up, Meta up. Any platform but
 * 'darwin' takes this chord.
 */
export const showDesktopChord = (platform: string) => keyChord(platform === 'darwin' ? ['F11'] : ['MetaLeft', 'KeyD'])
export const overviewChord = (platform: string) =>
  keyChord(platform === 'darwin' ? ['ControlLeft', 'ArrowUp'] : ['MetaLeft', 'Tab'])

/**
 * A platform with no entry here, such as 'linux', gets MetaLeft alone.
 */
const SEARCH: Record<string, string[]> = { darwin: ['MetaLeft', 'Space'], win32: ['MetaLeft', 'KeyS'] }

interface Options {
  capabilities: RemoteDesktopCapabilities
  t: Translate
  send: (events: DesktopInput[]) => void
  openWindows: () => void
  act: (action: 'workspaceLeft' | 'workspaceRight' | 'omarchyMenu') => void
}

/** What this system does by a key of its own. */
export function systemActions({ capabilities, t, send, openWindows, act }: Options): SystemAction[] {
  const { platform, windowActions } = capabilities
  const isMac = platform === 'darwin'
  if (capabilities.workspaceNavigation) {
    // The id does three things: it names the entry, completes the translation key of its label and
    // is the action handed to act. A new one needs a matching text.
    const own = (id: Parameters<typeof act>[0], Icon: LucideIcon): SystemAction => ({
      ...{ id, Icon, label: t(`remoteDesktop.${id}`) },
      press: () => act(id),
    })
    // Returns early, so these desktops get no search, overview or windows entry.
    return [
      ...(capabilities.omarchyMenu ? [own('omarchyMenu', OmarchyMenuIcon)] : []),
      ...[own('workspaceLeft', WorkspaceLeftIcon), own('workspaceRight', WorkspaceRightIcon)],
    ]
  }
  const actions: SystemAction[] = [
    {
      ...{ id: 'search', label: isMac ? 'Spotlight' : t('remoteDesktop.keySearch'), Icon: Search },
      press: () => send(keyChord(SEARCH[platform] ?? ['MetaLeft'])),
    },
    {
      ...{ id: 'overview', label: isMac ? 'Mission Control' : t('remoteDesktop.keyTaskView'), Icon: Layers },
      press: () => send(overviewChord(platform)),
    },
  ]
  // The phone's own list goes before the Mac's chord. With neither, the list ends after search and
  // overview.
  if (windowActions)
    actions.push({ id: 'windows', label: t('remoteDesktop.allWindows'), Icon: AllWindowsIcon, press: openWindows })
  else if (isMac)
    actions.push({
      ...{ id: 'windows', label: t('remoteDesktop.keyAppWindows'), Icon: AllWindowsIcon },
      press: () => send(keyChord(['ControlLeft', 'ArrowDown'])),
    })
  return actions
}
