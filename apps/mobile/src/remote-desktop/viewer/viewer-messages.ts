/*
 * Types the messages between the app and the viewer page as two unions told apart by `type`:
 * ViewerCommand goes to the page and ViewerNews comes back. Apart from `ready` and `viewport`,
 * news carries an epoch, and RemoteDesktopViewerMedia ignores video messages whose epoch isn't the
 * current lease. Types check nothing at run time; readViewerNews tests only the `type` of parsed
 * text and, for `input`, its events.
 */
import type { DesktopInput } from 'tamber-shared/remote-desktop/input'
import type { RemoteDesktopCursor } from 'tamber-shared/remote-desktop/protocol'
import type { DesktopIceCandidate } from 'tamber-shared/remote-desktop/video-path'
import type { DesktopIceServer } from '../viewing/ice-servers'

export type InputMode = 'touch' | 'pointer'

/** What the app tells the page that shows the screen. */
export type ViewerCommand =
  | {
      type: 'init'
      epoch: string
      width: number
      height: number
      trickleIce: boolean
      /** It may take another shape by itself: a window, or a device that is turned. */
      reshapes: boolean
      audio: boolean
    }
  | { type: 'stop'; preserveFrame: boolean; epoch?: string }
  | { type: 'frame'; jpeg: string; cursor?: RemoteDesktopCursor | null }
  | { type: 'control'; enabled: boolean; release?: true }
  | { type: 'mode'; mode: InputMode | 'pan' | 'device' }
  | { type: 'events'; events: DesktopInput[] }
  | { type: 'releaseInput' }
  | { type: 'resume' }
  | { type: 'focusText'; focused: boolean }
  | { type: 'videoSettings'; audio: boolean; width?: number; height?: number; restore?: boolean }
  | { type: 'displayGeometry'; width: number; height: number; restore: boolean }
  | { type: 'networkStatus'; text: string }
  | { type: 'mouseButtons'; enabled: boolean; labels: { left: string; right: string; wheel: string } }
  | { type: 'nativeTouchpad'; phase: 'start' | 'end' }
  | { type: 'nativeTouchpad'; dx: number; dy: number }
  | { type: 'nativeTouchpad'; tap: true }
  | { type: 'fit' | 'fill' }
  | { type: 'pipPolicy'; enabled: boolean; label: string }
  | { type: 'presentation'; enabled: false }
  | { type: 'iceConfig'; iceServers: DesktopIceServer[] }
  | { type: 'answer'; sdp: string }
  | { type: 'fallback'; retry: boolean; capturePending: boolean }
  | { type: 'ice'; exchangeId: number; error: true }
  | {
      type: 'ice'
      /**
       * Copied unchanged from the page's `ice` news, so the page can pair an answer, or an error,
       * with its question.
       */
      exchangeId: number
      next: number
      complete: boolean
      candidates: DesktopIceCandidate[]
    }

/** What the page tells the app. The epoch is the lease of the viewing that it is about. */
export type ViewerNews =
  | { type: 'ready' }
  | { type: 'input'; epoch: string; events: DesktopInput[] }
  | { type: 'viewport'; width: number; height: number }
  | { type: 'picture'; epoch: string }
  | { type: 'liveVideo'; epoch: string; playing: boolean }
  | {
      type: 'networkStats'
      epoch: string
      transport: 'video' | 'direct' | 'relay'
      bytesPerSecond: number
      latencyMs: number | null
    }
  | { type: 'pip'; epoch: string; ready: boolean; active: boolean }
  | { type: 'rtcDiagnostics'; epoch: string; report: object }
  | { type: 'iceConfig'; epoch: string; attemptId: string }
  | { type: 'offer'; epoch: string; attemptId: string; sdp: string }
  | {
      type: 'ice'
      epoch: string
      /**
       * Has to equal the attempt that the last `iceConfig` or `offer` made current; otherwise the
       * message is ignored.
       */
      attemptId: string
      exchangeId: number
      /**
       * Has to pass isDesktopIceCursor before the computer is asked; a bad one gets no reply, not
       * even an error.
       */
      after: number
      candidates: DesktopIceCandidate[]
    }
