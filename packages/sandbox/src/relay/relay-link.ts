import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'

/** The far end of one connection: a WebSocket, or a computer in this process. */
export interface Wire {
  send(text: string): void
  close(code: number, reason: string): void
  /** Bytes accepted but not yet on their way. */
  bufferedBytes(): number
}

/** Who opened a connection; proved before the relay hears of it. */
export interface Member {
  accountId: string
  deviceId: string
  /** When the device signed in. A removed device needs a newer sign-in to come back. */
  signedInAt: number
  /** Its sign-in: when that ends, so does the connection. */
  sessionId: string
}

/** The relay's end of one connection. */
export interface RelayLink {
  readonly member: Member
  receive(text: string): void
  /** The far end is gone. */
  closed(): void
}

/** Stands between the relay and its devices; faults on request live behind it. */
export interface FrameGate {
  /** Calls `deliver` once, several times, later or never. */
  pass(receiver: Member, envelope: DeviceLinkEnvelope, deliver: () => void): void
  /** False while the relay plays dead for this device. */
  hears(sender: Member): boolean
  /** Forgets what it still holds back for this device. */
  release(receiver: Member): void
}
