/*
 * Holds the catalog of providers and models, and works out which part of it a given computer sees.
 * The first computer has one list and the others another, so most functions begin with providersOf
 * or a Place. From that come the capabilities of an agent, the shares lent by others and the place
 * where a remote agent runs. The tables are built once when the module loads and are shared by all
 * callers, so results must not be changed in place.
 */
import type { CatalogModel, PerAgent } from 'model-providers/catalog-record'
import type { RegistryProvider } from 'model-providers/provider-registry'
import { AGENT_KINDS, type AgentKind } from 'tamber-shared/agent-kind'
import type { AgentCapabilities, ProviderDirectory } from 'tamber-shared/records'
import type { HostOptions } from '../types.ts'

/**
 * The same array is used by every model that does not bring its own efforts.
 */
const EFFORTS = ['low', 'medium', 'high']

/**
 * more is spread last, so it can replace any default. Only the fields given change: a model with
 * its own contextWindow still has the usual efforts.
 */
const model = (id: string, name: string, more: Partial<CatalogModel> = {}): CatalogModel => ({
  id,
  name,
  mode: 'chat',
  contextWindow: 200_000,
  efforts: EFFORTS,
  defaultEffort: 'medium',
  ...more,
})
/**
 * Agents and routing are derived from the keys of models, so the three cannot disagree: models for
 * pi alone give agents ['pi'] and a single routing entry. As more comes last, it can still
 * override them, and it replaces auth and access whole.
 */
const provider = (
  id: string,
  name: string,
  models: PerAgent<CatalogModel[]>,
  more: Partial<RegistryProvider> = {},
): RegistryProvider => ({
  ...{ id, name, source: 'builtin', connected: true, auth: { method: 'apiKey' }, access: { kind: 'api' } },
  agents: Object.keys(models),
  routing: Object.fromEntries(Object.keys(models).map((agent) => [agent, { authStrategy: 'gateway-key' }])),
  models,
  ...more,
})
/**
 * Meant to be spread as more, where it changes a provider from an API key to a sign-in.
 */
const subscription = (product: string): Partial<RegistryProvider> => ({
  auth: { method: 'oauth' },
  access: { kind: 'subscription', product },
})

/**
 * A constant of its own because providersOf recognises it by identity in FIRST. The others' list
 * holds a copy with remote use switched on.
 */
const DEEPSEEK = provider('deepseek', 'DeepSeek', {
  pi: [model('deepseek-v5', 'DeepSeek V5', { newSessionDefault: ['pi'], cost: { input: 0.3, output: 1.2 } })],
})
/**
 * Builds a new list for each id, so that the two entries differ in nothing but the id.
 */
const grok = (id: string) => [model(id, 'Grok 4', { supportsFastMode: true, cost: { input: 3, output: 15 } })]

/** What is signed in on an account's first computer. */
const FIRST: RegistryProvider[] = [
  provider(
    'anthropic',
    'Anthropic',
    {
      'claude-code': [
        model('sonnet-5', 'Sonnet 5', { newSessionDefault: ['claude-code'] }),
        model('haiku-5', 'Haiku 5'),
      ],
    },
    subscription('Claude.ai'),
  ),
  provider(
    'openai',
    'OpenAI',
    {
      codex: [
        model('gpt-6-codex', 'GPT-6 Codex', {
          contextWindow: 400_000,
          efforts: [...EFFORTS, 'xhigh'],
          supportsFastMode: true,
          supportsUltrafastMode: true,
          newSessionDefault: ['codex'],
        }),
      ],
    },
    subscription('ChatGPT'),
  ),
  DEEPSEEK,
  // One model, and each agent has a name of its own for it.
  provider('xai', 'xAI', { pi: grok('grok-4'), codex: grok('xai/grok-4') }),
  provider(
    'zq',
    'Zephyn AI',
    {
      'claude-code': [model('zephyr-2', 'Zephyr 2')],
      codex: [model('codex/gpt-6-mini', 'GPT-6 Mini')],
      pi: [model('zephyr-2', 'Zephyr 2')],
    },
    { auth: { method: 'managed' }, access: { kind: 'managed' } },
  ),
]

