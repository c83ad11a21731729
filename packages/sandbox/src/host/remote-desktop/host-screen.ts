import type { DesktopInput } from 'tamber-shared/remote-desktop/input'
import type {
  DesktopDisplay,
  DesktopDisplayMode,
  DesktopWindow,
  RemoteDesktopCursor,
} from 'tamber-shared/remote-desktop/protocol'
import type { DesktopIceCandidate } from 'tamber-shared/remote-desktop/video-path'

export interface ScreenSize {
  width: number
  height: number
}
export interface VideoOffer {
  displayId: string
  sdp: string
  attemptId: string
  fps: number
  /** Bits per second; 0 leaves it to the screen. */
  bitrate: number
  /** With what the computer plays. */
  audio: boolean
}

/** The screen, keyboard and pointer of a computer, whatever they are made of. */
export interface HostScreen {
  displays(): Promise<DesktopDisplay[]>
  picture(displayId: string, withPointer: boolean): Promise<{ jpeg: string; cursor: RemoteDesktopCursor | null }>
  input(displayId: string, events: DesktopInput[]): Promise<void>
  /** What a person at the desk would feel: keys and buttons that are down. */
  held(): Promise<string[]>
  modes(displayId: string): Promise<DesktopDisplayMode[]>
  /** Null: its own size again. */
  resize(displayId: string, size: ScreenSize | null): Promise<DesktopDisplay>
  windows(): Promise<DesktopWindow[]>
  activate(windowId: string): Promise<boolean>
  showDesktop(): Promise<void>
  /** The content is empty, or JSON text of what was copied; the version moves with every copy. */
  readClipboard(): Promise<{ content: string; version: string }>
  /** Resolves to the new version, or null when the clipboard no longer is the one that this builds on. */
  writeClipboard(content: string, basedOn?: string): Promise<string | null>
  lock(): Promise<void>
  isLocked(): Promise<boolean>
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
