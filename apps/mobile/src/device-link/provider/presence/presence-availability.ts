import { capturePresenceAvailabilityEpoch, type PresenceAvailabilityEpochs } from './presence-epochs'

/** True: requests may go out; false: they are refused at once; undefined or no entry: nobody has said. */
export type AvailabilityMap = Map<string, boolean | undefined>

/**
 * Why a computer is held unavailable: presence says so, recovery did not reach it, or its remote control is off. Only
 * the second is lifted by an answer, and only by one that came after the verdict.
 */
export interface OfflineVerdict {
  kind: 'presence' | 'offline' | 'disabled'
  responseEvidenceEpoch: number
}
export type OfflineVerdicts = Map<string, OfflineVerdict>

export interface AvailabilityReport {
  deviceId: string
  online: boolean
  remoteControlEnabled?: boolean
}

/** A computer that was away and is back has "recovered": what the phone shows of it must be put right. */
export function updatePresenceAvailability(
  availability: AvailabilityMap,
  { deviceId, online, remoteControlEnabled }: AvailabilityReport,
  recoveryPending?: Set<string>,
): { available: boolean | undefined; recovered: boolean } {
  const available = online && remoteControlEnabled !== false ? remoteControlEnabled : false
  const wasUnavailable = availability.get(deviceId) === false
  availability.set(deviceId, available)
  if (!available) {
    recoveryPending?.add(deviceId)
    return { available, recovered: false }
  }
  const wasPending = recoveryPending?.delete(deviceId) === true
  return { available, recovered: wasUnavailable || wasPending }
}

/** A new connection knows nothing of what the last one said. Returns the devices that were unavailable. */
export function resetPresenceAvailabilityForConnection(
  availability: AvailabilityMap,
  recoveryPending: Set<string>,
  belongs: (deviceId: string) => boolean = () => true,
): string[] {
  const unavailable: string[] = []
  for (const [deviceId, available] of [...availability]) {
    if (!belongs(deviceId)) continue
    if (available === false) {
      recoveryPending.add(deviceId)
      unavailable.push(deviceId)
    }
    availability.delete(deviceId)
  }
  return unavailable
}

export function reconcileOfflineVerdictAfterResponse(
  availability: AvailabilityMap,
  recoveryPending: Set<string>,
  verdicts: OfflineVerdicts,
  deviceId: string,
  responseEvidenceEpoch: number,
): boolean {
  const verdict = verdicts.get(deviceId)
  if (verdict?.kind !== 'offline' || responseEvidenceEpoch <= verdict.responseEvidenceEpoch) return false
  availability.delete(deviceId)
  recoveryPending.add(deviceId)
  verdicts.delete(deviceId)
  return true
}

export function reconcileAvailabilityAfterInboundFrame(
  availability: AvailabilityMap,
  recoveryPending: Set<string>,
  verdicts: OfflineVerdicts,
  deviceId: string,
): boolean {
  if (verdicts.get(deviceId)?.kind === 'disabled') return false
  const hadVerdict = verdicts.delete(deviceId)
  if (availability.get(deviceId) !== false) return hadVerdict
  availability.delete(deviceId)
  recoveryPending.add(deviceId)
  return true
}

export const shouldWipeUnavailableDeviceMirror = (availability: AvailabilityMap, deviceId: string): boolean =>
  availability.get(deviceId) !== true

/** A request to a device that callers share, with the presence known when it began. */
export interface PresenceTrackedRequest<Result> {
  readonly capturedPresenceEpoch: number
  readonly capturedResponseEvidenceEpoch: number
  readonly request: Promise<Result>
  pending: boolean
}

export function getOrCreatePresenceTrackedRequest<Result>(
  requests: Map<string, PresenceTrackedRequest<Result>>,
  presenceEpochs: PresenceAvailabilityEpochs,
  responseEvidenceEpochs: PresenceAvailabilityEpochs,
  deviceId: string,
  start: () => Promise<Result>,
  options: { retainSuccessful?: boolean; refreshSettled?: boolean } = {},
): PresenceTrackedRequest<Result> {
  const known = requests.get(deviceId)
  if (known && (known.pending || !options.refreshSettled)) return known
  const settle = (keep: boolean) => {
    entry.pending = false
    if (!keep && requests.get(deviceId) === entry) requests.delete(deviceId)
  }
  const entry: PresenceTrackedRequest<Result> = {
    capturedPresenceEpoch: capturePresenceAvailabilityEpoch(presenceEpochs, deviceId),
    capturedResponseEvidenceEpoch: capturePresenceAvailabilityEpoch(responseEvidenceEpochs, deviceId),
    request: Promise.resolve()
      .then(start)
      .then(
        (result) => {
          settle(options.retainSuccessful === true)
          return result
        },
        (error) => {
          settle(false)
          throw error
        },
      ),
    pending: true,
  }
  requests.set(deviceId, entry)
  return entry
}
