import type { HostCall } from 'tamber-shared/channels'

/** The table of host channels as functions: same names, same arguments, the host's answer as a promise. */
export type HostOperations<Calls> = {
  [Name in keyof Calls]: Calls[Name] extends HostCall<infer Args, infer Result>
    ? (...args: Args) => Promise<Result>
    : HostOperations<Calls[Name]>
}

export type HostInvoke = <Result>(channel: string, args?: unknown[]) => Promise<Result>

export function bindHostCalls<Calls extends object>(calls: Calls, invoke: HostInvoke): HostOperations<Calls> {
  const operations = Object.entries(calls).map(([name, entry]) => [
    name,
    typeof entry.channel === 'string'
      ? (...args: unknown[]) => invoke(entry.channel, args)
      : bindHostCalls(entry as object, invoke),
  ])
  return Object.fromEntries(operations) as HostOperations<Calls>
}
