import { type Clock, sleep, systemClock } from 'tamber-shared/clock'
import { Refusal } from '../server/reply.ts'

/** Something that goes wrong with HTTP requests. */
export interface HttpFault {
  /** Path, or its beginning when it ends in "*". */
  path: string
  method?: string
  /** Answer with this refusal; without a status the request is only late. */
  status?: number
  code?: string
  retryAfterSeconds?: number
  delayMs?: number
  /** How fast the answer comes, as on a bad link. */
  bytesPerSecond?: number
  /** The request is done, and its answer never comes. */
  losesAnswer?: boolean
  /** Over after so many requests. */
  times?: number
}

export type AnswerFault = Pick<HttpFault, 'bytesPerSecond' | 'losesAnswer'>

export interface HttpFaults {
  add(fault: HttpFault): void
  clear(): void
  /** The fault that this request meets; counts as one of its times. */
  hit(method: string, path: string): HttpFault | null
  /** Resolves to what happens to the answer, where something does. */
  beforeRoute(method: string, path: string): Promise<AnswerFault | undefined>
}

export function createHttpFaults(clock: Clock = systemClock): HttpFaults {
  let faults: (HttpFault & { left: number })[] = []
  const fits = (fault: HttpFault, method: string, path: string) =>
    (!fault.method || fault.method === method) &&
    (fault.path.endsWith('*') ? path.startsWith(fault.path.slice(0, -1)) : path === fault.path)

  const hit: HttpFaults['hit'] = (method, path) => {
    const fault = faults.find((candidate) => candidate.left > 0 && fits(candidate, method, path))
    if (fault) fault.left -= 1
    return fault ?? null
  }

  return {
    hit,
    add: (fault) => void faults.push({ ...fault, left: fault.times ?? Number.POSITIVE_INFINITY }),
    clear() {
      faults = []
    },
    async beforeRoute(method, path) {
      if (path.startsWith('/__sandbox/') || method === 'OPTIONS') return
      const fault = hit(method, path)
      if (!fault) return
      const { delayMs, status, code = 'REFUSED_ON_REQUEST', retryAfterSeconds } = fault
      if (delayMs) await sleep(delayMs, clock)
      if (!status) return fault
      const headers: Record<string, string> =
        retryAfterSeconds === undefined ? {} : { 'retry-after': String(retryAfterSeconds) }
      throw new Refusal(status, code, 'Refused on request', { headers })
    },
  }
}
