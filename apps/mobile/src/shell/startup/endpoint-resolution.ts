/*
 * Resolves the service addresses at startup and puts them in force. `resolveStartupEndpoints`
 * picks the environment, builds the steps for it and has each manifest lookup done through
 * `runStartupEndpointResolve`. That one fetches with retries, applies what it found and reports
 * success or a reason as a value, so callers need no catch for it.
 */
import {
  BUILD_AUTH_REGION,
  DEV_RELEASE_ENDPOINT_MANIFEST_BASE_URL,
  ENDPOINT_MANIFEST_BASE_URL,
} from '@/auth/build-config'
import {
  buildDevServerEndpointStartupSteps,
  DEV_SERVER_ENVIRONMENT_SWITCH_ENABLED,
  hydrateDevServerEnvironment,
  runDevServerEndpointStartupSteps,
} from '@/auth/endpoints/dev-server-environment'
import {
  classifyEndpointManifestFailure,
  fetchMobileEndpointManifest,
  type ManifestFetch,
  resolveMobileEndpointManifest,
} from '@/auth/endpoints/endpoint-manifest'
import { applyResolvedClientEndpoints, type ResolvedClientEndpoints } from '@/auth/session-realm'
import { sleep as wait } from '@/lib/clock'

/**
 * Waits between attempts, which make three attempts at most: one at once, one 700 ms after the
 * first fails, one 2000 ms after the second fails.
 */
const AUTO_RETRY_DELAYS_MS = [700, 2000]

export interface StartupEndpointOptions {
  manifestBaseUrl?: string
  preserveBuildReleaseMetadata?: boolean
  apply?: (endpoints: ResolvedClientEndpoints) => void
  timeoutMs?: number
  fetchManifest?: (timeoutMs: number) => Promise<ManifestFetch>
  autoRetryDelaysMs?: readonly number[]
  sleep?: (ms: number) => Promise<void>
  resolveIsTestFlight?: () => boolean | Promise<boolean>
}

export type StartupEndpointResult = { ok: true; source: string } | { ok: false; reason: string }

/** Finds the service addresses and puts them in force. Never throws; a failure leaves the addresses as they were. */
export async function runStartupEndpointResolve(options: StartupEndpointOptions = {}): Promise<StartupEndpointResult> {
  const { fetchManifest, autoRetryDelaysMs = AUTO_RETRY_DELAYS_MS, sleep = wait } = options
  const preserveBuildReleaseMetadata = options.preserveBuildReleaseMetadata === true
  const apply =
    options.apply ??
    ((endpoints: ResolvedClientEndpoints) => applyResolvedClientEndpoints(endpoints, { preserveBuildReleaseMetadata }))
  const resolve = () =>
    resolveMobileEndpointManifest(BUILD_AUTH_REGION, options.manifestBaseUrl ?? ENDPOINT_MANIFEST_BASE_URL, {
      timeoutMs: options.timeoutMs,
      // An injected `fetchManifest` gets only the timeout; the address is left out.
      fetchText: (url: string, timeoutMs: number) =>
        fetchManifest ? fetchManifest(timeoutMs) : fetchMobileEndpointManifest(url, timeoutMs),
    })
  try {
    let resolution = await resolve()
    for (const delay of autoRetryDelaysMs) {
      // Only a network failure is worth asking again. Any other reason would come back the same,
      // so it ends the loop at once, as success does.
      if (resolution.ok || classifyEndpointManifestFailure(resolution.reason) !== 'network') break
      await sleep(delay)
      resolution = await resolve()
    }
    if (!resolution.ok) return resolution
    const { parsed, source } = resolution
    // A rejected check counts as no TestFlight, so it can't keep found addresses from being
    // applied.
    const isTestFlight = await Promise.resolve(options.resolveIsTestFlight?.() ?? false).catch(() => false)
    apply({ ...parsed.endpoints, reviewVersion: parsed.reviewVersion, isTestFlight, region: parsed.region })
    // Callers see 'cdn' for a manifest that came over the network; other sources keep their names.
    return { ok: true, source: source === 'network' ? 'cdn' : source }
  } catch {
    // Reached when something throws instead of returning a failure, such as `apply` itself.
    return { ok: false, reason: 'internal-error' }
  }
}

/** Everything that must be known of the services before the first request. */
export async function resolveStartupEndpoints() {
  // Without the switch nothing is read from storage and the environment is 'dev'.
  const environment = DEV_SERVER_ENVIRONMENT_SWITCH_ENABLED ? await hydrateDevServerEnvironment() : 'dev'
  const steps = buildDevServerEndpointStartupSteps({
    defaultEndpointGateEnabled: true,
    buildManifestBaseUrl: ENDPOINT_MANIFEST_BASE_URL,
    switchEnabled: DEV_SERVER_ENVIRONMENT_SWITCH_ENABLED,
    environment,
    releaseManifestBaseUrl: DEV_RELEASE_ENDPOINT_MANIFEST_BASE_URL,
  })
  return runDevServerEndpointStartupSteps(steps, runStartupEndpointResolve)
}
