/*
 * Describes the native module for handhelds and looks it up by name. The lookup gives null on
 * devices without it, which is also the test for whether handheld mode is supported.
 */
import { findNativeModule } from '@/platform/device/native-module'

export interface HandheldDisplay {
  id: number
  isDefault: boolean
}

interface Subscription {
  remove(): void
}

/** The part of the app that knows a handheld's keys and displays. */
export interface HandheldModule {
  configure(mode: { enabled: boolean; voiceKeyCode: number; focusColor: string }): Promise<void>
  getDisplays(): HandheldDisplay[]
  moveToDisplay(id: number): Promise<void>
  getGamepads(): string[]
  setCapturing(capturing: boolean): Promise<void>
  addListener(event: 'onVoiceKey', listener: (event: { phase: string }) => void): Subscription
  addListener(event: 'onKeyCaptured', listener: (event: { keyCode: number; name: string }) => void): Subscription
}

export const handheldModule = (): HandheldModule | null => findNativeModule<HandheldModule>('zephynHandheld')
export const isHandheldModeSupported = (): boolean => handheldModule() !== null

/**
 * Takes the first display that is not the default one, in the order given; null when there is no
 * other.
 */
export function pickSecondaryDisplay(displays: readonly HandheldDisplay[]): HandheldDisplay | null {
  return displays.find((display) => !display.isDefault) ?? null
}
