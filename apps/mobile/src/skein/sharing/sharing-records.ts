import { isIdentifier } from 'tamber-shared/skein/certificates'
import { isSkeinSharingInvitation, type SkeinSharingInvitation } from 'tamber-shared/skein/sharing/invitations'
import { isSharingServer, type SkeinSharingOrigin, sharingOriginValid } from 'tamber-shared/skein/sharing/origins'
import { CodedError } from '@/lib/coded-error'
import { asRecord, parseJson } from '@/lib/read-record'

export const MAX_SHARING_ROUTES = 1_024
export const MAX_KNOWN_ORIGINS = 1_024
const SEED_ID = /^[A-Za-z0-9_-]{24}$/
const ANY_INVITATION = 'A'.repeat(43)

/** How the phone reaches something of somebody else's that it was admitted to. */
export interface SkeinSharingRoute extends Omit<SkeinSharingInvitation, 'invitation'> {
  server: string
  memberId: string
  /** Names the secret from which the guest's keys come. */
  seedId: string
  /** The user has left. */
  retired?: boolean
}
export interface SkeinSharingBook {
  version: 2
  routes: readonly SkeinSharingRoute[]
  /** Services that the account's other devices know of. */
  origins?: readonly SkeinSharingOrigin[]
}

export const routeKey = ({ kind, resourceId }: Pick<SkeinSharingRoute, 'kind' | 'resourceId'>): string =>
  `${kind}:${resourceId}`
export const originKey = ({ server, networkId, rootPublicKey }: Omit<SkeinSharingOrigin, 'region'>): string =>
  JSON.stringify([server, networkId, rootPublicKey])
export const originOf = ({ server, networkId, rootPublicKey, region }: SkeinSharingOrigin): SkeinSharingOrigin => ({
  server,
  networkId,
  rootPublicKey,
  region,
})

export function isSharingRoute(value: unknown): value is SkeinSharingRoute {
  const record = asRecord(value)
  if (!record) return false
  const { server, memberId, seedId, retired, ...receipt } = record
  return (
    isSkeinSharingInvitation({ ...receipt, invitation: ANY_INVITATION }) &&
    isSharingServer(server) &&
    isIdentifier(memberId) &&
    typeof seedId === 'string' &&
    SEED_ID.test(seedId) &&
    (retired === undefined || typeof retired === 'boolean')
  )
}

/** A book with one wrong line is not to be trusted about the others: where it leads is who may read what the user writes. */
export function readSharingBook(text: string | null): SkeinSharingBook {
  if (text === null) return { version: 2, routes: [] }
  const { version, routes, origins } = asRecord(parseJson(text)) ?? {}
  const areRoutes =
    Array.isArray(routes) &&
    routes.length <= MAX_SHARING_ROUTES &&
    routes.every(isSharingRoute) &&
    new Set(routes.map(routeKey)).size === routes.length
  const areOrigins =
    origins === undefined ||
    (Array.isArray(origins) && origins.length <= MAX_KNOWN_ORIGINS && origins.every(sharingOriginValid))
  if (version !== 2 || !areRoutes || !areOrigins) throw new CodedError('SKEIN_SHARING_BOOK_UNREADABLE')
  return { version, routes, ...(origins && { origins }) }
}

/** Each once, in their first order. */
export function distinctOrigins(origins: readonly SkeinSharingOrigin[]): SkeinSharingOrigin[] {
  return [...new Map(origins.map((origin) => [JSON.stringify(originOf(origin)), originOf(origin)])).values()]
}
