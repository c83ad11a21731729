import type { DesktopInput } from './records.ts'

export const REMOTE_DESKTOP_CHANNEL = 'device-link:remote-desktop:v1'

export interface DesktopInputRequest {
  op: 'input'
  lease: unknown
  events: DesktopInput[] // 1 to DESKTOP_INPUT_MAX_EVENTS, in order
}
export const DESKTOP_INPUT_MAX_EVENTS = 64
export interface DesktopHeartbeatRequest {
  op: 'heartbeat'
  lease: unknown
  idleMinutes: number
  lockOnExit: boolean
}
export interface DesktopDisplayDetails {
  name?: string
  primary?: boolean
}

/** Viewer page → app, beside the media messages; JSON text, taken only from the app's own frame. */
export type DesktopViewerMessage =
  | { type: 'ready' }
  | { type: 'input'; epoch: unknown; events: DesktopInput[] }
  | { type: 'viewport'; width: number; height: number }
  | { type: 'picture'; epoch: unknown }
  | { type: 'liveVideo'; playing: boolean }
  | { type: 'pip'; ready: boolean; active: boolean }
  | { type: 'networkStats'; transport: 'video' | 'direct' | 'relay'; bytesPerSecond: number; latencyMs: number | null }
  | { type: 'rtcDiagnostics'; report: object }
