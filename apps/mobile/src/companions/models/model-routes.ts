import type { AgentKind } from 'tamber-shared/agent-kind'
import type { FastMode } from 'tamber-shared/channels'
import { asRecord, matches, parseJson, readOneOf, readText, readTrimmed } from '@/lib/read-record'

export const HARNESSES = ['claude', 'codex', 'pi'] as const

/** One of the models with which a companion answers, and how it runs. */
export interface CompanionModelRoute {
  readonly harness: (typeof HARNESSES)[number]
  readonly model: string
  /** Null for the agent's own choice. */
  readonly providerId: string | null
  /** Empty for the model's default. */
  readonly effort: string
  readonly fastMode: FastMode
  /** The computer on which the agent runs; missing for the companion's own. */
  readonly agentDeviceId?: string | null
}

export const agentKindOf = ({ harness }: Pick<CompanionModelRoute, 'harness'>): AgentKind =>
  harness === 'claude' ? 'claude-code' : harness

/** Older computers know no other place than their own: they carry it inside the provider's id. */
const PLACE = 'model-route:'
const DEVICE_ID = /^[A-Za-z0-9_.:-]{1,128}$/

export function normalizeModelRoute(value: unknown): CompanionModelRoute | null {
  const route = asRecord(value)
  if (!route) return null
  let { agentDeviceId, providerId } = route
  if (typeof providerId === 'string' && providerId.startsWith(PLACE)) {
    const place = parseJson(providerId.slice(PLACE.length))
    if (!Array.isArray(place) || place.length !== 2) return null
    const [device, provider] = place
    const isPlace = typeof device === 'string' && (provider === null || typeof provider === 'string')
    if (!isPlace || (agentDeviceId ?? device) !== device) return null
    agentDeviceId = device
    providerId = provider
  }
  const model = readTrimmed(route.model)
  if (!model || (agentDeviceId != null && !matches(DEVICE_ID, agentDeviceId))) return null
  return {
    harness: readOneOf(route.harness, HARNESSES) ?? 'claude',
    model,
    providerId: readTrimmed(providerId),
    effort: readText(route.effort) ?? '',
    fastMode: route.fastMode === 'ultrafast' ? 'ultrafast' : route.fastMode === true,
    ...(typeof agentDeviceId === 'string' && { agentDeviceId }),
  }
}

export const serializeModelRoutes = (routes: readonly CompanionModelRoute[]): string =>
  JSON.stringify(
    routes.map((route) => {
      const { agentDeviceId, providerId } = route
      return agentDeviceId ? { ...route, providerId: PLACE + JSON.stringify([agentDeviceId, providerId]) } : route
    }),
  )

/** Tells apart the places where a model can run; the companion's own computer has none. */
export const modelRouteLocationKey = (deviceId: string | null | undefined): string => (deviceId ? `\0${deviceId}` : '')
