/*
 * Asks a companion's computer for one page over the device link and parses the reply along with
 * the ref it was asked for. Nothing is caught here, so a failed call or parse reaches the caller.
 */
import { REMOTE_RESOURCE_GET_CHANNEL, type RemoteResourceRef } from 'tamber-shared/remote-resource-requests'
import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import { describeClient } from '@/resources/remote-resource-client'
import { parseCompanionProfileData } from './parse-profile'
import type { CompanionProfileData } from './profile-data'

const COMPANION_PROFILE_PRIMITIVES = ['status', 'session-link', 'markdown', 'form', 'action', 'list', 'search']

/** Reads one page of a companion's profile; the link to its computer must be open. */
export async function loadCompanionProfile(
  invoke: DeviceInvoke,
  deviceId: string,
  ref: RemoteResourceRef,
  locale: string,
  options: { query?: string } = {},
): Promise<CompanionProfileData> {
  const { collectionId, kind, id } = ref
  const query = options.query?.trim()
  const client = describeClient(locale, COMPANION_PROFILE_PRIMITIVES)
  // A query of nothing but spaces is trimmed to an empty one and left out, which asks for the
  // plain page.
  const request = { client, ref: { collectionId, kind, id }, ...(query && { query }) }
  return parseCompanionProfileData(await invoke(deviceId, REMOTE_RESOURCE_GET_CHANNEL, [request]), ref)
}
