/*
 * Opens sessions with the voice service for one dictation and derives from the latest session the
 * addresses for refining. A connection must be created first: it stores the session id, the
 * request limit and whether the server refines at all, and the refiner methods read that state.
 * Answers of the service are checked as a whole before any part of them is stored or handed on.
 * Calls that need a bearer token themselves ask the account for one, while the rest go through its
 * apiFetch.
 */
import { ApiError } from '@/auth/api-fetch'
import type { AuthContext } from '@/auth/auth-context'
import { APP_BINARY_VERSION } from '@/auth/build-config'
import { asRecord, readText } from '@/lib/read-record'
import {
  isVoiceSocketUrl,
  MANAGED_ASR_PROVIDER,
  requireVoiceBaseUrl,
  resolveMobileVoiceAsrLanguage,
  ZEPHYN_MANAGED_REFINER_PROVIDER,
} from './voice-credential'
import { VoiceError } from './voice-errors'

export type VoiceAccount = Pick<AuthContext, 'getAccessToken' | 'refreshAccessToken' | 'apiFetch'>

/** Where one recognition may connect to, once. */
export interface AsrConnection {
  websocketUrl: string
  authorizationToken: string
}

const MANAGED_ASR_MODELS = ['16k_zh', '16k_zh_en_2.0']
const VOICE_SESSION_CREATE_TIMEOUT_MS = 10_000
const VOICE_REFINE_WARMUP_TIMEOUT_MS = 10_000
/**
 * Holds until a session has been opened, and equals the number that readSession falls back to.
 */
const LEGACY_MANAGED_REFINE_REQUEST_LIMIT = 2

interface VoiceSession extends AsrConnection {
  sessionId: string
  /**
   * True only when the answer says `enabled: false`. An answer that does not mention a refiner
   * leaves refining on.
   */
  refinesNothing: boolean
  refineRequestLimit: number
}

/** Talks to the voice service in the user's name, for the length of one dictation. */
export class MobileZephynVoiceRunContext {
  private readonly account: VoiceAccount
  private readonly language: string | undefined
  private readonly refinerProvider: string
  /**
   * Null until the first connection; refinePath refuses to work before that.
   */
  private latestSessionId: string | null = null
  private latestRefineRequestLimit = LEGACY_MANAGED_REFINE_REQUEST_LIMIT
  /**
   * Goes from false to true and not back within one run, so later sessions no longer ask for a
   * refiner.
   */
  private refinerUnavailableOnServer = false

  constructor(account: VoiceAccount, language?: string, refinerProvider: string = ZEPHYN_MANAGED_REFINER_PROVIDER) {
    this.account = account
    this.language = resolveMobileVoiceAsrLanguage(language)
    this.refinerProvider = refinerProvider
  }

  /** Each connection has a session and a ticket of its own. */
  createAsrConnection = async (asrProvider: string): Promise<AsrConnection> => {
    const session = await this.openSession(asrProvider)
    // The state changes only after the session was opened and checked. If openSession throws, the
    // previous session and its limit stay in force.
    this.latestSessionId = session.sessionId
    this.latestRefineRequestLimit = session.refineRequestLimit
    if (session.refinesNothing) this.refinerUnavailableOnServer = true
    return { websocketUrl: session.websocketUrl, authorizationToken: session.authorizationToken }
  }

  private async openSession(asrProvider: string): Promise<VoiceSession> {
    if (this.refinerUnavailableOnServer) return this.createVoiceSession(asrProvider)
    try {
      return await this.createVoiceSession(asrProvider, this.refinerProvider)
    } catch (error) {
      // A service that does not know the refiner field is recognised by exactly this status and
      // code. Other failures, such as a 401 or a timeout, must not lead to a second request.
      const isOlderService = error instanceof ApiError && error.status === 400 && error.code === 'INVALID_PARAMS'
      if (!isOlderService || this.refinerProvider !== ZEPHYN_MANAGED_REFINER_PROVIDER) throw error
      const session = await this.createVoiceSession(asrProvider)
      // Set after the second request has succeeded. Had it been set before, a failure there would
      // switch refining off for the rest of the run.
      this.refinerUnavailableOnServer = true
      return session
    }
  }

