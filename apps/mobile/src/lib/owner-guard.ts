import { checkedBy } from 'tamber-shared/checked-by'
import { CodedError } from './coded-error'

/** Work that may outlive what it was started for (an account, a route, a request) holds a token and asks before it acts. */
export interface OwnerToken {
  readonly isCurrent: () => boolean
  /** Throws once the owner has changed. */
  readonly check: () => void
  /** The work's result, unless the owner changed while it ran: then it rejects. */
  readonly guard: <Result>(work: Promise<Result>) => Promise<Result>
}

function captureOwner(
  isCurrent: () => boolean,
  superseded: () => Error = () => new CodedError('SUPERSEDED'),
): OwnerToken {
  const check = () => {
    if (!isCurrent()) throw superseded()
  }
  return { isCurrent, check, guard: checkedBy(check) }
}

/** A counter that names the present owner. */
export class Generation {
  private count = 0

  get value(): number {
    return this.count
  }
  /** Supersedes all tokens captured before; gives the new owner's. */
  next(superseded?: () => Error): OwnerToken {
    this.count++
    return this.capture(superseded)
  }
  capture(superseded?: () => Error): OwnerToken {
    const captured = this.count
    return captureOwner(() => this.count === captured, superseded)
  }
}
