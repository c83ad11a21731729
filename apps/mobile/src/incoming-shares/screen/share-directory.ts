/*
 * Gathers the computers and tasks that a share can go to. The device list is read first; what is
 * remembered is published at once, then the computers that can be opened are asked in parallel,
 * with a new publish after each answer. One map from device to tasks holds the latest rows, and
 * tasksOf puts remembered and fetched rows through the same filter. A chooser that is no longer
 * current gets no more updates and sends no more requests.
 */
import { type DeviceListItem, toDeviceListItems } from '@/device-link/devices/device-list-items'
import type { DeviceLinkOperations } from '@/device-link/provider/device-link-types'
import { revokedDevicesStore } from '@/device-link/provider/revoked-devices'
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { getSessionListActivityAt } from '@/labels/tasks/session-times'
import { asRecord, readFitting, readMoment, readName, readText } from '@/lib/read-record'

const MOST_TASKS = 500

export interface ShareTask {
  id: string
  title: string
  deviceId: string
  deviceName: string
  /** When something last happened there; 0 when nobody knows. */
  at: number
}
export interface ShareDirectory {
  /** Those on which a new task can begin. */
  computers: readonly { deviceId: string; name: string }[]
  tasks: readonly ShareTask[]
}

export interface DirectoryRead {
  link: Pick<DeviceLinkOperations, 'readDeviceList' | 'openLink' | 'invoke'>
  /** What the phone remembers of all computers' tasks. */
  remembered: readonly { deviceLinkDeviceId?: string }[]
  /** Nobody chooses any more, or somebody else does. */
  isCurrent: () => boolean
  publish: (directory: ShareDirectory) => void
}

/** What is remembered at once, then each computer's own list as it answers. False when one of them did not. */
export async function readShareDirectory({ link, remembered, isCurrent, publish }: DirectoryRead): Promise<boolean> {
  const { devices } = await link.readDeviceList()
  const items = toDeviceListItems(devices, Date.now(), revokedDevicesStore.getSnapshot())
  const within = items.filter(({ canOpen }) => canOpen)
  const computers = within.map(({ device: { deviceId, name } }) => ({ deviceId, name }))
  // Keyed by device, so an answer replaces the rows of that computer alone. It is built from items
  // rather than within: a computer that can't be opened now still shows its remembered tasks.
  const tasks = new Map(
    items.map(({ device }) => {
      const held = remembered.filter(({ deviceLinkDeviceId }) => deviceLinkDeviceId === device.deviceId)
      return [device.deviceId, tasksOf(device, held)]
    }),
  )
  const show = () => isCurrent() && publish({ computers, tasks: [...tasks.values()].flat() })
  show()
  // Runs before the link is opened and again through invoke's options, because the chooser may
  // close while openLink is awaited. Throwing here ends as a rejected answer, not as a request.
  const preSend = () => {
    if (!isCurrent()) throw new Error('INCOMING_SHARE_PICKER_CLOSED')
  }
  // One rejection must not cut short the wait for the others. A computer that fails never reaches
  // tasks.set, so its remembered rows stay. A failing readDeviceList, by contrast, rejects the
  // whole call and is left to the caller.
  const answers = await Promise.allSettled(
    within.map(async ({ device }) => {
      const rows = await withTransientRemoteRetry(async () => {
        preSend()
        await link.openLink(device.deviceId)
        const args = [MOST_TASKS, 'active', { includePinned: true, fresh: true }]
        return link.invoke(device.deviceId, 'local-db:sessions:list', args, { preSend })
      })
      tasks.set(device.deviceId, tasksOf(device, rows))
      show()
    }),
  )
  // With no computer to ask this is true: nothing was left unanswered.
  return answers.every(({ status }) => status === 'fulfilled')
}

function tasksOf({ deviceId, name: deviceName }: DeviceListItem['device'], rows: unknown): ShareTask[] {
  return readFitting(rows, (row) => {
    const session = asRecord(row)
    const id = readName(session?.id)
    if (!session || !id || session.status !== 'active') return null
    if (session.source === 'bot' || session.brumeRole === 'worker') return null
    // A task without a known time gets 0 and so sorts behind the dated ones when the latest come
    // first.
    const at = readMoment(getSessionListActivityAt(session)) ?? 0
    return { id, title: readText(session.title) ?? '', deviceId, deviceName, at }
  })
}
