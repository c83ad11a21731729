import { z } from 'zod'
import type { AuthRealm } from '../account-key'
import { loginMethodsSchema } from '../login/flow/login-methods'

/** The answers of the auth service, as far as the phone reads them. Unknown members are dropped. */

export const authRealmSchema: z.ZodType<AuthRealm> = z.enum(['cn', 'global'])

const name = z.string().min(1)
const nullableText = z.string().nullable().default(null)

export const membershipSchema = z.object({
  id: name,
  displayName: z.string(),
  email: nullableText,
  avatarUrl: z.string().nullish(),
  kind: z.enum(['personal', 'org']),
  role: z.enum(['owner', 'admin', 'member']),
  orgId: nullableText,
  orgName: nullableText,
  orgLogoUrl: z.string().nullish(),
  passportId: z.string().optional(),
})
/** One account: a personal one, or the person's place in an organisation. */
export type Membership = z.output<typeof membershipSchema>

export const loginOutcomeSchema = z.discriminatedUnion('status', [
  z.object({
    status: z.literal('ok'),
    membership: membershipSchema,
    accessToken: name,
    refreshToken: name,
    accountRefreshToken: name.optional(),
    accountDeletionRestored: z.boolean().optional(),
  }),
  z.object({
    status: z.literal('select_account'),
    accounts: z.array(membershipSchema),
    loginTicket: name,
    accountToken: name.optional(),
    accountRefreshToken: name.optional(),
    accountDeletionRestored: z.boolean().optional(),
  }),
  z.object({ status: z.literal('binding_required'), bindTicket: name, bindType: z.string() }),
  z.object({
    status: z.literal('sso_verification_required'),
    verificationTicket: name,
    channel: z.string(),
    targetMasked: z.string(),
  }),
])
export type LoginOutcome = z.output<typeof loginOutcomeSchema>
export type CompletedLogin = Extract<LoginOutcome, { status: 'ok' }>

export const tokenPairSchema = z.object({ accessToken: name, refreshToken: name, membership: membershipSchema })
export type TokenPair = z.output<typeof tokenPairSchema>

export const accountTokenPairSchema = z.object({ accountToken: name, accountRefreshToken: name })
export type AccountTokenPair = z.output<typeof accountTokenPairSchema>

export const authProvidersSchema = z.object({ region: authRealmSchema, methods: loginMethodsSchema })

export const ssoDiscoverySchema = z.object({
  region: authRealmSchema,
  connections: z.array(z.object({ id: name, displayName: z.string() })),
})
export type SsoOrgDiscovery = z.output<typeof ssoDiscoverySchema>

export const discoverySchema = z.object({ methods: z.array(z.unknown()) })
export const accountMembershipsSchema = z.object({ memberships: z.array(membershipSchema) })
export const desktopAuthorizationSchema = z.looseObject({ status: z.string() })
export const sentSchema = z.object({ status: z.literal('sent') })
export const doneSchema = z.object({ status: z.literal('ok') })

export const deletionAvailabilitySchema = z.object({
  status: z.enum(['available', 'pending', 'processing', 'unavailable']),
  graceDays: z.number(),
})
export const deletionChallengeSchema = z.object({
  receiptToken: name,
  channel: z.enum(['email', 'phone']),
  targetMasked: z.string(),
  expiresAt: z.string(),
})
export const accountDeletionStatusSchema = z.object({
  status: z.enum(['pending', 'processing', 'completed', 'cancelled']),
  deleteAfter: z.string().nullish(),
})
export type AccountDeletionStatus = z.output<typeof accountDeletionStatusSchema>

export const errorEnvelopeSchema = z.object({
  error: z.object({ code: z.string().optional(), message: z.string().optional() }).optional(),
  code: z.string().optional(),
  message: z.string().optional(),
})
