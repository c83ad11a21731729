import type { DesktopInput } from 'tamber-shared/remote-desktop/input'
import type { LiveScreenButton, LiveScreenPlatform } from 'tamber-shared/remote-desktop/live-screens'
import type {
  DesktopDisplay,
  DesktopDisplayMode,
  DesktopWindow,
  RemoteDesktopCursor,
} from 'tamber-shared/remote-desktop/protocol'
import type { DesktopIceCandidate } from 'tamber-shared/remote-desktop/video-path'

/** A surface is a display, by its id, or with one of these before the id, a single window or a device. */
export const WINDOW_SURFACE = 'window:'
export const DEVICE_SURFACE = 'device:'

export interface ScreenSize {
  width: number
  height: number
}
export interface VideoOffer {
  surfaceId: string
  sdp: string
  attemptId: string
  fps: number
  /** Bits per second; 0 leaves it to the screen. */
  bitrate: number
  /** With what the computer plays. */
  audio: boolean
}
/** A phone or tablet on the computer's bench. */
export interface DeviceScreen {
  id: string
  name: string
  platform: LiveScreenPlatform
  keyboard: boolean
  buttons: LiveScreenButton[]
}
/** What a person at the desk would notice. */
export interface Desk {
  /** Keys and buttons that are down. */
  held: string[]
  isLocked: boolean
  isMuted: boolean
  /** Nobody at the desk sees what is done. */
  isCovered: boolean
  /** What the device on the bench shows, and the note on it. */
  device: string
  deviceNote: string
}

/** The screen, keyboard and pointer of a computer, whatever they are made of. */
export interface HostScreen {
  displays(): Promise<DesktopDisplay[]>
  devices(): Promise<DeviceScreen[]>
  /** As it is now; null when it is gone. */
  surface(surfaceId: string): Promise<DesktopDisplay | null>
  picture(surfaceId: string, withPointer: boolean): Promise<{ jpeg: string; cursor: RemoteDesktopCursor | null }>
  input(surfaceId: string, events: DesktopInput[]): Promise<void>
  desk(): Promise<Desk>
  modes(displayId: string): Promise<DesktopDisplayMode[]>
  /** Null: its own size again. */
  resize(displayId: string, size: ScreenSize | null): Promise<void>
  windows(): Promise<DesktopWindow[]>
  activate(windowId: string): Promise<boolean>
  showDesktop(): Promise<void>
  /** To the work space beside the present one. */
  changeWorkspace(by: 1 | -1): Promise<void>
  openMenu(displayId: string): Promise<void>
  /** The content is empty, or JSON text of what was copied; the version moves with every copy. */
  readClipboard(): Promise<{ content: string; version: string }>
  /** Resolves to the new version, or null when the clipboard no longer is the one that this builds on. */
  writeClipboard(content: string, basedOn?: string): Promise<string | null>
  lock(): Promise<void>
  /** Silent at the desk; who looks from afar still hears it. */
  mute(isMuted: boolean): Promise<void>
  cover(isCovered: boolean): Promise<void>
  /** Begins to send video and resolves with the answer; any earlier video ends. */
  sendVideo(offer: VideoOffer): Promise<string>
  /** Takes the phone's candidates and gives the screen's own from that place on. */
  exchangeIce(
    attemptId: string,
    after: number,
    candidates: DesktopIceCandidate[],
  ): Promise<{ candidates: DesktopIceCandidate[]; complete: boolean }>
  stopVideo(): Promise<void>
  close(): void
}
