/*
 * Decides at the start of the app whether it goes on with the running scripts or gives way to
 * newer ones. The beta choice of the device is settled first, because the channel is read after it
 * and sets the headers of the request. The update itself then runs within one coordinated request,
 * with the reload guard attached to it. When the app has come up, the guard's record of the
 * running update is cleared, so that later reloads count from the beginning.
 */
import { hasStoredDeviceId } from '@/auth/device-id'
import { log } from '@/lib/log'
import { scriptUpdates } from '@/platform/updates/script-updates'
import type { BundleClient } from '@/platform/updates/script-updates-types'
import { prepareBetaChannelForDevice } from '../channels/beta-channel'
import { readUpdateChannel } from '../channels/update-channel'
import {
  clearOtaReloadGuardIfLaunched,
  readOtaReloadGuard,
  recordOtaReload,
  shouldBlockOtaReload,
} from './reload-guard'
import { runSelfHostedOtaRequest } from './self-hosted-request'
import {
  runEmergencyOtaRecovery,
  runStartupOtaUpdate,
  type StartupOtaOutcome,
  type StartupOtaPorts,
} from './startup-update'

/**
 * The client is the guarded one of the current request, so scripts that run or are already fetched
 * are not offered through it.
 */
const portsOf = (client: BundleClient): StartupOtaPorts => ({
  enabled: true,
  checkForUpdateAsync: () => client.checkForUpdateAsync(),
  fetchUpdateAsync: () => client.fetchUpdateAsync(),
  reloadAsync: () => client.reloadAsync(),
  isEmergencyLaunch: () => scriptUpdates.running.isEmergencyLaunch,
  currentUpdateId: () => scriptUpdates.running.updateId,
  // Read from the storage at each question, since the attempts that count were recorded by earlier
  // starts.
  isReloadBlocked: async (id) => shouldBlockOtaReload(await readOtaReloadGuard(), id),
  recordReload: recordOtaReload,
})

/** Whether the app may go on with the scripts that run now; false while newer ones are being started. */
export async function updateScriptsAtStartup(): Promise<boolean> {
  // Asked before the sign-in gives the device its id.
  await prepareBetaChannelForDevice({ hadExistingDeviceId: await hasStoredDeviceId() }).catch(() => undefined)
  const channel = await readUpdateChannel()
  // The request can also reject before the update begins, for instance without a runtime version
  // or a server address. That ends as 'error' as well, and the app starts with what it has.
  const outcome = await runSelfHostedOtaRequest(channel, (client) => runStartupOtaUpdate(portsOf(client))).catch(
    (): StartupOtaOutcome => 'error',
  )
  const { createdAt, ...running } = scriptUpdates.running
  log('info', 'lifecycle', '[ota] startup gate', { outcome, ...running, createdAt: createdAt?.toISOString() ?? null })
  // Not awaited: the recovery has up to a minute for its download, and the app starts meanwhile.
  // What it fetches is not reloaded into here.
  if (outcome === 'emergency-launch')
    runSelfHostedOtaRequest(channel, (client) => runEmergencyOtaRecovery(portsOf(client))).then(
      (recovery) => log('info', 'lifecycle', '[ota] emergency recovery', { recovery }),
      () => undefined,
    )
  // Each outcome but 'reloading' lets the app go on, errors included.
  return outcome !== 'reloading'
}

/** The app stands: its scripts are good. */
export const markStartupOtaLaunchSuccess = (): void =>
  void clearOtaReloadGuardIfLaunched(scriptUpdates.running.updateId).catch(() => undefined)
