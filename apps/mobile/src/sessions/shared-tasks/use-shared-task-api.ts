/*
 * Builds the client for shared-task requests, which tries the skein route first and falls back to
 * a plain request to the service. Requests are bound to the account that was current when their
 * scope was captured, and fail once it has changed.
 */
import { useMemo } from 'react'
import { type AuthContext, useAuth } from '@/auth/auth-context'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { getOfficialDeviceLinkApiBaseUrl } from '@/auth/session-realm'
import {
  createSharedTaskApi,
  type SharedTaskApi,
  type SharedTaskRequest,
  SharedTaskScopeChangedError,
  type SharedTaskTransport,
} from '@/invitations/shared-task-api'
import { joinMobileSkeinSharedTask, requestMobileSkeinSharedTask } from '@/skein/sharing/shared-task-requests'

/**
 * Twelve seconds, set for the plain request; the skein call is given no limit here.
 */
const TIMEOUT_MS = 12_000

/** Shared tasks live with the service, also while the phone takes a relay of the user's own to their computers. */
export function useSharedTaskApi(): SharedTaskApi {
  const { apiFetch, accountGeneration, deviceId } = useAuth()
  // biome-ignore lint/correctness/useExhaustiveDependencies: another account is another client
  return useMemo(() => createMobileSharedTaskApi(apiFetch, deviceId), [apiFetch, accountGeneration, deviceId])
}

export function createMobileSharedTaskApi(apiFetch: AuthContext['apiFetch'], deviceId: string | null): SharedTaskApi {
  const request: SharedTaskTransport['request'] = async (path, options) => {
    // Checked before anything is sent. The same check goes along to `apiFetch`, because the
    // account can change while a request is under way.
    assertCurrent(options)
    const { method, body } = options
    const plainly = () =>
      apiFetch(path, {
        baseUrl: getOfficialDeviceLinkApiBaseUrl(),
        ...{ method, body, cache: 'no-store' as const, timeoutMs: TIMEOUT_MS },
        assertCurrent: () => assertCurrent(options),
      })
    // Without a device ID the skein route is skipped. `plainly` is passed along for it to use, and
    // called here when it brings no answer.
    const answer = deviceId && (await requestMobileSkeinSharedTask(path, options, { apiFetch, deviceId }, plainly))
    return answer || plainly()
  }
  const api = createSharedTaskApi({ request, captureScope })
  // `join` has to follow the spread to replace the one in `api`, which it still calls when the
  // skein route returns null.
  return {
    ...api,
    async join(invitation, displayName) {
      const admission = await joinMobileSkeinSharedTask(invitation, displayName, { apiFetch, deviceId: deviceId ?? '' })
      return (admission as Awaited<ReturnType<SharedTaskApi['join']>> | null) ?? api.join(invitation, displayName)
    },
  }
}

function captureScope() {
  const owner = getMobileAuthOwner()
  return { isCurrent: () => owner.accountId !== '' && isMobileAuthOwnerCurrent(owner) }
}

/**
 * Throws a type of its own, so callers can tell a changed account from a failed request.
 */
function assertCurrent({ isCurrent }: Pick<SharedTaskRequest, 'isCurrent'>): void {
  if (!isCurrent()) throw new SharedTaskScopeChangedError()
}
