/*
 * Settles which logo kind belongs to a provider and supplies path data for the kinds that need no
 * drawing of their own. A known provider id decides at once. Otherwise each route's upstream
 * address is cut down to a host name and held against an ordered host list, and the hosts that
 * were recognised must agree on one kind.
 */
import { parseUrl } from '@/lib/parse-url'
import { asRecord, readText } from '@/lib/read-record'
import { type LogoPath, MULTI_PATH_LOGOS, PROVIDER_LOGO_PATHS } from './provider-logo-paths'

/** Each is drawn in a way of its own. */
const DRAWN = ['anthropic', 'openai', 'openai-spectrum', 'zq', 'zephyn'] as const
type PathKind = keyof typeof PROVIDER_LOGO_PATHS | keyof typeof MULTI_PATH_LOGOS
export type ProviderLogoKind = (typeof DRAWN)[number] | PathKind

const BY_PROVIDER_ID: Record<string, ProviderLogoKind> = {
  zq: 'zq',
  anthropic: 'anthropic',
  'anthropic-api': 'anthropic',
  openai: 'openai',
  'openai-api': 'openai',
  xai: 'xai',
  'xai-api': 'xai',
  deepseek: 'deepseek',
  opencode: 'opencode',
  openrouter: 'openrouter',
  mistral: 'mistral',
  'google-gemini-api': 'google',
  kling: 'kling',
  pixverse: 'pixverse',
  vidu: 'vidu',
}

/**
 * The dot before the domain matters: 'api.x.ai' fits 'x.ai', but 'max.ai' does not.
 */
const under = (domain: string) => (host: string) => host === domain || host.endsWith(`.${domain}`)
const VERTEX = 'aiplatform.googleapis.com'
/** In order: the first that fits decides. */
const BY_HOST: readonly [fits: (host: string) => boolean, kind: ProviderLogoKind][] = [
  [
    (host) =>
      host === VERTEX || host.endsWith(`-${VERTEX}`) || /^aiplatform\.(?:us|eu)\.rep\.googleapis\.com$/.test(host),
    'google',
  ],
  [(host) => under('openai.azure.com')(host) || host.endsWith('.cognitiveservices.azure.com'), 'azure'],
  [(host) => host === 'ai-gateway.vercel.sh', 'vercel'],
  [under('anthropic.com'), 'anthropic'],
  [under('openai.com'), 'openai'],
  [under('chatgpt.com'), 'openai'],
  [under('x.ai'), 'xai'],
  [under('generativelanguage.googleapis.com'), 'google'],
  [under('deepseek.com'), 'deepseek'],
  [under('mistral.ai'), 'mistral'],
  [under('openrouter.ai'), 'openrouter'],
  [under('opencode.ai'), 'opencode'],
  [under('moonshot.ai'), 'moonshot'],
  [under('moonshot.cn'), 'moonshot'],
  [under('kimi.com'), 'moonshot'],
  [under('minimax.io'), 'minimax'],
  [under('minimaxi.com'), 'minimax'],
  [under('z.ai'), 'zhipu'],
  [under('bigmodel.cn'), 'zhipu'],
  [under('xiaomimimo.com'), 'xiaomi'],
  [under('aliyuncs.com'), 'alibaba'],
  [under('amazonaws.com'), 'bedrock'],
]

/**
 * Guards values from outside. Only own keys of the tables count, so a name like 'toString' is not
 * taken for a kind.
 */
export const isProviderLogoKind = (value: unknown): value is ProviderLogoKind =>
  typeof value === 'string' &&
  (DRAWN.some((kind) => kind === value) ||
    Object.hasOwn(PROVIDER_LOGO_PATHS, value) ||
    Object.hasOwn(MULTI_PATH_LOGOS, value))

export function getProviderLogoPaths(kind: PathKind): readonly LogoPath[] {
  return kind in MULTI_PATH_LOGOS
    ? MULTI_PATH_LOGOS[kind as keyof typeof MULTI_PATH_LOGOS]
    : [{ d: PROVIDER_LOGO_PATHS[kind as keyof typeof PROVIDER_LOGO_PATHS] }]
}

/** Whose logo a provider shows: by its id, else by where its requests go. Routes that disagree give none. */
export function resolveProviderLogoKind(providerId: string, routing: unknown): ProviderLogoKind | null {
  if (Object.hasOwn(BY_PROVIDER_ID, providerId)) return BY_PROVIDER_ID[providerId] ?? null
  // A route whose host is not in the list adds nothing, so one known and one unknown route still
  // give a logo. The set merges repeats: 'api.openai.com' and 'chatgpt.com' both count as a single
  // 'openai'.
  const kinds = new Set(Object.values(asRecord(routing) ?? {}).flatMap((route) => kindOfRoute(route) ?? []))
  return kinds.size === 1 ? ([...kinds][0] ?? null) : null
}

export const hasProviderLogo = (providerId: string, routing: unknown): boolean =>
  resolveProviderLogoKind(providerId, routing) !== null

function kindOfRoute(route: unknown): ProviderLogoKind | null {
  const upstream = readText(asRecord(route)?.upstream)?.replace(/\{[A-Za-z][A-Za-z0-9_]*\}/g, 'account')
  const host = upstream && parseUrl(upstream)?.hostname.toLowerCase()
  return (host && BY_HOST.find(([fits]) => fits(host))?.[1]) || null
}
