import { useRef } from 'react'
import type { RecentWorkspaceOption } from './recent-workspaces'

type Workspaces = readonly RecentWorkspaceOption[]

/**
 * A computer's last folders as they stood when the user first saw them. While a task is being written, others go on in
 * other folders: the new one must not move there with them.
 */
export function useSteadyWorkspaces(deviceId: string, recent: Workspaces): Workspaces {
  const seen = useRef(new Map<string, Workspaces>()).current
  if (recent.length > 0 && !seen.has(deviceId)) seen.set(deviceId, recent)
  return seen.get(deviceId) ?? recent
}
