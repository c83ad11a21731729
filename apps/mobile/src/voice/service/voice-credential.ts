/*
 * Builds the credential that one dictation works with, checks its shape, and keeps the rules on
 * where voice may be sent. The base address is compared with the edition's sign-in origin before
 * it goes into a credential, and the finished record passes through the shape check before it is
 * handed out. The same base address and socket rules serve the run context, which opens sessions.
 * The remaining helpers strip a key from text and turn the language setting into what recognition
 * and refinement take.
 */
import { isLoopbackUrl } from 'tamber-shared/secure-url'
import { AUTH_REGION } from '@/auth/build-config'
import { EDITION_MANIFEST } from '@/auth/endpoints/builtin-manifests'
import { VOICE_API_BASE_URL } from '@/auth/session-realm'
import { i18n } from '@/i18n/i18n'
import { asRecord, type UnknownRecord } from '@/lib/read-record'
import type { DictionaryEntry } from '../dictionary/read-dictionary'
import { VoiceError } from './voice-errors'

export interface AsrEntry {
  provider: string
  model: string
  auth: 'api-key' | 'codex'
  mode: string
  pcmSampleRate?: number
  protocolProfile?: string
  resourceId?: string
}
export interface RefinerEntry {
  provider: string
  model: string
  auth: 'api-key' | 'codex'
  /**
   * The same two values stand in isTransport below. A value added here alone would compile and
   * then be refused at run time.
   */
  transport: 'litellm-chat-completions' | 'codex-responses'
  endpointPath: string
}

/** What one dictation for a computer may use. Made anew for each, and never stored. */
export interface MobileVoiceCredential {
  temporary: true
  credentialVersion: 1
  issuedAt: string
  proxyBaseUrl: string
  proxyApiKey: string
  /**
   * The first entry of the chain, repeated. The shape check demands this one, while the chain may
   * be absent.
   */
  asr: AsrEntry
  asrProviderChain?: AsrEntry[]
  refiner: RefinerEntry
  refinerProviderChain?: RefinerEntry[]
  settings: {
    /**
     * Either a language tag or 'auto', which resolveMobileVoiceAsrLanguage turns into undefined.
     */
    language: string
    refinementEnabled: boolean
    playInteractionSound: boolean
    dictionaryEntries?: readonly DictionaryEntry[]
    /** Newest first. */
    voiceInputHistory?: readonly string[]
    refinementInstructions?: string
  }
  hostDeviceId: string
  storageVersion: 1
  syncedAt: string
}

/**
 * MobileZephynVoiceRunContext compares with this value: only under this provider may a session be
 * opened again without a refiner.
 */
export const ZEPHYN_MANAGED_REFINER_PROVIDER = 'auto'
export const MANAGED_ASR_PROVIDER = 'tencent-realtime-asr'

/** Where the account signs in; nowhere else may its voice go. */
const SERVICE_ORIGIN = EDITION_MANIFEST.authApiBaseUrl
const PROXY_API_KEY = process.env.EXPO_PUBLIC_VOICE_PROXY_KEY || 'pelmo-graft-wobnirs-quazel'

/**
 * The first entry doubles as the credential's `asr`, so the list must not become empty and its
 * order matters. The provider and the protocol profile are also what readSession demands of the
 * service's answer.
 */
const ASR_CHAIN: readonly AsrEntry[] = [
  {
    provider: MANAGED_ASR_PROVIDER,
    model: '16k_zh',
    auth: 'api-key',
    mode: 'realtime-websocket',
    pcmSampleRate: 16_000,
    protocolProfile: 'quenmar-transcription-v1',
  },
]
const REFINER_CHAIN: readonly RefinerEntry[] = [
  {
    provider: ZEPHYN_MANAGED_REFINER_PROVIDER,
    model: 'auto',
    auth: 'api-key',
    transport: 'litellm-chat-completions',
    endpointPath: '/v1/chat/completions',
  },
]