  async createVoiceSession(asrProvider: string, refinerProvider?: string): Promise<VoiceSession> {
    // Refused before anything is sent, since readSession accepts only the managed protocol and its
    // models.
    if (asrProvider !== MANAGED_ASR_PROVIDER) throw new VoiceError('serviceUnavailable')
    const answer = await this.account.apiFetch('/api/voice/sessions', {
      baseUrl: requireVoiceBaseUrl(),
      method: 'POST',
      body: {
        mode: 'dictation',
        language: this.language,
        client: 'mobile',
        clientVersion: APP_BINARY_VERSION,
        asrProvider,
        refinerProvider,
      },
      timeoutMs: VOICE_SESSION_CREATE_TIMEOUT_MS,
    })
    return readSession(answer, asrProvider)
  }

  /** How often the dictations of one session may be polished. */
  refineRequestBudget = (): { sessionKey: string; limit: number } => ({
    sessionKey: this.latestSessionId ?? '',
    limit: this.latestRefineRequestLimit,
  })

  createRefinerTarget = async (
    provider: string,
    { refreshAccessToken = false } = {},
  ): Promise<{ url: string; authorization: string }> => {
    // The path comes before the token, so that a run without a session or a refiner fails without
    // asking the account for anything.
    const path = `${this.refinePath()}/refine?provider=${encodeURIComponent(provider)}`
    // With `refreshAccessToken` the account is asked for a renewed token instead of the one at
    // hand.
    const token = await this.requireAccessToken(refreshAccessToken)
    return { url: requireVoiceBaseUrl() + path, authorization: `Bearer ${token}` }
  }

  /**
   * Sends the messages ahead under a cache key and drops the answer. The user part goes as JSON
   * text, because `content` is a string here. Failures reach the caller.
   */
  warmRefiner = async (request: { system: string; user: unknown; promptCacheKey: string }): Promise<void> => {
    const { system, user, promptCacheKey } = request
    await this.account.apiFetch(`${this.refinePath()}/refine-warmup`, {
      baseUrl: requireVoiceBaseUrl(),
      method: 'POST',
      body: {
        prompt_cache_key: promptCacheKey,
        messages: [
          { role: 'system', content: system },
          { role: 'user', content: JSON.stringify(user) },
        ],
      },
      timeoutMs: VOICE_REFINE_WARMUP_TIMEOUT_MS,
    })
  }

  private refinePath(): string {
    if (this.refinerUnavailableOnServer) throw new VoiceError('serviceUnavailable')
    if (this.latestSessionId === null) throw new VoiceError('serviceUnavailable')
    // The id comes from the service and is encoded, so a slash or question mark in it cannot alter
    // the path.
    return `/api/voice/sessions/${encodeURIComponent(this.latestSessionId)}`
  }

  async requireAccessToken(refresh = false): Promise<string> {
    // No token means signed out, which the user sees as a request to log in and not as a fault of
    // the service.
    const token = await (refresh ? this.account.refreshAccessToken() : this.account.getAccessToken())
    if (!token) throw new VoiceError('loginRequired')
    return token
  }
}

/** One broken rule refuses all of it: the microphone must not speak to a stranger. */
function readSession(answer: unknown, asrProvider: string): VoiceSession {
  const session = asRecord(answer)
  const asr = asRecord(session?.asr)
  const refiner = asRecord(session?.refiner)
  const sessionId = readText(session?.sessionId) ?? ''
  const ticket = readText(session?.ticket) ?? ''
  const websocketUrl = readText(asr?.websocketUrl) ?? ''
  // The provider has to be the one that was asked for, and the ticket exactly 43 letters, digits,
  // underscores or hyphens. Profile, sample rate and model must match what this client can stream.
  const isSound =
    sessionId.trim() !== '' &&
    /^[\w-]{43}$/.test(ticket) &&
    asr?.provider === asrProvider &&
    isVoiceSocketUrl(websocketUrl) &&
    asr.protocolProfile === 'quenmar-transcription-v1' &&
    asr.sampleRate === 16_000 &&
    MANAGED_ASR_MODELS.includes(String(asr.model))
  if (!isSound) throw new VoiceError('serviceUnavailable')
  // Only a whole number from 1 up is taken over: 3 stays 3, while 0, 2.5, '5' and a missing limit
  // all become 2.
  const limit = refiner?.maxRefineRequests
  return {
    sessionId,
    websocketUrl,
    authorizationToken: ticket,
    refinesNothing: refiner?.enabled === false,
    refineRequestLimit: Number.isInteger(limit) && (limit as number) >= 1 ? (limit as number) : 2,
  }
}
