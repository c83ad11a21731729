import { manifestEndpoints } from 'tamber-shared/secure-url'
import { serviceOrigin } from '@/platform/device/app-address'
import type { AuthRealm } from '../account-key'

/** The product's domain of each realm: a manifest from outside may name hosts in it and nowhere else. */
export const REGION_ENDPOINT_DOMAIN: Readonly<Record<AuthRealm, string>> = {
  cn: process.env.EXPO_PUBLIC_DOMAIN_CN || 'zephyn-cn.example',
  global: process.env.EXPO_PUBLIC_DOMAIN_GLOBAL || 'zephyn.example',
}

/** Services that all realms share, under the global domain. */
export const CROSS_REGION_ENDPOINT_KEYS: ReadonlySet<string> = new Set([
  'chatApiBaseUrl',
  'slackHookWsUrl',
  'telegramHookWsUrl',
  'xHookWsUrl',
  'feishuHookWsUrl',
])

/** What this build talks to: every service behind one address. */
export const EDITION_MANIFEST = {
  schemaVersion: 1,
  ...manifestEndpoints(serviceOrigin),
  oauthBrokerApiBaseUrl: '',
  heartbeatUrl: '',
  telegramHookWsUrl: '',
  xHookWsUrl: '',
  slackHookWsUrl: '',
  githubApiBaseUrl: '',
  skillhubApiBaseUrl: '',
  mobileUpdateBaseUrl: '',
  authDesktopCallbackUrl: '',
  review: '0.1.0',
}

function realmManifest(realm: AuthRealm) {
  const domain = REGION_ENDPOINT_DOMAIN[realm]
  const host = (name: string) => `https://${name}.${domain}`
  const hook = (name: string) => `wss://${name}.${REGION_ENDPOINT_DOMAIN.global}`
  return {
    schemaVersion: 1,
    authApiBaseUrl: host('auth'),
    chatApiBaseUrl: `https://chat.${REGION_ENDPOINT_DOMAIN.global}`,
    deviceLinkApiBaseUrl: host('device-link'),
    skeinApiBaseUrl: host('skein'),
    oauthBrokerApiBaseUrl: host('oauth'),
    ossApiBaseUrl: host('oss'),
    heartbeatUrl: host('heartbeat'),
    telegramHookWsUrl: hook('telegram-hook'),
    xHookWsUrl: hook('x-hook'),
    feishuHookWsUrl: hook('feishu-hook'),
    slackHookWsUrl: hook('slack-hook'),
    webhookApiBaseUrl: host('webhook'),
    websiteUrl: `https://${domain}`,
    modelAccessApiBaseUrl: host('models'),
    voiceApiBaseUrl: host('voice'),
    githubApiBaseUrl: host('github'),
    skillhubApiBaseUrl: host('skillhub'),
    zephynSkillHubApiBaseUrl: host('skills'),
    pluginApiBaseUrl: host('plugins'),
    cdnBaseUrl: `${host('cdn')}/zephyn`,
    mobileUpdateBaseUrl: host('updates'),
    authDesktopCallbackUrl: `${host('auth')}/api/auth/desktop/callback`,
    review: '0.0.0',
    shareBaseUrl: host('share'),
  }
}

export const REALM_MANIFESTS = { cn: realmManifest('cn'), global: realmManifest('global') }

/** The public repository that holds copies of the manifests, as "owner/name"; without one there are no mirrors. */
const SOURCE_REPOSITORY = process.env.EXPO_PUBLIC_SOURCE_REPOSITORY ?? ''
const mirrors = (file: string) =>
  SOURCE_REPOSITORY ? [`https://raw.githubusercontent.com/${SOURCE_REPOSITORY}/main/config/${file}`] : []

export const MANIFEST_MIRRORS: Readonly<Record<AuthRealm, readonly string[]>> = {
  cn: mirrors('endpoint.json'),
  global: mirrors('endpoint.global.json'),
}
