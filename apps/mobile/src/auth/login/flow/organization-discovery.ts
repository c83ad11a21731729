/*
 * Finds out in which auth realm an address or an organisation signs in, and by which methods. An
 * address is normalised first, and its domain then serves as the organisation's identifier. The
 * lookup in both realms is handed in as a function, so the email steps do not depend on the
 * clients. Errors carry the decision between the steps: "not found" leads on to the personal
 * methods, while other failures stop a sign-in.
 */
import type { LoginMethod } from 'tamber-shared/auth'
import { errorCode } from '@/lib/coded-error'
import type { AuthRealm } from '../../account-key'
import { AuthApiError } from '../../service/auth-api-error'
import type { Membership, SsoOrgDiscovery } from '../../service/auth-schemas'
import { ssoOrgDiscoveryToMethods } from './login-methods'

const MAX_EMAIL_LENGTH = 254

export interface RealmDiscovery {
  region: AuthRealm
  discovery: SsoOrgDiscovery
}
type OrganizationClient = { discoverSsoOrg(org: string): Promise<SsoOrgDiscovery> }

function isNotFound(result: PromiseSettledResult<unknown>): boolean {
  return (
    result.status === 'rejected' &&
    result.reason instanceof AuthApiError &&
    errorCode(result.reason) === 'ORG_SSO_NOT_FOUND'
  )
}

/** The realm whose auth service knows the organisation. Only a clear answer of both counts. */
export async function discoverSsoOrgRealm(
  organization: string,
  clients: Record<AuthRealm, OrganizationClient>,
): Promise<RealmDiscovery> {
  // Waits for both answers even when one lookup fails, since the result depends on the pair.
  const [cn, global] = await Promise.allSettled([
    clients.cn.discoverSsoOrg(organization),
    clients.global.discoverSsoOrg(organization),
  ])
  if (cn.status === 'fulfilled' && global.status === 'fulfilled')
    throw new AuthApiError('ORG_REALM_AMBIGUOUS', 409, 'Enterprise identifier exists in both auth regions')
  if (cn.status === 'fulfilled' && isNotFound(global)) return { region: 'cn', discovery: cn.value }
  if (global.status === 'fulfilled' && isNotFound(cn)) return { region: 'global', discovery: global.value }
  if (isNotFound(cn) && isNotFound(global))
    throw new AuthApiError('ORG_SSO_NOT_FOUND', 404, 'Enterprise SSO configuration was not found in either auth region')
  // Reached when a lookup failed for another reason than "not found". With cn found and global
  // offline, the identifier might exist in both, so cn is not returned.
  throw new AuthApiError('ORG_REALM_UNAVAILABLE', 503, 'Unable to verify the enterprise auth region')
}

/** A first look at what was typed; the service has the last word. */
export function isValidEmail(text: string): boolean {
  const email = text.trim()
  const [name, domain, ...rest] = email.split('@')
  if (!name || !domain || rest.length > 0 || /\s/.test(email)) return false
  const dot = domain.lastIndexOf('.')
  // For "b.c" the dot is at 1 and the last index is 2, so it passes; ".c" fails the first test and
  // "b." the second.
  return dot > 0 && dot < domain.length - 1
}

/**
 * Gives the trimmed, lower-case form that the other steps compare and send, or null when the text
 * is no valid address or is longer than the limit.
 */
export function normalizeEmail(text: string): string | null {
  const email = text.trim().toLowerCase()
  return email.length <= MAX_EMAIL_LENGTH && isValidEmail(email) ? email : null
}

/**
 * Expects a normalised address, which has exactly one @.
 */
const domainOf = (email: string) => email.slice(email.indexOf('@') + 1)

export interface EmailLoginDiscovery {
  email: string
  region: AuthRealm
  methods: LoginMethod[]
}

/** How an address can sign in: through its organisation when that lives in the other realm, else as the service says. */
export async function discoverEmailLogin(
  text: string,
  sources: {
    discoverOrganization: (domain: string) => Promise<RealmDiscovery>
    buildRegion: AuthRealm
    discoverPersonal: (email: string) => Promise<LoginMethod[]>
  },
): Promise<EmailLoginDiscovery> {
  const email = normalizeEmail(text)
  if (!email) throw new AuthApiError('INVALID_PARAMS', 400, 'Invalid email address')
  const organization = await sources.discoverOrganization(domainOf(email)).catch((error) => {
    // Only a clear "not found" counts as having no organisation. An ambiguous or unreachable realm
    // rejects the whole discovery before the personal methods are asked for.
    if (error instanceof AuthApiError && error.code === 'ORG_SSO_NOT_FOUND') return null
    throw error
  })
  if (organization && organization.region !== sources.buildRegion) {
    // The emailed code comes after the organisation's own methods, and discoverPersonal is not
    // called on this path.
    const methods: LoginMethod[] = [...ssoOrgDiscoveryToMethods(organization.discovery), { type: 'email_code' }]
    return { email, region: organization.region, methods }
  }
  return { email, region: sources.buildRegion, methods: await sources.discoverPersonal(email) }
}

/** The organisation that a personal account's address belongs to. Never fails: the question is optional. */
export async function discoverPersonalLoginOrganization(
  membership: Pick<Membership, 'kind' | 'email'>,
  options: { handledEmail?: string; discoverOrganization: (domain: string) => Promise<RealmDiscovery> },
): Promise<RealmDiscovery | null> {
  const email = membership.kind === 'personal' ? normalizeEmail(membership.email ?? '') : null
  // The handled address is compared with the normalised one, so it has to be passed in normalised
  // form too.
  if (!email || email === options.handledEmail) return null
  return options.discoverOrganization(domainOf(email)).catch(() => null)
}
