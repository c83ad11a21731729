import type { AuthContext } from '@/auth/auth-context'
import type { SharedTaskRequest } from '@/sharing/shared-task-api'

export interface SharedTaskRequestContext {
  apiFetch: AuthContext['apiFetch']
  deviceId: string
}

// No task is shared over the peer network yet: each of these declines, and the caller asks the service.

export async function requestMobileSkeinSharedTask(
  _path: string,
  _request: SharedTaskRequest,
  _context: SharedTaskRequestContext,
  _plainly: () => Promise<unknown>,
): Promise<unknown> {
  return null
}

export async function joinMobileSkeinSharedTask(
  _invitation: string,
  _displayName: string,
  _context: SharedTaskRequestContext,
): Promise<unknown> {
  return null
}
