/**
 * Keeps a circuit for each computer and decides from it whether a call may go out. A caller takes
 * a ticket from acquire, sends, and hands the ticket back to settle with the outcome. Time-outs of
 * different cohorts add up until the circuit opens; from then on calls are rejected, except for a
 * single probe at a time once the backoff has passed. An answer wipes the history, and a probe
 * that times out doubles the wait. The maps share the device id as key, and the generation ties a
 * ticket to the history it was issued under.
 */
export const BREAKER_FAILURE_THRESHOLD = 3
export const BREAKER_PROBE_BACKOFF_BASE_MS = 10_000
export const BREAKER_PROBE_BACKOFF_MAX_MS = 120_000

/** "inconclusive" neither counts against the computer nor clears what was counted. */
export type SendOutcome = 'responded' | 'timeout' | 'inconclusive'
export interface SendTicket {
  readonly decision: 'allow' | 'probe' | 'reject'
  readonly generation: number
  /**
   * Zero on a probe or a rejection. createCohort starts at 1, so zero names no real cohort.
   */
  readonly cohort: number
}
export interface BreakerOptions {
  failureThreshold?: number
  probeBackoffBaseMs?: number
  probeBackoffMaxMs?: number
  now?: () => number
  onOpenChanged?: (deviceId: string, open: boolean) => void
}

interface Circuit {
  consecutiveTimeouts: number
  open: boolean
  openedAt: number
  probeBackoffMs: number
  probeInFlight: boolean
}

/**
 * Stops calls to a computer that is online but does not answer. Sends that belong together form a cohort and count as
 * one time-out; a ticket issued before the computer's history was wiped settles as nothing.
 */
export function createDeviceResponsivenessBreaker(options: BreakerOptions = {}) {
  const {
    failureThreshold = BREAKER_FAILURE_THRESHOLD,
    probeBackoffBaseMs = BREAKER_PROBE_BACKOFF_BASE_MS,
    probeBackoffMaxMs = BREAKER_PROBE_BACKOFF_MAX_MS,
    now = () => Date.now(),
    onOpenChanged,
  } = options
  const circuits = new Map<string, Circuit>()
  // Raised by wipe and resetAll but not deleted there, so a ticket from before can never match
  // again.
  const generations = new Map<string, number>()
  const cohorts = new Map<string, number>()
  const countedCohorts = new Map<string, Set<number>>()

  const generationOf = (deviceId: string) => generations.get(deviceId) ?? 0
  const probeWaited = (circuit: Circuit) => now() - circuit.openedAt >= circuit.probeBackoffMs

  function createCohort(deviceId: string): number {
    const cohort = (cohorts.get(deviceId) ?? 0) + 1
    cohorts.set(deviceId, cohort)
    return cohort
  }

  function wipe(deviceId: string): void {
    const wasOpen = circuits.get(deviceId)?.open === true
    generations.set(deviceId, generationOf(deviceId) + 1)
    countedCohorts.delete(deviceId)
    circuits.delete(deviceId)
    // Told last, so a listener that asks isOpen already sees the closed state.
    if (wasOpen) onOpenChanged?.(deviceId, false)
  }

  function countTimeout(deviceId: string, cohort: number): void {
    const counted = countedCohorts.get(deviceId) ?? new Set()
    // Three parallel sends of cohort 4 that all time out add one, not three.
    if (counted.has(cohort)) return
    countedCohorts.set(deviceId, counted.add(cohort))
    let circuit = circuits.get(deviceId)
    if (!circuit) {
      circuit = {
        consecutiveTimeouts: 0,
        open: false,
        openedAt: 0,
        probeBackoffMs: probeBackoffBaseMs,
        probeInFlight: false,
      }
      circuits.set(deviceId, circuit)
    }
    circuit.consecutiveTimeouts += 1
    // With a threshold of 3, the first two counted cohorts end here and the third opens the
    // circuit.
    if (circuit.consecutiveTimeouts < failureThreshold) return
    circuit.open = true
    circuit.openedAt = now()
    circuit.probeBackoffMs = probeBackoffBaseMs
    onOpenChanged?.(deviceId, true)
  }

  return {
    createCohort,

    acquire(deviceId: string, cohort?: number, { allowProbe = false } = {}): SendTicket {
      const generation = generationOf(deviceId)
      // Stored even when it is still 0: resetAll walks these keys, and so also outdates tickets of
      // computers that have no circuit yet.
      generations.set(deviceId, generation)
      const circuit = circuits.get(deviceId)
      if (!circuit?.open) return { decision: 'allow', generation, cohort: cohort ?? createCohort(deviceId) }
      // A caller that did not ask for a probe is turned away even when one is due.
      if (circuit.probeInFlight || !allowProbe || !probeWaited(circuit)) {
        return { decision: 'reject', generation, cohort: 0 }
      }
      circuit.probeInFlight = true
      return { decision: 'probe', generation, cohort: 0 }
    },

    settle(deviceId: string, ticket: SendTicket, outcome: SendOutcome): void {
      if (ticket.generation !== generationOf(deviceId)) return
      const circuit = circuits.get(deviceId)
      const isProbe = ticket.decision === 'probe'
      // Done for every outcome, or an inconclusive probe would block later ones. Since openedAt
      // stays as it was, the next probe may then go at once.
      if (circuit && isProbe) circuit.probeInFlight = false
      if (outcome === 'responded') {
        // One answer clears a partial count too, which is what makes the time-outs consecutive.
        // Without a circuit nothing was counted, and other tickets stay valid.
        if (circuit) wipe(deviceId)
      } else if (outcome === 'timeout') {
        // Once the circuit is open, late time-outs of ordinary sends change nothing; just a
        // probe's does.
        if (!circuit?.open) countTimeout(deviceId, ticket.cohort)
        else if (isProbe) {
          circuit.openedAt = now()
          // With the default values the waits run 10, 20, 40, 80 and then 120 seconds, as 160 is
          // cut to the maximum.
          circuit.probeBackoffMs = Math.min(circuit.probeBackoffMs * 2, probeBackoffMaxMs)
        }
      }
    },

    isOpen: (deviceId: string): boolean => circuits.get(deviceId)?.open === true,
    clear: wipe,

    probeDue(deviceId: string): boolean {
      const circuit = circuits.get(deviceId)
      return circuit?.open === true && !circuit.probeInFlight && probeWaited(circuit)
    },

    resetAll(): void {
      // Noted before the maps are emptied, so that the listeners can be told after the whole state
      // is reset.
      const open = [...circuits].filter(([, circuit]) => circuit.open).map(([deviceId]) => deviceId)
      for (const deviceId of new Set([...generations.keys(), ...circuits.keys()])) {
        generations.set(deviceId, generationOf(deviceId) + 1)
      }
      circuits.clear()
      cohorts.clear()
      countedCohorts.clear()
      for (const deviceId of open) onOpenChanged?.(deviceId, false)
    },
  }
}

/** Nobody has said yet counts as reachable: only a known "no" keeps requests back. */
export const isPresenceValueEligible = (available: boolean | null | undefined): boolean => available !== false

export const isPresenceEligibleForRemoteRequest = (
  availability: ReadonlyMap<string, boolean | undefined>,
  deviceId: string,
): boolean => isPresenceValueEligible(availability.get(deviceId))
