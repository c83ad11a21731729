import type { LiveScreenReference } from 'tamber-shared/remote-desktop/live-screens'
import type { RemoteDesktopCapabilities, RemoteDesktopLease } from 'tamber-shared/remote-desktop/protocol'
import type { RemoteDesktopVideoSettings } from 'tamber-shared/remote-desktop/video-path'
import type { Clock } from '@/lib/clock'
import type { Store } from '@/lib/store'
import type { RememberedResolution } from '../preferences/remembered-resolution'
import type { InputMode, ViewerCommand } from '../viewer/viewer-messages'
import type { DesktopIceServer } from '../viewing/ice-servers'
import type { DesktopRequester, RemoteDesktopViewerSession } from '../viewing/viewer-session'

export type DesktopStatus = 'connecting' | 'reconnecting' | 'compatibility' | 'live' | 'disconnected'
export type VideoQuality = RemoteDesktopVideoSettings['quality']

/** What is shown: a whole display, or one of these alone. */
export interface DesktopSubject {
  /** A window that the computer has handed over. */
  handoff?: string
  /** The device screen of a plugin. */
  screen?: LiveScreenReference
}

export interface DesktopState {
  status: DesktopStatus
  /** Names the sentence of a failure that waits for the user. */
  failure: string | null
  capabilities: RemoteDesktopCapabilities | null
  lease: RemoteDesktopLease | null
  isConnecting: boolean
  /** Something of the computer can be seen, maybe from before. */
  hasPicture: boolean
  viewOnly: boolean
  /** The display has the shape of this phone. */
  isFitted: boolean
  quality: VideoQuality
  /** Names the sentence for a wish that could not be met; the viewing goes on. */
  notice: 'audioUnavailable' | 'pipUnavailable' | null
  /** The picture in a small window over others: whether this device can, and does. */
  floating: { ready: boolean; active: boolean }
  /** How often the page of the picture has begun; it knows nothing of what it was told before. */
  viewerLoads: number
}

export interface DesktopPreferences {
  inputMode: InputMode
  lockOnExit: boolean
  idleMinutes: number
  audio: boolean
}

export interface DesktopConnectionDeps {
  subject?: DesktopSubject
  request: DesktopRequester
  openLink: () => Promise<unknown>
  /** The link stands, and the user has the screen before them. */
  mayConnect: () => boolean
  post: (command: ViewerCommand) => void
  reloadViewer: () => void
  preferences: () => DesktopPreferences
  loadIce: () => Promise<DesktopIceServer[]>
  /** Another phone has the screen. */
  askTakeover: (answer: (takesOver: boolean) => void) => void
  onLockFailed: () => void
  resolutions: {
    read: (displayId: string) => Promise<RememberedResolution | null>
    remember: (displayId: string, record: RememberedResolution | null) => void
    /** The window that the display was fitted to: in another one it would not fit. */
    window: () => { width: number; height: number }
  }
  clock?: Clock
}

/** What the parts of a connection share. */
export interface ConnectionParts {
  deps: DesktopConnectionDeps
  clock: Clock
  session: RemoteDesktopViewerSession
  state: Store<DesktopState>
  /** The lease has changed: everybody shall know. */
  publishLease: () => void
}

export const initialDesktopState: DesktopState = {
  ...{ status: 'connecting', failure: null, capabilities: null, lease: null },
  ...{ isConnecting: false, hasPicture: false, viewOnly: false, isFitted: false, quality: 'auto' },
  ...{ notice: null, floating: { ready: false, active: false }, viewerLoads: 0 },
}