/** What the account's other computers have. */
const OTHERS: RegistryProvider[] = [
  provider(
    'attic-lab',
    'Attic Lab',
    {
      'claude-code': [model('qwen-coder-4', 'Qwen Coder 4')],
      pi: [model('qwen-coder-4', 'Qwen Coder 4'), model('llama-6', 'Llama 6', { efforts: [], defaultEffort: null })],
    },
    { source: 'user', auth: { method: 'none' }, remoteInvocationEnabled: true },
  ),
  { ...DEEPSEEK, remoteInvocationEnabled: true },
  provider(
    'openai',
    'OpenAI',
    { codex: [model('gpt-6-spark', 'GPT-6 Spark')] },
    { ...subscription('ChatGPT'), remoteInvocationEnabled: true },
  ),
  // Signed in, but for this computer alone.
  provider('anthropic', 'Anthropic', { 'claude-code': [model('haiku-5', 'Haiku 5')] }, subscription('Claude.ai')),
]

/** One that resells everything there is, to every agent. */
export function aggregator(count: number): RegistryProvider {
  // The output price runs from 1 to 40 and starts over: model 1 costs 1, model 40 costs 40 and
  // model 41 costs 1 again. A count of 0 gives no models.
  const models = Array.from({ length: count }, (_, at) =>
    model(`bazaar/model-${at + 1}`, `Bazaar ${at + 1}`, { cost: { input: 1, output: (at % 40) + 1 } }),
  )
  // The three agents share one array, so a change made for one would show in all.
  return provider('bazaar', 'Bazaar', { 'claude-code': models, codex: models, pi: models })
}

/** What a friend lends. */
const LENT = provider('aurora', 'Aurora AI', { pi: [model('polar-3', 'Polar 3')] }, { remoteInvocationEnabled: true })
/**
 * Used in the agentDeviceId too, with 'share:' in front, which is the form that placeOfAgent
 * compares with.
 */
const SHARE_ID = 'grace-aurora'

/**
 * Not every model of the catalog is listed here; priceOf decides what the others cost.
 */
const PRICES: Record<string, { inputUsdPerMtok: number; outputUsdPerMtok: number; costDiscount?: number }> = {
  'sonnet-5': { inputUsdPerMtok: 3, outputUsdPerMtok: 15 },
  'haiku-5': { inputUsdPerMtok: 1, outputUsdPerMtok: 5 },
  'gpt-6-codex': { inputUsdPerMtok: 2, outputUsdPerMtok: 12 },
  'deepseek-v5': { inputUsdPerMtok: 0.3, outputUsdPerMtok: 1.2 },
  'zephyr-2': { inputUsdPerMtok: 2, outputUsdPerMtok: 8, costDiscount: 0.25 },
  'codex/gpt-6-mini': { inputUsdPerMtok: 0.4, outputUsdPerMtok: 1.6 },
}
/**
 * The same object under a read-only type, not a copy.
 */
export const MODEL_PRICES: Readonly<typeof PRICES> = PRICES
/**
 * A model without an entry, or a missing id, is charged like sonnet-5: 3 for input and 15 for
 * output. The caller therefore always gets a price and no sign that it was a substitute.
 */
export const priceOf = (modelId: unknown) =>
  PRICES[String(modelId)] ?? (PRICES['sonnet-5'] as NonNullable<(typeof PRICES)[string]>)

const AGENT_NAMES: Record<AgentKind, string> = { 'claude-code': 'Claude Code', codex: 'Codex', pi: 'Pi' }
export const agentName = (agent: AgentKind): string => AGENT_NAMES[agent]
/**
 * The modes are listed to phones in this order, the same ones for each agent.
 */
const PERMISSION_MODES = {
  default: 'Ask before changes',
  ask: 'Ask every time',
  acceptEdits: 'Accept edits',
  plan: 'Plan first',
  auto: 'Automatic',
  bypassPermissions: 'Never ask',
}

/**
 * Also narrows the type, so a caller can pass an unknown value on as an AgentKind after this
 * check.
 */
export const isAgentKind = (value: unknown): value is AgentKind => AGENT_KINDS.some((kind) => kind === value)

/** Every model that some computer here could run. */
export const modelsOf = (agent: AgentKind) => [...FIRST, ...OTHERS, LENT].flatMap((entry) => entry.models[agent] ?? [])

/**
 * The part of the host's options that decides what is available; both fields may be missing, which
 * means a first computer without neighbours.
 */
