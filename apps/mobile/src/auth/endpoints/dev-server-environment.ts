import { Listeners } from '@/lib/listeners'

export type DevServerEnvironment = 'dev' | 'release'

/** Whether a development build may be pointed at the release servers. Not in this build. */
export const DEV_SERVER_ENVIRONMENT_SWITCH_ENABLED: boolean = false

let current: DevServerEnvironment = 'dev'
const listeners = new Listeners()

export function getDevServerEnvironment(): DevServerEnvironment {
  return current
}

export async function hydrateDevServerEnvironment(): Promise<DevServerEnvironment> {
  current = 'dev'
  return current
}

export function subscribeDevServerEnvironment(listener: () => void): () => void {
  return listeners.add(listener)
}

export async function setDevServerEnvironment(_environment: DevServerEnvironment): Promise<void> {
  throw new Error('dev-server-environment-switch-unavailable')
}

/** Changes the environment and starts the app again; when that fails, the earlier one is in force again. */
export async function switchDevServerEnvironmentAndReload(input: {
  setEnvironment: (environment: DevServerEnvironment) => Promise<void>
  next: DevServerEnvironment
  current: DevServerEnvironment
  reload: () => Promise<void>
}): Promise<void> {
  await input.setEnvironment(input.next)
  try {
    await input.reload()
  } catch (error) {
    await input.setEnvironment(input.current).catch(() => {
      current = input.current
      listeners.emit()
    })
    throw error
  }
}

export interface EndpointStartupStep {
  manifestBaseUrl: string
  preserveBuildReleaseMetadata: boolean
}
export type EndpointStartupOutcome = { ok: true } | { ok: false; reason: string }

/** The manifests to apply before anything else starts: the build's own, then the release servers' on top. */
export function buildDevServerEndpointStartupSteps(input: {
  defaultEndpointGateEnabled: boolean
  buildManifestBaseUrl: string
  switchEnabled: boolean
  environment: DevServerEnvironment
  releaseManifestBaseUrl: string
}): EndpointStartupStep[] {
  const steps: EndpointStartupStep[] = []
  if (input.defaultEndpointGateEnabled)
    steps.push({ manifestBaseUrl: input.buildManifestBaseUrl, preserveBuildReleaseMetadata: false })
  if (input.switchEnabled && input.environment === 'release')
    steps.push({ manifestBaseUrl: input.releaseManifestBaseUrl, preserveBuildReleaseMetadata: true })
  return steps
}

/** Runs the steps in order up to the first failure; only one of the release step can be mended by going back to "dev". */
export async function runDevServerEndpointStartupSteps(
  steps: readonly EndpointStartupStep[],
  run: (step: EndpointStartupStep) => Promise<EndpointStartupOutcome>,
): Promise<{ ok: true } | { ok: false; reason: string; canResetToDev: boolean }> {
  for (const step of steps) {
    const outcome = await run(step)
    if (!outcome.ok) return { ...outcome, canResetToDev: step.preserveBuildReleaseMetadata }
  }
  return { ok: true }
}
