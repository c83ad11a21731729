/*
 * Describes how to sign in with providers that accept a sign-in in place of a key, and adapts a
 * preset's runtimes to it. `providerPresetOAuth` builds a descriptor from a preset's ID, and
 * `providerOAuthContract` goes the other way by comparing a descriptor with the ones built there.
 * `providerPresetOAuthRuntimes` ties runtimes to their preset and, for MiniMax, points them at the
 * origin that the sign-in uses.
 */
import type { OAuthDescriptor, PresetRuntime, ProviderPreset } from '../catalog-record.ts'
import { sourceProviderForPreset } from '../vocabulary.ts'

const OPENROUTER = 'https://openrouter.ai'
/**
 * Keyed by source provider and used twice: for the sign-in addresses, and as the test of whether
 * runtimes must be redirected. A new key here therefore changes runtimes too.
 */
const MINIMAX: Record<string, string> = { minimax: 'https://api.minimax.io', 'minimax-cn': 'https://api.minimaxi.com' }
const NOUS_PORTAL = 'https://portal.nousresearch.com'
const NOUS_INFERENCE = 'https://inference-api.nousresearch.com'
const GITHUB = 'https://github.com'
const KIMI = 'https://auth.kimi.com'

/** Public names under which the product is registered with each service; a registration of one's own replaces them. */
const CLIENT_IDS = {
  openrouter: 'zephyn',
  minimax: '00000000-0000-4000-8000-000000000001',
  nous: 'zephyn-cli',
  github: 'Iv1.0000000000000000',
  kimi: '00000000-0000-4000-8000-000000000002',
}

/** How to sign in with the preset's provider, where a sign-in stands in for a key. */
export function providerPresetOAuth(presetId: string): OAuthDescriptor | undefined {
  const source = sourceProviderForPreset(presetId)
  switch (source) {
    case 'openrouter':
      // `flow` is left out, which makes `providerOAuthContract` compare `authorizeUrl` and not a
      // device address.
      return {
        authorizeUrl: `${OPENROUTER}/auth`,
        tokenUrl: `${OPENROUTER}/api/v1/auth/keys`,
        clientId: CLIENT_IDS.openrouter,
        scopes: '',
        modelsDiscoveryUrl: `${OPENROUTER}/api/v1/models`,
      }
    case 'minimax':
    case 'minimax-cn':
      // Both regions use the same client ID and scopes; only the origin differs.
      return {
        flow: 'device-code',
        deviceAuthorizationUrl: `${MINIMAX[source]}/oauth/code`,
        tokenUrl: `${MINIMAX[source]}/oauth/token`,
        clientId: CLIENT_IDS.minimax,
        scopes: 'group_id profile model.completion',
      }
    case 'nous':
      // Sign-in happens at the portal, but the models are listed by the inference host.
      return {
        flow: 'device-code',
        deviceAuthorizationUrl: `${NOUS_PORTAL}/api/oauth/device/code`,
        tokenUrl: `${NOUS_PORTAL}/api/oauth/token`,
        clientId: CLIENT_IDS.nous,
        scopes: 'inference:invoke',
        modelsDiscoveryUrl: `${NOUS_INFERENCE}/v1/models`,
      }
    case 'github-copilot':
      return {
        flow: 'device-code',
        deviceAuthorizationUrl: `${GITHUB}/login/device/code`,
        tokenUrl: `${GITHUB}/login/oauth/access_token`,
        clientId: CLIENT_IDS.github,
        scopes: 'read:user',
      }
    case 'kimi-coding':
      return {
        flow: 'device-code',
        deviceAuthorizationUrl: `${KIMI}/api/oauth/device_authorization`,
        tokenUrl: `${KIMI}/api/oauth/token`,
        clientId: CLIENT_IDS.kimi,
        scopes: '',
      }
    default:
      return undefined
  }
}

/**
 * The contract's name comes first, the preset it is read from second. MiniMax has two rows because
 * its two origins follow one contract.
 */
const CONTRACTS = [
  ['openrouter', 'openrouter'],
  ['copilot', 'github-copilot'],
  ['nous', 'nous'],
  ['minimax', 'minimax'],
  ['minimax', 'minimax-cn'],
] as const

/** The known way of signing in that a descriptor follows. */
export function providerOAuthContract(oauth: OAuthDescriptor) {
  const isDeviceCode = oauth.flow === 'device-code'
  // Client ID and scopes are not compared, so a descriptor with a registration of one's own still
  // matches. The flow and both addresses must fit; a device-code descriptor with OpenRouter's
  // token address finds nothing. No match gives undefined.
  return CONTRACTS.find(([, presetId]) => {
    const known = providerPresetOAuth(presetId)
    return (
      known !== undefined &&
      isDeviceCode === (known.flow === 'device-code') &&
      oauth.tokenUrl === known.tokenUrl &&
      (isDeviceCode
        ? oauth.deviceAuthorizationUrl === known.deviceAuthorizationUrl
        : oauth.authorizeUrl === known.authorizeUrl)
    )
  })?.[0]
}

/** The preset's runtimes once somebody has signed in. */
export function providerPresetOAuthRuntimes(preset: ProviderPreset) {
  // Undefined for sources outside the table, whose runtimes then gain nothing but
  // `catalogPresetId`.
  const origin = MINIMAX[sourceProviderForPreset(preset.id)]
  const signedIn = (agent: string, runtime: PresetRuntime): PresetRuntime & { catalogPresetId: string } => {
    const own = { ...runtime, catalogPresetId: preset.id }
    if (!origin) return own
    const baseUrl = `${origin}/anthropic`
    // Address, protocol and model list must change together, as they all belong to the
    // Anthropic-style path. Each model's `route` is dropped because it could still name another
    // address or protocol, and `piApi` is set only for `pi`.
    return {
      ...own,
      baseUrl,
      wireProtocol: 'anthropic-messages',
      modelsUrl: `${baseUrl}/v1/models`,
      models: runtime.models.map(({ route, ...model }) => ({
        ...model,
        api: 'anthropic-messages',
        ...(agent === 'pi' ? { piApi: 'anthropic-messages' } : {}),
      })),
    }
  }
  // An agent whose runtime is undefined keeps its key with that value and isn't passed to
  // `signedIn`.
  return Object.fromEntries(
    Object.entries(preset.runtimes).map(([agent, runtime]) => [agent, runtime && signedIn(agent, runtime)]),
  )
}