type Place = Pick<HostOptions, 'isFirst' | 'neighbours'>

/**
 * Gives each kind of computer its own list. On the first one, a provider that the neighbours also
 * have is offered as a group, so that a request can name any of its members.
 */
export function providersOf({ isFirst = true, neighbours = () => [] }: Place): ProviderDirectory<RegistryProvider> {
  // The others get their list without a providerOrder, and their neighbours are not looked at.
  if (!isFirst) return { providers: OTHERS }
  // Neighbours are asked at each call, so one that appears later is included next time. Those that
  // are not running count as members as well.
  const members = neighbours().map(({ deviceId }) => ({
    ...{ kind: 'device', agentDeviceId: deviceId, providerId: DEEPSEEK.id },
  }))
  // Its accounts on all computers stand in for each other.
  const grouped = { remoteInvocationEnabled: true, group: { members: [{ kind: 'local' }, ...members] } }
  // With two neighbours the group has three members, the local one first. Without any, the entry
  // stays as it is, and FIRST itself is never changed.
  const providers = FIRST.map((entry) => (entry === DEEPSEEK && members.length > 0 ? { ...entry, ...grouped } : entry))
  // The order is simply that of the list, so it names each provider in it.
  return { providers, providerOrder: providers.map(({ id }) => id) }
}

/** Providers that others lend to the owner of the first computer. */
export const receivedShares = ({ isFirst = true }: Place) =>
  isFirst
    ? [
        {
          ...{ agentDeviceId: `share:${SHARE_ID}`, shareId: SHARE_ID, providerId: LENT.id, providerLabel: LENT.name },
          ...{ deviceName: 'graces-laptop', owner: { displayName: 'Grace', avatarUrl: null } },
          ...{ status: 'active', hostOnline: true, catalog: { providers: [LENT] } },
          favoriteSource: { shareId: SHARE_ID, memberId: 'ada', providerId: LENT.id, owner: { region: 'global' } },
        },
      ]
    : []

/** Where a task's agent runs when that isn't its own computer; null when nobody is there. */
export function placeOfAgent(
  { neighbours = () => [], ...place }: Place,
  agentDeviceId: string,
): { name: string; providers: readonly RegistryProvider[] } | null {
  // Shares are tried before neighbours. On a computer that is not the first there are none, so a
  // share's id ends in null unless a neighbour has that id.
  const share = receivedShares(place).find((received) => received.agentDeviceId === agentDeviceId)
  if (share) return { name: `${share.owner.displayName}'s ${LENT.name}`, providers: [LENT] }
  const neighbour = neighbours().find(({ deviceId }) => deviceId === agentDeviceId)
  // An unknown computer and one that is switched off look the same to the caller.
  if (!neighbour?.isRunning) return null
  // Sees the list from the neighbour's side, by its own isFirst. No neighbours are passed on, so
  // its providers come without a group.
  return { name: neighbour.name, providers: providersOf({ isFirst: neighbour.isFirst }).providers }
}

/**
 * Sums up the providers of one computer for one agent. It goes by this place alone, unlike
 * modelsOf, which covers every computer.
 */
export function capabilitiesOf(agent: AgentKind, place: Place): AgentCapabilities {
  // A provider without models for this agent adds nothing, and the order of providers is kept.
  const models = providersOf(place).providers.flatMap((entry) => entry.models[agent] ?? [])
  // Each level is listed once, at its first appearance: codex on the first computer gives low,
  // medium, high, xhigh. A model with no efforts adds none.
  const efforts = [...new Set(models.flatMap((entry) => entry.efforts))]
  // Models leave with name turned into displayName. One model with a fast mode is enough for
  // hasFastMode, so on the first computer it is true for codex and pi and false for claude-code.
  return {
    agentKind: agent,
    displayName: AGENT_NAMES[agent],
    availableModels: models.map(({ name, ...entry }) => ({ ...entry, displayName: name })),
    effortLevels: efforts.map((id) => ({ id })),
    permissionModes: Object.entries(PERMISSION_MODES).map(([id, displayName]) => ({ id, displayName })),
    hasFastMode: models.some((entry) => entry.supportsFastMode === true),
    planMode: { supported: true },
    planModeSupported: true,
    supportsSessionAgentSwitch: true,
    supportsModelWindowSwitchGuard: true,
  }
}
