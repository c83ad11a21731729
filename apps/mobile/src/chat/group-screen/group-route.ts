import type { RouteRecord } from '@/ui/navigation/task-list-destinations'

interface GroupHost {
  deviceId?: string
  deviceName?: string
}

/** The way to a group: on its computer, or without one at the chat service. */
export function botGroupRoute({ deviceId, deviceName }: GroupHost, groupId: string): RouteRecord {
  return { pathname: '/companions/groups/[groupId]', params: { groupId, ...(deviceId && { deviceId, deviceName }) } }
}

/** A route gives each once, or a list. */
interface GroupParams {
  deviceId?: unknown
  groupId?: unknown
  threadRootId?: unknown
}

const first = (value: unknown): string => String((Array.isArray(value) ? value[0] : value) ?? '')
export const groupRouteParam = first

export const botGroupRouteKey = ({ deviceId, groupId, threadRootId }: GroupParams): string =>
  JSON.stringify([deviceId, groupId, threadRootId].map(first))