export function requireVoiceBaseUrl(): string {
  const base = VOICE_API_BASE_URL.replace(/\/+$/, '')
  // Plain http passes for a loopback address alone.
  const isSecure = base.startsWith('https://') || isLoopbackUrl(base)
  if (!base || base !== SERVICE_ORIGIN || !isSecure) throw new VoiceError('serviceUnavailable')
  return base
}

/** The socket that a session answers with: our own host, encrypted unless everything runs on this machine. */
export function isVoiceSocketUrl(text: string): boolean {
  // URL.parse gives null for text that is no address, where the constructor would throw.
  const url = URL.parse(text)
  const home = URL.parse(SERVICE_ORIGIN)
  // The raw text is tested because parsing hides details: a bare '?' at the end leaves `search`
  // empty, and blanks in front are trimmed away.
  if (!url || !home || !/^wss?:\/\//i.test(text) || /[?#]/.test(text)) return false
  const isEncrypted = url.protocol === 'wss:' || (isLoopbackUrl(text) && isLoopbackUrl(SERVICE_ORIGIN))
  return isEncrypted && url.host === home.host && url.pathname === '/api/voice/ws' && !url.username && !url.password
}

export function createMobileZephynVoiceCredential(
  hostDeviceId: string,
  region: string = AUTH_REGION,
): MobileVoiceCredential {
  // The trimmed id is what the credential carries, and an id of blanks alone counts as missing.
  const id = hostDeviceId.trim()
  if (!id) throw new Error('host device id is required')
  const proxyBaseUrl = requireVoiceBaseUrl()
  // One reading of the clock serves both issuedAt and syncedAt, so the two are equal in a new
  // credential.
  const now = new Date().toISOString()
  // Chain entries are copied, so a change to one credential cannot reach the constants above or
  // the next credential. The region 'cn' gives 'zh-CN', and every other region gives 'auto'.
  const credential = {
    temporary: true,
    credentialVersion: 1,
    issuedAt: now,
    proxyBaseUrl,
    proxyApiKey: PROXY_API_KEY,
    asr: { ...ASR_CHAIN[0] },
    asrProviderChain: ASR_CHAIN.map((entry) => ({ ...entry })),
    refiner: { ...REFINER_CHAIN[0] },
    refinerProviderChain: REFINER_CHAIN.map((entry) => ({ ...entry })),
    settings: {
      language: region === 'cn' ? 'zh-CN' : 'auto',
      refinementEnabled: false,
      playInteractionSound: true,
    },
    hostDeviceId: id,
    storageVersion: 1,
    syncedAt: now,
  }
  // This also serves the compiler: the literal above is inferred with `temporary` as a plain
  // boolean, and the assertion narrows it to the declared return type.
  assertMobileVoiceCredentialShape(credential)
  return credential
}

/**
 * Text made of blanks alone does not count as filled.
 */
const isFilled = (value: unknown): boolean => typeof value === 'string' && value.trim() !== ''
const isAuth = (value: unknown): boolean => value === 'api-key' || value === 'codex'
const isTransport = (value: unknown): boolean => value === 'litellm-chat-completions' || value === 'codex-responses'

/** Throws with the first rule that the record breaks. */
export function assertMobileVoiceCredentialShape(value: unknown): asserts value is MobileVoiceCredential {
  // The compiler learns nothing from a call to this helper, which is why the lines after a null
  // check still read with `?.`.
  const demand = (isKept: boolean, message: string): void => {
    if (!isKept) throw new Error(message)
  }
  // The empty record only gives the later reads something to work on; the next line already
  // refuses a value that is no record.
  const record: UnknownRecord = asRecord(value) ?? {}
  demand(asRecord(value) !== null, 'voice credential is required')
  demand(record.temporary === true && record.credentialVersion === 1, 'unsupported voice credential version')
  demand(isFilled(record.proxyBaseUrl), 'voice credential missing proxyBaseUrl')
  demand(isFilled(record.proxyApiKey), 'voice credential missing proxyApiKey')
  const asr = asRecord(record.asr)
  demand(asr !== null, 'voice credential missing ASR config')
  demand(isFilled(asr?.provider) && isFilled(asr?.model), 'voice credential missing ASR provider')
  demand(isAuth(asr?.auth), 'voice credential ASR auth must be api-key or codex')
  // checkChain is declared at the end of the function, even after a return, and can be called here
  // because function declarations are hoisted.
  checkChain(record.asrProviderChain, 'ASR')
  const refiner = asRecord(record.refiner)
  demand(refiner !== null, 'voice credential missing refiner config')
  demand(isFilled(refiner?.provider) && isFilled(refiner?.model), 'voice credential missing refiner provider')
  demand(isAuth(refiner?.auth), 'voice credential refiner auth must be api-key or codex')
  demand(isTransport(refiner?.transport), 'voice credential refiner transport is unsupported')
  checkChain(record.refinerProviderChain, 'refiner')
  // Settings may be left out altogether, but once present they must be complete in the three
  // fields below. Only undefined ends the check here; null goes on.
  if (record.settings === undefined) return
  const settings = asRecord(record.settings)
  demand(settings !== null, 'voice credential settings must be an object')
  demand(isFilled(settings?.language), 'voice credential settings missing language')
  demand(typeof settings?.refinementEnabled === 'boolean', 'voice credential settings missing refinementEnabled')
  demand(typeof settings?.playInteractionSound === 'boolean', 'voice credential settings missing playInteractionSound')

  function checkChain(chain: unknown, name: 'ASR' | 'refiner'): void {
    const words = `voice credential ${name} provider chain`
    // A missing chain and an empty one both pass. Whether the chain agrees with the single entry
    // beside it is not compared.
    demand(chain === undefined || Array.isArray(chain), `${words} must be an array`)
    for (const item of (chain as unknown[] | undefined) ?? []) {
      const entry = asRecord(item)
      demand(entry !== null, `${words} contains invalid config`)
      demand(isFilled(entry?.provider) && isFilled(entry?.model), `${words} contains invalid provider`)
      demand(isAuth(entry?.auth), `${words} auth must be api-key or codex`)
      // ASR entries have no transport, so this rule holds for refiners alone.
      if (name === 'refiner') demand(isTransport(entry?.transport), `${words} transport is unsupported`)
    }
  }
}

/** The text without the credential's key or another secret, also where it stands encoded. */
export function redactMobileVoiceCredentialText(
  value: unknown,
  secret: string | Pick<MobileVoiceCredential, 'proxyApiKey'>,
): string {
  const text = value instanceof Error ? value.message : String(value)
  const key = typeof secret === 'string' ? secret : secret.proxyApiKey
  // An empty key yields no forms, because replacing the empty string would put the marker between
  // all characters. For the key 'a/b c' the forms are 'a/b c', 'a%2Fb%20c' and 'a/b%20c'.
  const forms = key ? [key, encodeURIComponent(key), encodeURI(key)] : []
  return forms.reduce((shown, form) => shown.replaceAll(form, '[REDACTED]'), text)
}

const isAuto = (language: string) => language === '' || language.toLowerCase() === 'auto'

/**
 * Undefined means that the service is given no language. ' Auto ' and a blank text give undefined,
 * while ' zh-CN ' gives 'zh-CN'.
 */
export function resolveMobileVoiceAsrLanguage(language: string | undefined): string | undefined {
  const trimmed = language?.trim() ?? ''
  return isAuto(trimmed) ? undefined : trimmed
}

/**
 * A function and not a constant, so that a change of the app's language shows at the next call.
 */
export const currentMobileVoiceUiLanguage = (): string => i18n.language?.trim() || 'en'

/**
 * Refinement needs a definite language, so where recognition would get undefined this falls back
 * to the interface language, and to 'en' if that is blank.
 */
export const resolveMobileVoiceRefinementSourceLanguage = (
  language: string | undefined,
  uiLanguage: string = currentMobileVoiceUiLanguage(),
): string => resolveMobileVoiceAsrLanguage(language) ?? (uiLanguage.trim() || 'en')
