/*
 * Joins the request coordinator to the device's storage, the platform's update module and the
 * address of the server. Callers give a channel and the work to do; the address is checked first,
 * then the facts about the running scripts are added and the request is queued.
 */
import { OTA_SERVER_BASE_URL } from '@/auth/session-realm'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { scriptUpdates } from '@/platform/updates/script-updates'
import type { BundleClient } from '@/platform/updates/script-updates-types'
import type { UpdateChannel } from '../channels/update-channel'
import { createOtaRequestCoordinator } from './request-coordinator'

const BASELINE_KEY = 'zephyn.mobile.update.request-header-baseline.v1'

/**
 * One for the whole module: its queue and its memory of the set headers work only if the callers
 * share them.
 */
const coordinator = createOtaRequestCoordinator({
  readBaseline: () => keyValueStore.getItem(BASELINE_KEY),
  writeBaseline: (text) => keyValueStore.setItem(BASELINE_KEY, text),
  setRequestHeaders: scriptUpdates.setRequestHeaders,
  client: scriptUpdates,
})

/** Asks the product's own update server for newer scripts. */
export async function runSelfHostedOtaRequest<Result>(
  channel: UpdateChannel,
  work: (client: BundleClient) => Promise<Result>,
  limits: { checkTimeoutMs?: number; fetchTimeoutMs?: number } = {},
): Promise<Result> {
  if (!OTA_SERVER_BASE_URL) throw new Error('endpoint manifest missing mobileUpdateBaseUrl')
  // Whoever could change what comes over the wire could run anything here.
  if (!OTA_SERVER_BASE_URL.startsWith('https://')) throw new Error('ota-server-not-secure')
  // The coordinator refuses a run without an update id. An emergency launch that has none gets a
  // fixed name instead, so that the recovery can still ask for scripts; otherwise null goes on and
  // the run is rejected.
  const { updateId, runtimeVersion, isEmergencyLaunch } = scriptUpdates.running
  return coordinator.run(
    {
      updateUrl: `${OTA_SERVER_BASE_URL}/manifest`,
      channel,
      currentUpdateId: updateId ?? (isEmergencyLaunch ? 'embedded-emergency-launch' : null),
      currentRuntimeVersion: runtimeVersion,
      ...limits,
    },
    work,
  )
}
