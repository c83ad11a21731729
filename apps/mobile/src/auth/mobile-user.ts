import { asRecord, own, readOneOf, readText } from '@/lib/read-record'
import { DISPLAY_BRAND_NAME } from '@/theme/brand'
import type { Membership } from './service/auth-schemas'

/** The signed-in user as the whole app sees it. */
export interface MobileUser {
  /** The account (membership) id. */
  id: string
  name: string
  avatar: string | null
  email: string | null
  membershipKind: 'personal' | 'org'
  membershipRole: 'owner' | 'admin' | 'member'
  orgId: string | null
  orgName: string | null
  orgLogoUrl: string | null
  /** The person's sign-in identity behind the account; empty when unknown. */
  passportId: string
}

export function mapMembershipToMobileUser(membership: Membership, passportId?: string | null): MobileUser {
  return {
    id: membership.id,
    name: membership.displayName || membership.email || DISPLAY_BRAND_NAME,
    avatar: membership.avatarUrl ?? null,
    email: membership.email,
    membershipKind: membership.kind,
    membershipRole: membership.role,
    orgId: membership.orgId,
    orgName: membership.orgName,
    orgLogoUrl: membership.orgLogoUrl ?? null,
    passportId: passportId ?? membership.passportId ?? '',
  }
}

/** The membership's user; what a short answer leaves out is taken from the same user as known so far. */
export function mergeMembershipWithExisting(
  membership: Membership,
  existing: MobileUser | null,
  passportId?: string | null,
): MobileUser {
  const next = mapMembershipToMobileUser(membership, passportId)
  if (existing?.id !== next.id) return next
  // This edition's accounts say with an explicit null that the picture was taken away.
  const dropAvatar = membership.id.startsWith('quenmar-') && membership.avatarUrl === null
  return {
    ...next,
    avatar: dropAvatar ? null : (next.avatar ?? existing.avatar),
    passportId: next.passportId || existing.passportId,
    orgLogoUrl: next.orgLogoUrl ?? existing.orgLogoUrl ?? null,
  }
}

/** A user that an earlier run stored. */
export function parseCachedMobileUser(value: unknown): MobileUser | null {
  const record = asRecord(value)
  if (!record || readText(own(record, 'id')) === null || readText(own(record, 'name')) === null) return null
  if (!readOneOf(own(record, 'membershipKind'), ['personal', 'org'])) return null
  return { ...(record as unknown as MobileUser), orgLogoUrl: readText(own(record, 'orgLogoUrl')) }
}
