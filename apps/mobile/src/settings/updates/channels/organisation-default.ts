/** What the policy reads of the signed-in user; the slug stands in the access token. */
export interface OrganisationMember {
  membershipKind?: string
  /**
   * Null lets orgName decide in isZqOrgUser; a string settles the matter by itself.
   */
  orgSlug: string | null
  orgName?: string
}
export type OrgBetaDecision = 'zq-legacy' | 'flag-enable' | 'skip'
export type OrgBetaResult =
  | { kind: 'enabled' }
  | {
      kind: 'skipped'
      reason: 'stale-auth' | 'already-enabled' | 'user-customized' | 'beta-unavailable' | 'not-zq-org'
    }

interface Identity {
  authGeneration: number
  userId: string
}
interface Context {
  user: OrganisationMember | null
  expectedAuthGeneration: number
  expectedUserId: string
}
interface Ports {
  readCurrentAuthIdentity(): Identity
  readChannelState(): { enableBeta: boolean; isCustomized: boolean }
  probeBetaManifest(): Promise<boolean>
  /**
   * False means that this call did not switch beta on; enableDefault then reads the state again
   * for the reason.
   */
  enableBeta(): Promise<boolean>
}

export function isZqOrgUser(user: OrganisationMember | null): boolean {
  if (user?.membershipKind !== 'org') return false
  // The slug outranks the name: slug 'abc' with the name 'zq' gives false. With a null slug, ' ZQ
  // ' is trimmed and lowercased, and matches.
  if (user.orgSlug !== null) return user.orgSlug === 'zq'
  return ['zq', '岚舟科技'].includes(user.orgName?.trim().toLocaleLowerCase() ?? '')
}

export function shouldAttemptOrgBetaDefault(input: {
  user: OrganisationMember | null
  defaultEnableBeta?: boolean
}): OrgBetaDecision {
  // Comes first, so defaultEnableBeta has no say for this organisation. Elsewhere undefined counts
  // as false.
  if (isZqOrgUser(input.user)) return 'zq-legacy'
  return input.user?.membershipKind === 'org' && input.defaultEnableBeta === true ? 'flag-enable' : 'skip'
}

const skipped = (reason: Extract<OrgBetaResult, { kind: 'skipped' }>['reason']): OrgBetaResult => ({
  kind: 'skipped',
  reason,
})

export const maybeEnableZqOrgBetaDefault = async (context: Context, ports: Ports): Promise<OrgBetaResult> =>
  isZqOrgUser(context.user) ? enableDefault(context, ports) : skipped('not-zq-org')

export const maybeEnableNonZqOrgBetaDefault = async (context: Context, ports: Ports): Promise<OrgBetaResult> =>
  isZqOrgUser(context.user) ? skipped('not-zq-org') : enableDefault(context, ports)

/** Never where the user has chosen, nor while the beta channel has nothing to offer. */
async function enableDefault(context: Context, ports: Ports): Promise<OrgBetaResult> {
  // Reads the port afresh at each call, so that a change of account during the probe is noticed.
  const isCurrent = () => {
    const { authGeneration, userId } = ports.readCurrentAuthIdentity()
    return authGeneration === context.expectedAuthGeneration && userId === context.expectedUserId
  }
  if (!isCurrent()) return skipped('stale-auth')
  const { enableBeta, isCustomized } = ports.readChannelState()
  if (enableBeta) return skipped('already-enabled')
  if (isCustomized) return skipped('user-customized')
  // A probe that rejects counts as nothing on offer, so the channel stays as it is.
  if (!(await ports.probeBetaManifest().catch(() => false))) return skipped('beta-unavailable')
  // The account may have changed while the probe ran, and the default must not land on another
  // user.
  if (!isCurrent()) return skipped('stale-auth')
  if (await ports.enableBeta()) return { kind: 'enabled' }
  // The state may have moved during the probe too: beta on by now gives 'already-enabled',
  // otherwise 'user-customized'.
  return skipped(ports.readChannelState().enableBeta ? 'already-enabled' : 'user-customized')
}
