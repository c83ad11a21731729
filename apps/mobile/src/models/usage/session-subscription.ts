import type { CatalogProvider } from 'model-providers/catalog-record'
import { isCodexGatewayWireModel } from 'model-providers/model-categories'
import { isOpenAiSubscriptionProvider } from 'model-providers/provider-lists'
import { remoteErrorCode } from 'tamber-shared/remote-errors'
import { asRecord, readName, readOneOf, readTrimmed } from '@/lib/read-record'
import { isPreconditionFailedRemoteError } from '@/lib/remote-error'

/** Whose subscription a task draws on. */
export type SubscriptionFamily = 'codex' | 'claude' | 'xai'
/** By which way Claude Code reaches its models when the task names no provider. */
export type ClaudeSessionRoute = 'gateway' | 'subscription' | null

export const SUBSCRIPTION_USAGE_SOURCES = { codex: 'chatgpt', claude: 'claude', xai: 'xai' } as const
export const isSubscriptionUsageSource = (value: unknown): boolean =>
  Object.values(SUBSCRIPTION_USAGE_SOURCES).some((source) => source === value)

const OWN_OPENAI_ACCOUNT = 'openai'
const FAMILY_OF_PROVIDER: Record<string, SubscriptionFamily> = { openai: 'codex', anthropic: 'claude', xai: 'xai' }

/** A task, as far as it tells who pays. */
export interface UsageSession {
  id: string
  model?: unknown
  providerId?: unknown
  agentKind?: unknown
  remoteHostId?: unknown
}
/** The task's provider, as its computer lists it. */
export type UsageProvider = Pick<CatalogProvider, 'id' | 'auth'>

export const modelOf = (session: UsageSession): string => readTrimmed(session.model) ?? ''
export const providerIdOf = (session: UsageSession): string | null => readTrimmed(session.providerId)
/** Reached through a further computer, of which this one knows nothing. */
export const isElsewhere = (session: UsageSession): boolean => readTrimmed(session.remoteHostId) !== null
const isBridged = (model: string) => model.startsWith('chatgpt/') || model.startsWith('xai/')

export const isSessionOpenAiAccount = (providerId: unknown, provider?: UsageProvider | null): boolean =>
  providerId === OWN_OPENAI_ACCOUNT || (provider?.id === providerId && isOpenAiSubscriptionProvider(provider))

/** Whether the limits behind the task are those of an account that its own computer is signed in to. */
export function canUseLocalCodexRateLimitControl(session: UsageSession, provider?: UsageProvider | null): boolean {
  const [model, providerId] = [modelOf(session), providerIdOf(session)]
  const isOwnAccount = providerId === null || isSessionOpenAiAccount(providerId, provider)
  return (
    session.agentKind === 'codex' &&
    !isElsewhere(session) &&
    isOwnAccount &&
    !isCodexGatewayWireModel(model) &&
    !isBridged(model)
  )
}

export function accountFamily(providerId: string | null, provider?: UsageProvider | null): SubscriptionFamily | null {
  if (providerId === null) return null
  if (Object.hasOwn(FAMILY_OF_PROVIDER, providerId)) return FAMILY_OF_PROVIDER[providerId] ?? null
  const auth = provider?.id === providerId ? asRecord(provider.auth) : null
  return auth?.method === 'oauth' ? readOneOf(auth.native, ['codex', 'claude', 'xai']) : null
}

export function sessionSubscriptionFamily(
  session: UsageSession,
  provider?: UsageProvider | null,
  route: ClaudeSessionRoute = null,
): SubscriptionFamily | null {
  if (isElsewhere(session)) return null
  if (canUseLocalCodexRateLimitControl(session, provider)) return 'codex'
  const [model, providerId] = [modelOf(session), providerIdOf(session)]
  const family = accountFamily(providerId, provider)
  const isOwnOr = (wanted: SubscriptionFamily) => (providerId === null || family === wanted ? wanted : null)
  if (model.startsWith('chatgpt/')) return session.agentKind === 'codex' ? null : isOwnOr('codex')
  if (model.startsWith('xai/')) return isOwnOr('xai')
  if (family === 'xai' || family === 'claude') return family
  return providerId === null && session.agentKind === 'cc' && route === 'subscription' ? 'claude' : null
}

interface RouteReader {
  getClaudeSessionRoute(sessionId: string): Promise<unknown>
}
/** Asked only where nothing else tells; an older computer can't say. */
export async function readDefaultClaudeRoute(session: UsageSession, reader: RouteReader): Promise<ClaudeSessionRoute> {
  if (session.agentKind !== 'cc' || providerIdOf(session) !== null || isBridged(modelOf(session))) return null
  try {
    return readOneOf(await reader.getClaudeSessionRoute(session.id), ['gateway', 'subscription'])
  } catch (error) {
    if (remoteErrorCode(error)?.includes('CHANNEL_NOT_ALLOWED')) return null
    throw error
  }
}

/** An older computer knows only the older report; one that refuses on purpose has another account by now. */
export const shouldFallbackToLegacyCodexUsage = (error: unknown): boolean => !isPreconditionFailedRemoteError(error)

export const namedAccount = (session: UsageSession): [] | [string] => {
  const providerId = readName(providerIdOf(session))
  return providerId && providerId !== OWN_OPENAI_ACCOUNT ? [providerId] : []
}
