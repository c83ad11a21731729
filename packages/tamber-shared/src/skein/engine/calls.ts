/*
 * Calls a peer by sending one handshake datagram again and again until a valid answer arrives or
 * the patience runs out. `start` files the call under a random number, and `take` hands an
 * incoming answer to the call with that number. Success, timeout and `cancelAll` all remove the
 * entry and stop the timer.
 */
import type { Clock, Timer } from '../../clock.ts'
import { SkeinError } from '../skein-error.ts'
import { type Agreement, call, type HandshakeKeys, randomNumber } from './handshake.ts'
import type { Path } from './paths.ts'

const FIRST_REPEAT_MS = 200
const MAX_REPEAT_MS = 500

interface OpenCall {
  answered(message: Uint8Array, path: Path): void
  cancel(): void
}
export interface AnsweredCall {
  agreement: Agreement
  /** This side's own for the connection. */
  number: number
  path: Path
}

/** Calls that wait for their answer, by the caller's number. */
export class Calls {
  private readonly keys: HandshakeKeys
  private readonly clock: Clock
  private readonly open = new Map<number, OpenCall>()

  constructor(keys: HandshakeKeys, clock: Clock) {
    this.keys = keys
    this.clock = clock
  }

  /** Repeats itself until the holder of the key answers, or nobody has for so long. */
  start(peer: Uint8Array, path: Path, patienceMs: number): Promise<AnsweredCall> {
    const { keys, clock, open } = this
    const number = randomNumber(keys.randomBytes)
    const { datagram, complete } = call(keys, number, peer)
    return new Promise((resolve, reject) => {
      const endsAt = clock.monotonic() + patienceMs
      let timer: Timer | null = null
      const end = () => {
        open.delete(number)
        clock.clearTimeout(timer)
      }
      const cancel = () => {
        end()
        reject(new SkeinError('PEER_UNREACHABLE'))
      }
      const repeat = (delay: number) => {
        // Checked only when a repeat is due. With a patience of 1000 ms it sends at 0, 200 and 600
        // ms, and gives up at 1100 ms.
        if (clock.monotonic() >= endsAt) {
          cancel()
          return
        }
        path.send(datagram)
        timer = clock.setTimeout(() => repeat(Math.min(MAX_REPEAT_MS, 2 * delay)), delay)
      }
      const answered = (message: Uint8Array, path: Path) => {
        const agreement = complete(message)
        // A wrong answer does not end the call: the right one may still come.
        if (!agreement) return
        end()
        // This is the path that brought the answer, which may differ from the one called on.
        resolve({ agreement, number, path })
      }
      // Filed before the first sending: with no patience at all, `repeat` cancels at once, and an
      // entry made afterwards would stay.
      open.set(number, { answered, cancel })
      repeat(FIRST_REPEAT_MS)
    })
  }
  /** What came as an answer; only the right one counts. */
  take(number: number, message: Uint8Array, path: Path): void {
    // An answer to a call that has ended finds no entry and is ignored.
    this.open.get(number)?.answered(message, path)
  }
  cancelAll(): void {
    for (const { cancel } of [...this.open.values()]) cancel()
  }
}
