/*
 * Takes an answer of the auth service one step on. A finished login is committed as a session; any
 * other answer leaves its ticket in core.login and shows the matching step. Before a login is
 * committed its address may lead to an organisation, and then the login is held until the user
 * decides. The flow is checked between the waits, so that an outdated answer does not change the
 * state.
 */
import { errorMessage } from '@/lib/coded-error'
import type { OwnerToken } from '@/lib/owner-guard'
import type { AuthRealm } from '../../account-key'
import { commitMobileLoginSessions } from '../../accounts/vault/account-vault'
import { BUILD_AUTH_REGION } from '../../build-config'
import { AuthApiError } from '../../service/auth-api-error'
import type { CompletedLogin, LoginOutcome } from '../../service/auth-schemas'
import { commitSession } from '../../session/session-commit'
import type { SessionCore } from '../../session/session-core'
import { reduceAuthFlow } from './login-flow'
import { ssoOrgDiscoveryToMethods } from './login-methods'
import {
  discoverPersonalLoginOrganization,
  discoverSsoOrgRealm,
  normalizeEmail,
  type RealmDiscovery,
} from './organization-discovery'
import { clearPendingOAuth } from './pending-oauth'

/**
 * Compared with the whole error message and not with a code, so these texts must stay equal to
 * what clientFor throws.
 */
const UNSERVED_REALM = ['quenmar-region-mismatch', 'realm-manifest-url-unavailable']

/** Takes the answer of the auth service to the next step of the sign-in, or to a signed-in session. */
export async function handleLoginOutcome(
  core: SessionCore,
  outcome: LoginOutcome,
  flow: OwnerToken,
  { skipOrganizationDiscovery = false }: { skipOrganizationDiscovery?: boolean } = {},
): Promise<void> {
  flow.check()
  // An answer ends the need for a stored browser record; failing to remove it does not stop the
  // sign-in.
  await clearPendingOAuth().catch(() => undefined)
  flow.check()

  if (outcome.status === 'ok') return completeLogin(core, outcome, flow, skipOrganizationDiscovery)
  // Drops all three old tickets, so that only the one from the new answer remains. Realm, handled
  // address and the other fields carry over.
  const { loginTicket: _login, bindTicket: _bind, verificationTicket: _verification, ...login } = core.login
  switch (outcome.status) {
    case 'select_account':
      core.login = {
        ...login,
        accountRefreshToken: outcome.accountRefreshToken,
        memberships: outcome.accounts,
        deletionRestored: login.deletionRestored || outcome.accountDeletionRestored,
        loginTicket: outcome.loginTicket,
      }
      break
    case 'binding_required':
      core.login = { ...login, deletionRestored: false, bindTicket: outcome.bindTicket }
      break
    case 'sso_verification_required':
      core.login = { ...login, deletionRestored: false, verificationTicket: outcome.verificationTicket }
      break
  }
  core.update({ loginState: reduceAuthFlow(core.current.loginState, { type: 'outcome', outcome }) })
}

async function completeLogin(
  core: SessionCore,
  outcome: CompletedLogin,
  flow: OwnerToken,
  skipOrganizationDiscovery: boolean,
): Promise<void> {
  const { membership } = outcome
  // A login with its own account token brings a list of one membership. Without one, as may happen
  // after an account choice, the token and list kept from select_account stay in use.
  if (outcome.accountRefreshToken) {
    core.login.accountRefreshToken = outcome.accountRefreshToken
    core.login.memberships = [membership]
  }
  // Must come before commitSession: true means that the question is on screen and the login is
  // held, not signed in.
  if (!skipOrganizationDiscovery && (await offerOrganization(core, outcome, flow))) return

  const { login } = core
  const { user } = core.current
  const realm = login.realm ?? BUILD_AUTH_REGION
  // The first source that has a value wins: the answer, the account list of this sign-in, then the
  // present user if it is the same account. With none, the vault entry is written without the
  // field.
  const passportId =
    membership.passportId ||
    login.memberships?.find((entry) => entry.id === membership.id)?.passportId ||
    (user?.id === membership.id ? user.passportId : '')
  await commitSession(core, {
    realm,
    pair: outcome,
    passportId,
    flow,
    writeVault: (afterPersist) =>
      commitMobileLoginSessions(
        {
          pair: outcome,
          realm,
          ...(passportId && { passportId }),
          ...(login.accountRefreshToken && { accountRefreshToken: login.accountRefreshToken }),
          memberships: login.memberships ?? [membership],
        },
        afterPersist,
      ),
    patch: {
      loginState: reduceAuthFlow(core.current.loginState, { type: 'outcome', outcome }),
      accountDeletionRestored: Boolean(outcome.accountDeletionRestored || login.deletionRestored),
    },
  })
}

/** Asks before a personal account is signed in whose address belongs to an organisation. */
async function offerOrganization(core: SessionCore, outcome: CompletedLogin, flow: OwnerToken): Promise<boolean> {
  const organization = await discoverPersonalLoginOrganization(outcome.membership, {
    ...(core.login.handledEmail && { handledEmail: core.login.handledEmail }),
    discoverOrganization: (domain) => discoverOrganization(core, domain),
  })
  flow.check()
  if (!organization) return false
  const providers =
    core.providers ??
    (await core
      .clientFor(BUILD_AUTH_REGION)
      .then((client) => client.getProviders())
      .catch(() => null))
  flow.check()
  // The question cannot be shown without a provider list, so the personal sign-in goes on instead
  // of failing.
  if (!providers) return false
  // Kept for decline-realm, which finishes this very outcome; confirm-realm discards it along with
  // the rest of core.login.
  core.login.heldLogin = outcome
  const email = normalizeEmail(outcome.membership.email ?? '')
  core.update({
    loginState: reduceAuthFlow(core.current.loginState, {
      type: 'realm-switch-required',
      targetRegion: organization.region,
      ...(email && { email }),
      personalLoginAvailable: true,
      providers,
      methods: ssoOrgDiscoveryToMethods(organization.discovery),
    }),
  })
  return true
}

/** Looks an organisation up in every realm. One that this build does not serve has no organisations. */
export async function discoverOrganization(core: SessionCore, identifier: string): Promise<RealmDiscovery> {
  const clientOf = (realm: AuthRealm) => ({
    async discoverSsoOrg(org: string) {
      const client = await core.clientFor(realm).catch((error) => {
        // Only the listed messages turn into "not found". Other failures are passed on, so that an
        // outage is not taken for a missing organisation.
        if (!UNSERVED_REALM.includes(errorMessage(error))) throw error
        throw new AuthApiError('ORG_SSO_NOT_FOUND', 404, 'The realm is not served')
      })
      return client.discoverSsoOrg(org)
    },
  })
  return discoverSsoOrgRealm(identifier, { cn: clientOf('cn'), global: clientOf('global') })
}
