import { CodedError } from '@/lib/coded-error'

/** Joining a relay failed; `code` says how, and whether another try can help. */
export class RelayJoinError extends CodedError {
  constructor(code: string, message: string) {
    super(code, message)
    this.name = 'RelayJoinError'
  }
}
