/** Codes that the phone raises itself. A relay's own refusals come through with whatever code the relay names. */
export type DeviceLinkErrorCode =
  | 'NOT_CONNECTED'
  | 'BACKPRESSURE'
  | 'LINK_NOT_OPEN'
  | 'PAYLOAD_TOO_LARGE'
  | 'VERSION_MISMATCH'
  | 'BAD_REQUEST'
  | 'ACCESS_REVOKED'
  | 'DEVICE_OFFLINE'
  | 'REMOTE_DISABLED'
  | 'DEVICE_UNRESPONSIVE'
  | 'CHANNEL_NOT_ALLOWED'
  | 'INVOKE_TIMEOUT'
  | 'CANCELLED'

/** A failure of the road to a computer, or of the computer's answer. */
export class DeviceLinkError extends Error {
  readonly code: string
  /** True once the request was written: the computer may have acted on it, so nobody repeats it unasked. */
  inFlight?: boolean

  constructor(code: DeviceLinkErrorCode | (string & {}), message: string) {
    super(message)
    this.name = 'DeviceLinkError'
    this.code = code
  }
}

export function isInFlightDeviceLinkError(error: unknown): boolean {
  return error instanceof DeviceLinkError && error.inFlight === true
}
