import { RelayJoinError } from '@/device-link/client/self-hosted/relay-join-error'
import { CodedError } from '@/lib/coded-error'

/** The computer that offers a relay could not be asked for an invitation, or gave none. */
export class RelayAccountJoinError extends CodedError {
  constructor(code: 'ACCOUNT_DIRECTORY_UNAVAILABLE' | 'OWNER_UNAVAILABLE' | 'RELAY_UNAVAILABLE') {
    super(code)
    this.name = 'RelayAccountJoinError'
  }
}

const TEXT_KEYS = {
  UNREACHABLE: 'relay.errors.unreachable',
  NOT_A_RELAY: 'relay.errors.notRelay',
  INCOMPATIBLE: 'relay.errors.incompatible',
  ACCOUNT_MISMATCH: 'relay.errors.accountMismatch',
  CODE_INVALID: 'relay.errors.codeInvalid',
  RATE_LIMITED: 'relay.errors.rateLimited',
  REJECTED: 'relay.errors.rejected',
  EXPIRED: 'relay.errors.expired',
  OWNER_MISMATCH: 'relay.errors.ownerMismatch',
  CANCELLED: 'relay.join.cancelled',
  FAILED: 'relay.errors.failed',
  SAVE_FAILED: 'relay.errors.saveFailed',
  OWNER_UNAVAILABLE: 'relay.errors.ownerUnavailable',
  RELAY_UNAVAILABLE: 'relay.errors.relayUnavailable',
  ACCOUNT_DIRECTORY_UNAVAILABLE: 'relay.errors.accountDirectoryUnavailable',
}
export type JoinErrorCode = keyof typeof TEXT_KEYS

export const joinErrorText = (code: JoinErrorCode): string => TEXT_KEYS[code]

export function joinErrorCode(error: unknown): JoinErrorCode {
  const isOurs = error instanceof RelayJoinError || error instanceof RelayAccountJoinError
  return isOurs && error.code in TEXT_KEYS ? (error.code as JoinErrorCode) : 'FAILED'
}

/** After these another try can help, as long as nobody has been asked to let this phone in. */
export const mayJoinAgain = (code: JoinErrorCode): boolean =>
  code === 'UNREACHABLE' || code === 'RATE_LIMITED' || code === 'FAILED'
