/*
 * Turns the known computers and the loaded sessions into the entries of the home's device filter.
 * One pass over the sessions collects the counts, for each computer and in total, and adds
 * computers that the given list lacks. The entries are then made from that merged map, so the
 * counting has to be finished first. The key that assigns a session to a computer is exported,
 * because the presentation must group and narrow sessions by the same rule as the counts here.
 */
import { deviceDisplayName } from '@/labels/computers/device-display-name'
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { appTexts, presentationText, type TextSource } from '@/labels/presentation-text'
import type { RemoteSession } from '@/sessions/store/remote-session'
import type { MobileHomeDeviceFilter } from './home-presentation-types'

/** The id of the entry for all computers. */
export const MOBILE_HOME_ALL_DEVICES = 'all'

/** A computer as the home knows it; one of which nothing is said counts as available. */
export interface HomeDeviceInput {
  readonly deviceId: string
  readonly name: string
  readonly canOpen?: boolean
  readonly state?: string
  readonly statusLabel?: string
}

/** The computer to which a session belongs. */
export const sessionDeviceKey = ({ canonicalDeviceId, deviceLinkDeviceId }: RemoteSession): string | undefined =>
  canonicalDeviceId || deviceLinkDeviceId

/** All computers first, then the account's, then those that only sessions still name. */
export function buildDeviceFilters(
  devices: readonly HomeDeviceInput[],
  sessions: readonly RemoteSession[],
  pendingInteractionIndex: ReadonlyMap<string, number> | undefined,
  selectedDeviceId: string | null,
  localizer: TextSource = appTexts,
): MobileHomeDeviceFilter[] {
  const counts = new Map<string, { sessionCount: number; waitingCount: number }>()
  const total = { sessionCount: 0, waitingCount: 0 }
  // Keeps the order of `devices`, and computers found through sessions are appended behind them.
  // If an id occurs twice, the later entry replaces the earlier one but stays at its place.
  const known = new Map(devices.map((device) => [device.deviceId, device]))
  for (const session of sessions) {
    const deviceId = sessionDeviceKey(session)
    // A session that names no computer is counted nowhere, not even in the total.
    if (!deviceId) continue
    if (!known.has(deviceId)) {
      known.set(deviceId, {
        deviceId,
        name: session.deviceLinkDeviceName || deviceId,
        canOpen: false,
      })
    }
    // Checked only after the computer was registered, so a computer whose sessions are all deleted
    // still gets an entry, with a count of 0.
    if (session.status === 'deleted') continue
    const own = counts.get(deviceId) ?? { sessionCount: 0, waitingCount: 0 }
    counts.set(deviceId, own)
    // Counts tasks, not questions: a session with three pending interactions adds 1.
    const waiting = (pendingInteractionIndex?.get(session.id) ?? 0) > 0 ? 1 : 0
    for (const count of [own, total]) {
      count.sessionCount += 1
      count.waitingCount += waiting
    }
  }
  const text = (key: string, fallback: string, count?: number) =>
    presentationText(localizer, `devices.presentation.home.${key}`, fallback, count === undefined ? {} : { count })
  // Gives false for 0, so that the `||` at its callers moves on to the next label.
  const waitingText = (count: number) => count > 0 && text('waitingCount', `${count} 待处理`, count)
  // Peers of shared tasks get no entry of their own, though their sessions are already in the
  // total. The total can therefore exceed the sum of the entries shown.
  const computers = [...known.values()].filter(({ deviceId }) => !isSharedTaskPeer(deviceId))
  return [
    {
      id: MOBILE_HOME_ALL_DEVICES,
      deviceId: null,
      label: text('allDevices', 'All'),
      statusLabel: waitingText(total.waitingCount) || text('allComputers', '全部电脑'),
      state: 'ready',
      available: true,
      selected: !selectedDeviceId || selectedDeviceId === MOBILE_HOME_ALL_DEVICES,
      ...total,
    },
    ...computers.map(({ deviceId, name, canOpen, state, statusLabel }) => {
      const { sessionCount, waitingCount } = counts.get(deviceId) ?? { sessionCount: 0, waitingCount: 0 }
      return {
        id: deviceId,
        deviceId,
        label: deviceDisplayName(deviceId, name, computers),
        statusLabel: waitingText(waitingCount) || (statusLabel ?? ''),
        state: state ?? 'unknown',
        available: canOpen !== false,
        selected: selectedDeviceId === deviceId,
        sessionCount,
        waitingCount,
      }
    }),
  ]
}

/** A computer that is away can still be looked at, as far as the phone remembers its tasks. */
export const canBrowseMobileHomeDevice = ({ available, sessionCount, state }: MobileHomeDeviceFilter): boolean =>
  available || (sessionCount > 0 && (state === 'offline' || state === 'unknown'))
