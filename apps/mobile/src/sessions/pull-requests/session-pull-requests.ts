import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import { readFitting, readFlag, readNumber } from '@/lib/read-record'
import {
  isPrReference,
  MAX_STATUS_QUERIES,
  type PrReference,
  type PrStatus,
  prStatusKey,
  prStatusQuery,
  remotePrStatuses,
} from './pr-status'

/** A pull request as a computer remembers it with a session. */
export interface PrRef extends PrReference {
  readonly id?: string
  readonly lastSeenAt?: number
  readonly pinned?: boolean
  readonly priority?: number
}
export interface PrWithStatus {
  readonly ref: PrRef
  /** The last one known. */
  readonly status: PrStatus | null
}
export interface HomeSessionPrInfo extends PrWithStatus {
  /** The session's other pull requests, where they were asked for. */
  readonly additional?: readonly PrWithStatus[]
}

export const readPrRef = (value: unknown): PrRef | null => (isPrReference(value) ? value : null)
const validRefs = (list: unknown): PrRef[] => readFitting(list, readPrRef)
const seenAt = ({ lastSeenAt }: PrRef): number => readNumber(lastSeenAt) ?? 0

export const latestPrRef = (list: unknown): PrRef | null =>
  validRefs(list).reduce<PrRef | null>((latest, ref) => (latest && seenAt(latest) >= seenAt(ref) ? latest : ref), null)

function mostRelevantRefs(list: unknown): PrRef[] {
  const rank = ({ pinned, priority }: PrRef) => [readFlag(pinned) ? 1 : 0, readNumber(priority) ?? 0] as const
  const compare = (a: PrRef, b: PrRef) => rank(b)[0] - rank(a)[0] || rank(b)[1] - rank(a)[1] || seenAt(b) - seenAt(a)
  return validRefs(list).sort(compare).slice(0, MAX_STATUS_QUERIES)
}

/** The status that was known of a pull request. */
export function knownPrStatus(info: HomeSessionPrInfo | null, ref: PrReference): PrStatus | null {
  const key = prStatusKey(ref)
  return [info, ...(info?.additional ?? [])].find((entry) => entry && prStatusKey(entry.ref) === key)?.status ?? null
}

export interface PrRead extends Promise<HomeSessionPrInfo | null> {
  cancel(): void
}

/** Asks the session's computer; what it cannot say stays as it was known. */
export function loadHomeSessionPr(
  invoke: DeviceInvoke,
  deviceId: string,
  sessionId: string,
  previous: HomeSessionPrInfo | null = null,
  related = false,
): PrRead {
  let cancelled = false
  const read = async (): Promise<HomeSessionPrInfo | null> => {
    const list = await invoke(deviceId, 'git-context:pr-refs:list', [sessionId])
    if (cancelled) return previous
    const latest = latestPrRef(list)
    if (!latest) return null
    const refs = related ? mostRelevantRefs(list) : [latest]
    const call = async (channel: string, args: unknown[]) => {
      if (cancelled) throw new Error('PR read superseded')
      return invoke(deviceId, channel, args)
    }
    const statuses = await remotePrStatuses(refs.map(prStatusQuery), sessionId, call).catch(() => [])
    const [main, ...additional] = refs.map((ref) => {
      const status = statuses.find((entry) => prStatusKey(entry) === prStatusKey(ref))
      const known = knownPrStatus(previous, ref)
      // One row has room for a failure; among several links the last good word says more.
      return { ref, status: (related && !status?.ok ? known : null) ?? status ?? known }
    })
    return { ...(main as PrWithStatus), ...(related && { additional }) }
  }
  return Object.assign(read(), {
    cancel: () => {
      cancelled = true
    },
  })
}
