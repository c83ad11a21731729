/*
 * Turns the host's way of opening a screen into what the remote desktop channel works with:
 * viewings and clipboard transfers over one and the same screen, or null when the host opens none.
 */
import type { SharedScreen } from '../channels/remote-desktop.ts'
import type { HostOptions } from '../types.ts'
import { ClipboardTransfers } from './clipboard-transfers.ts'
import { Viewings } from './viewings.ts'

export function shareScreen({ openScreen, workFolder, clock }: HostOptions): SharedScreen | null {
  const screen = openScreen?.(workFolder)
  if (!screen) return null
  const permissions = { screenRecording: 'granted', accessibility: 'granted' }
  const clipboard = new ClipboardTransfers(screen)
  return {
    screen,
    clipboard,
    viewings: new Viewings(screen, clock),
    settings: { enabled: true, permissions, video: true, sound: true, workspaces: false },
  }
}
