/** The program of the page imports nothing else of the protocol: these equal the limits of the file-peer channel. */
export const BLOCK_BYTES = 16_384
export const MAX_OFFSET = 2_147_483_648
export const MAX_CONNECTIONS = 4
export const MAX_CREDIT = 64
/** Blocks that one request of the older form gives, and that one read of the file covers. */
export const BATCH_BLOCKS = 16
export const MAX_CONTROL_LENGTH = 256
export const TICKET = /^[a-f0-9-]{36}$/

export class FilePeerError extends Error {
  readonly code: string
  constructor(code: string) {
    super(code)
    this.name = 'FilePeerError'
    this.code = code
  }
}
