import { isRecord } from '../is-record.ts'
import type { LiveScreenButton, LiveScreenPlatform, LiveScreenReference } from './live-screens.ts'

/** Everything that phones do with a computer's screen: one request record in, its answer out. */
export const REMOTE_DESKTOP_CHANNEL = 'device-link:remote-desktop:v1'
/** So long a computer waits for the next heartbeat of its viewer. */
export const REMOTE_DESKTOP_LEASE_MS = 12_000
export const REMOTE_DESKTOP_IDLE_MINUTES: readonly number[] = [0, 1, 5, 10, 15, 30]
export const REMOTE_DESKTOP_DEFAULT_IDLE_MINUTES = 5
export const REMOTE_DESKTOP_MAX_FRAME_BYTES = 180_000
/** The same as Base64. */
export const MAX_FRAME_CHARS = Math.ceil(REMOTE_DESKTOP_MAX_FRAME_BYTES / 3) * 4
export const REMOTE_DESKTOP_MAX_CLIPBOARD_CHARS = 16_384
export const DESKTOP_INPUT_MAX_EVENTS = 64
export const REMOTE_DESKTOP_VIDEO_QUALITIES = ['auto', 'saver', 'hd'] as const

export const isRemoteDesktopIdleMinutes = (value: unknown): value is number =>
  REMOTE_DESKTOP_IDLE_MINUTES.includes(value as number)

export interface DesktopDisplay {
  id: string
  width: number
  height: number
  name?: string
  primary?: boolean
}
export interface DesktopDisplayMode {
  id: string
  width: number
  height: number
  current: boolean
}
export interface DesktopWindow {
  id: string
  title: string
  app: string
}
export interface DesktopPermissions {
  screenRecording?: string
  accessibility?: string
}
/** Nothing is missing; a system without such a permission does not need it. */
export const desktopPermissionReady = (state: unknown): boolean => state === 'granted' || state === 'notRequired'

const FLAGS = [
  'automaticReconnect',
  'connectionTakeover',
  'autoControl',
  'videoSettings',
  'trickleIce',
  'cursorOverlay',
  'channelRequests',
  'backgroundViewing',
  'viewerHidden',
  'systemAudio',
  'handoffWindow',
  'liveScreens',
  'windowActions',
  'workspaceNavigation',
  'omarchyMenu',
  'displayModes',
  'viewerDisplay',
  'viewerDisplayRestore',
  'resolutionRestore',
  'liveDisplaySwitch',
  'lockOnExit',
  'idleLock',
  'privacyScreen',
  'hostMute',
  'clipboardSync',
  'clipboardInline',
  'clipboardContent',
] as const
export type DesktopCapabilityFlag = (typeof FLAGS)[number]

/** What a computer offers. A flag counts only when it is true. */
export interface RemoteDesktopCapabilities extends Partial<Record<DesktopCapabilityFlag, boolean>> {
  version: number
  enabled: boolean
  canControl: boolean
  platform: string
  displays: DesktopDisplay[]
  permissions?: DesktopPermissions
}

/** The device whose screen is shown. */
export interface LiveScreenLease extends LiveScreenReference {
  name: string
  platform?: LiveScreenPlatform
  /** It takes typed text. */
  keyboard?: boolean
  buttons?: LiveScreenButton[]
}

export interface RemoteDesktopLease {
  /** Named in every later request, and given back as it came. */
  lease: string
  display: DesktopDisplay
  controlling: boolean
  window?: { app: string }
  screen?: LiveScreenLease
}

/** The pointer, when the computer leaves it out of its still pictures. */
export interface RemoteDesktopCursor {
  visible: boolean
  x: number
  y: number
  width: number
  height: number
  hotX: number
  hotY: number
  png: string
}

const PNG_BASE64 = /^iVBORw0KGgo[A-Za-z0-9+/]*={0,2}$/
const MAX_CURSOR_CHARS = 65_536
const MAX_CURSOR_SIDE = 256

export const isPngText = (value: unknown): value is string => typeof value === 'string' && PNG_BASE64.test(value)

export function isRemoteDesktopCursor(value: unknown): value is RemoteDesktopCursor {
  if (!isRecord(value) || typeof value.visible !== 'boolean') return false
  const isWithin = (number: unknown, max: unknown) =>
    typeof number === 'number' && number >= 0 && number <= (max as number)
  const isSide = (side: unknown) => isWithin(side, MAX_CURSOR_SIDE) && side !== 0
  return (
    isWithin(value.x, 1) &&
    isWithin(value.y, 1) &&
    isSide(value.width) &&
    isSide(value.height) &&
    isWithin(value.hotX, value.width) &&
    isWithin(value.hotY, value.height) &&
    isPngText(value.png) &&
    value.png.length <= MAX_CURSOR_CHARS
  )
}

/** The flags of an answer that are really true. */
export const readFlags = (record: Record<string, unknown>): Partial<Record<DesktopCapabilityFlag, boolean>> =>
  Object.fromEntries(FLAGS.filter((flag) => record[flag] === true).map((flag) => [flag, true]))
