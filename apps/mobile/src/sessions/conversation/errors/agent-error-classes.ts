/** Kinds of failures that screens treat in their own way, told from what hosts and model providers write. */

export const GATEWAY_PROXY_TOKEN_INVALID_REASON = 'gateway-proxy-token-invalid'
const GATEWAY_PROVIDER_ID = 'zq'

export interface AgentErrorSignals {
  errorStatus?: 401 | 429 | 529
  usageLimit: boolean
}

const START = String.raw`(?:^|[\s,{;])`
const STATUS = new RegExp(
  String.raw`${START}["']?(?:status(?:code)?|http(?:[-_ ]?status)?|code)["']?\s*(?:[:=]\s*)?["']?(401|429|529)["']?(?=$|[\s,;:}\]])`,
  'i',
)
const REJECTED = /\brequest\s+rejected\s*\(\s*(401|429|529)\s*\)/i
const FIELD = String.raw`(?:["']?(?:code|type|error|message)["']?\s*[:=]\s*["']?)?`
const USAGE_LIMIT = new RegExp(
  `${START}(?:${[
    String.raw`(?:rate|usage)\s+limit(?:ed|s|ing)?`,
    String.raw`too\s+many\s+requests`,
    String.raw`quota(?:["']?\s*[:=]\s*["']?|\s+)(?:exhausted|exceeded)`,
    `${FIELD}(?:rate_limit_exceeded|insufficient_quota|exceeded[-_ ]?budget|budget[-_ ]?exceeded)`,
  ].join('|')})\\b`,
  'i',
)

/** Carries no text of the failure, so it may be logged. */
export function extractNonSecretErrorSignals(text: string): AgentErrorSignals {
  const status = Number(STATUS.exec(text)?.[1] ?? REJECTED.exec(text)?.[1])
  const errorStatus = ([401, 429, 529] as const).find((known) => known === status)
  return { ...(errorStatus && { errorStatus }), usageLimit: USAGE_LIMIT.test(text) }
}

const EXHAUSTION = [
  /\binsufficient_balance_error\b/i,
  /\binsufficient[-_ ]?quota\b/i,
  /\binsufficient.{0,12}\b(?:balance|credit|funds)\b/i,
  /\bquota\b.{0,24}\b(?:exhausted|exceeded)\b/i,
  /\b(?:exhausted|exceeded)\b.{0,24}\bquota\b/i,
  /\busage\s+limit\b/i,
  /\b(?:exceeded[-_]?budget|budget[-_]?exceeded)\b/i,
  /\b(?:account|session|usage)\s+budget\b.{0,16}\b(?:exhausted|exceeded)\b/i,
  /\b(?:exhausted|exceeded)\b.{0,16}\b(?:account|session|usage)\s+budget\b/i,
  /\bspend(?:ing)?[-_ ]?cap\b/i,
  /余额不足|欠费/,
]

/** A quota, a balance or a budget is used up: another attempt fails in the same way. */
export const matchesDeterministicUsageExhaustionText = (text: string): boolean =>
  EXHAUSTION.some((pattern) => pattern.test(text))

export const isGatewayProxyTokenInvalidError = (message: string | null | undefined): boolean =>
  !!message && /invalid[\s_-]*proxy[\s_-]*server[\s_-]*token|LiteLLM_VerificationTokenTable/i.test(message)

/** The product's own model gateway, which is also what no provider at all means. */
export const isZephynGatewayProviderId = (providerId: string | null | undefined): boolean =>
  !providerId || providerId === GATEWAY_PROVIDER_ID

export function isZephynGatewayProxyTokenInvalidError(error: {
  reason?: unknown
  providerId?: string | null
  message?: string | null
}): boolean {
  if (error.reason === GATEWAY_PROXY_TOKEN_INVALID_REASON) return true
  return isZephynGatewayProviderId(error.providerId) && isGatewayProxyTokenInvalidError(error.message)
}

/** The conversation can be mended on the computer that runs the agent itself. */
export function canOfferCodexHistoryRecovery(failure: {
  agentKind?: string | null
  remoteHostId?: string | null
  agentDeviceId?: string | null
  running: boolean
  message?: string | null
}): boolean {
  const { agentKind, remoteHostId, agentDeviceId, running, message } = failure
  if (agentKind !== 'codex' || remoteHostId || agentDeviceId || running) return false
  return /stream disconnected before completion:\s*stream closed before response\.completed/i.test(message ?? '')
}
