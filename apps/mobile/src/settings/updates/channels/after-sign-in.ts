/*
 * Settles after a sign-in which updates the account gets. The flags of the account are fetched
 * first and the canary flag stored; then the organisation's default may turn on beta, unless the
 * choice on the device stands against it. The session can end during the requests, so it is asked
 * again before either is written. The id of the last account is kept between sign-ins, so that a
 * change of account is noticed.
 */
import { FEATURE_FLAGS_PATH } from 'tamber-shared/auth'
import { apiFetchRaw } from '@/auth/api-fetch'
import { decodeJwtOrgSlug } from '@/auth/session/access-token'
import type { EstablishedSession } from '@/auth/session/session-core'
import { AUTH_API_BASE_URL } from '@/auth/session-realm'
import { asRecord, readFlag } from '@/lib/read-record'
import { enableUncustomizedBetaChannel, hydrateBetaChannel, readBetaChannelState } from './beta-channel'
import { clearCanaryChannel, syncCanaryChannel } from './canary-channel'
import { probeBetaChannel } from './latest-release'
import {
  maybeEnableNonZqOrgBetaDefault,
  maybeEnableZqOrgBetaDefault,
  shouldAttemptOrgBetaDefault,
} from './organisation-default'

export type CanarySyncResult =
  | { kind: 'synced'; isCanary: boolean; defaultEnableBeta?: true }
  | {
      /**
       * The stored canary flag was left alone. The organisation's default may still be given, as
       * it is read apart from that flag.
       */
      kind: 'preserved'
      reason: 'request-failed' | 'invalid-response' | 'stale-auth' | 'persist-failed'
      defaultEnableBeta?: true
    }

interface CanaryPorts {
  fetchFeatureFlags(token: string): Promise<unknown>
  readCurrentAuthGeneration(): number
  persistFlag(isCanary: boolean): Promise<void>
}

/** Takes over what the account's flags say. Whatever goes wrong leaves the stored flag as it was. */
export async function syncCanaryChannelAfterAuth(
  { token, expectedAuthGeneration }: { token: string; expectedAuthGeneration: number },
  ports: CanaryPorts,
): Promise<CanarySyncResult> {
  let flags: ReturnType<typeof asRecord>
  try {
    flags = asRecord(await ports.fetchFeatureFlags(token))
  } catch {
    return { kind: 'preserved', reason: 'request-failed' }
  }
  // Just a literal true counts; for anything else the property is left out of the result.
  const orgDefault = flags?.defaultEnableBeta === true ? { defaultEnableBeta: true as const } : {}
  const isCanary = readFlag(flags?.isCanary)
  // A missing or unusable flag is not taken for false, which would end canary on the strength of a
  // broken answer.
  if (isCanary === null) return { kind: 'preserved', reason: 'invalid-response', ...orgDefault }
  // Asked after the request and right before the write, because the session may have changed while
  // the answer was on its way.
  if (ports.readCurrentAuthGeneration() !== expectedAuthGeneration)
    return { kind: 'preserved', reason: 'stale-auth', ...orgDefault }
  try {
    await ports.persistFlag(isCanary)
  } catch {
    return { kind: 'preserved', reason: 'persist-failed', ...orgDefault }
  }
  return { kind: 'synced', isCanary, ...orgDefault }
}

/**
 * The account whose flags were last asked for. Null after each start of the app, so the first
 * sign-in clears nothing.
 */
let flagsOf: string | null = null

/** Which updates this account gets: asked anew with each session. */
export async function chooseChannelForAccount({ accessToken, user, isCurrent }: EstablishedSession): Promise<void> {
  // There is no real counter here: 1 means that this session is still the current one, 0 that it
  // is not. That is why the expected value is 1 in both calls below.
  const generation = () => (isCurrent() ? 1 : 0)
  // Should the flags of this one not come, those of the account before do not stay.
  if (flagsOf !== null && flagsOf !== user.id) await clearCanaryChannel().catch(() => undefined)
  // Set before the request, so that the next sign-in compares with this account even if its flags
  // never come.
  flagsOf = user.id
  const { defaultEnableBeta } = await syncCanaryChannelAfterAuth(
    { token: accessToken, expectedAuthGeneration: 1 },
    {
      fetchFeatureFlags: (token) => apiFetchRaw(FEATURE_FLAGS_PATH, { baseUrl: AUTH_API_BASE_URL, token }),
      readCurrentAuthGeneration: generation,
      persistFlag: syncCanaryChannel,
    },
  )
  const member = {
    membershipKind: user.membershipKind,
    orgSlug: decodeJwtOrgSlug(accessToken),
    ...(user.orgName && { orgName: user.orgName }),
  }
  const decision = shouldAttemptOrgBetaDefault({ user: member, defaultEnableBeta })
  if (decision === 'skip') return
  // Enabling beta doesn't read the storage itself. Without this it would see the undecided state,
  // whose hold counts as customised, and refuse.
  await hydrateBetaChannel()
  const enable = decision === 'zq-legacy' ? maybeEnableZqOrgBetaDefault : maybeEnableNonZqOrgBetaDefault
  await enable(
    { user: member, expectedAuthGeneration: 1, expectedUserId: user.id },
    {
      readCurrentAuthIdentity: () => ({ authGeneration: generation(), userId: user.id }),
      readChannelState: readBetaChannelState,
      probeBetaManifest: () => probeBetaChannel('android'),
      // The session is asked once more inside the write queue, just before the default is saved.
      enableBeta: () => enableUncustomizedBetaChannel(isCurrent),
    },
  )
}
