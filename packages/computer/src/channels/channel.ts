import type { HostCall } from 'tamber-shared/channels'
import type { Desktop } from '../desktop.ts'
import type { PhoneLink } from '../link/phone-link.ts'

/** The arguments as they arrive: named and counted as the channel says, but from outside and unchecked. */
type Unchecked<Args extends unknown[]> = { [Place in keyof Args]: unknown }
type Handler<Args extends unknown[], Result> = (args: Unchecked<Args>, link: PhoneLink) => Result | Promise<Result>

export interface Channel {
  name: string
  /** Resolves to the answer; a `Refusal` that it throws reaches the phone with its code. */
  answer: (args: unknown[], link: PhoneLink) => unknown
}

/** Serves an operation of `HOST`, whose types the answer must fit, or a channel by its bare name. */
export function serve<Args extends unknown[], Result>(
  call: HostCall<Args, Result> | string,
  handler: Handler<Args, Result>,
): Channel {
  return {
    name: typeof call === 'string' ? call : call.channel,
    answer: (args, link) => handler(args as Unchecked<Args>, link),
  }
}

/** The channels of one topic: a file in this folder, with a line in `all.ts`. */
export type ChannelGroup = (desktop: Desktop) => Channel[]
