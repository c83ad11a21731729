/*
 * Offers the calls with which people lend providers, join and leave. Arguments are checked first,
 * then `ask` captures the account scope, sends the request and reads the answer through the
 * parsers of `provider-share-records.ts`. The binding supplies the transport and the notion of a
 * current account, so nothing here knows how either works. No state is kept between calls.
 */
import { INVITATION_TOKEN, providerShareIdentifier } from '../identifiers.ts'
import type { UnknownRecord } from '../read-record.ts'
import {
  invitationOf,
  linkGrantOf,
  ownedShareOf,
  providerShareParsers,
  recordOf,
  sharesOf,
  textOf,
} from './provider-share-records.ts'

const BASE_PATH = '/api/device-link/provider-shares'

export const PROVIDER_SHARE_ERROR_CODES = [
  'NOT_FOUND',
  'PROVIDER_SHARE_LINK_USED',
  'PROVIDER_SHARE_LINK_EXPIRED',
  'PROVIDER_SHARE_SELF',
  'PROVIDER_SHARE_ALREADY_MEMBER',
  'PROVIDER_SHARE_IDENTITY_INVALID',
  'PROVIDER_SHARE_NOT_HOST_DEVICE',
  'PROVIDER_SHARE_CROSS_REGION_DISABLED',
] as const

export class ProviderShareScopeChangedError extends Error {
  override readonly name = 'ProviderShareScopeChangedError'
  constructor() {
    super('Provider share account or region changed')
  }
}

export interface ProviderShareRequest {
  method: 'GET' | 'POST'
  body?: object
  /**
   * Handed on so that the transport can also ask, while it is still working, whether the account
   * has changed.
   */
  isCurrent: () => boolean
}
export interface ProviderShareApiBinding {
  /** Whether the account that is signed in now is still signed in. */
  captureScope(): { isCurrent(): boolean }
  request(path: string, request: ProviderShareRequest): Promise<unknown>
}
export interface ProviderShareLinkRequest {
  providerId: string
  providerLabel: string
  deviceName: string
  identityCard: string
}

const MAX_IDENTITY_CARD_LENGTH = 8_192

export const isProviderShareInvitation = (value: unknown): value is string =>
  typeof value === 'string' && INVITATION_TOKEN.test(value)

export type ProviderShareApi = ReturnType<typeof createProviderShareApi>

/** The service that knows who lends which provider to whom. No answer reaches an account that did not ask. */
export function createProviderShareApi({ captureScope, request }: ProviderShareApiBinding) {
  async function ask<Result>(path: string, read: (answer: UnknownRecord) => Result, body?: object): Promise<Result> {
    // The scope is taken before the request and belongs to this call alone. Captured after the
    // answer, it would describe the new account and hide the change.
    const scope = captureScope()
    const isCurrent = () => scope.isCurrent()
    if (!isCurrent()) throw new ProviderShareScopeChangedError()
    // The presence of a body decides the method, so actions without data pass `{}` to become a
    // POST. Leaving it out would turn them into a GET.
    const answer = await request(BASE_PATH + path, { method: body ? 'POST' : 'GET', ...(body && { body }), isCurrent })
    // The account may have changed while the answer was on its way. This check comes before
    // reading, so a late answer is reported as a change of scope even if it is malformed too.
    if (!isCurrent()) throw new ProviderShareScopeChangedError()
    return read(recordOf(answer))
  }
  // The id is checked before it is encoded, so an invalid one such as `../x` throws before there
  // is a path to send.
  const segment = (id: string) => encodeURIComponent(providerShareIdentifier(id))
  // Ignores the members of the answer, though `ask` still demands that it is a record.
  const nothing = () => undefined

  return {
    listOwned: () => ask('', (answer) => sharesOf(answer, ownedShareOf)),
    // `async` matters where arguments are checked: `textOf` runs before `ask` is entered, and
    // without it a bad text would throw at the caller instead of rejecting the promise.
    createLink: async ({ providerId, providerLabel, deviceName, identityCard }: ProviderShareLinkRequest) =>
      ask('/links', linkGrantOf, {
        providerId: textOf(providerId, 256),
        providerLabel: textOf(providerLabel, 256),
        deviceName: textOf(deviceName, 256),
        identityCard: textOf(identityCard, MAX_IDENTITY_CARD_LENGTH),
      }),
    approve: async (requestId: string) =>
      ask(
        `/requests/${segment(requestId)}/approve`,
        ({ shareId, memberId }) => ({
          shareId: providerShareIdentifier(shareId),
          memberId: providerShareIdentifier(memberId),
        }),
        {},
      ),
    reject: async (requestId: string) => ask(`/requests/${segment(requestId)}/reject`, nothing, {}),
    setMember: async (memberId: string, action: 'activate' | 'pause' | 'remove') =>
      ask(
        `/members/${segment(memberId)}/${action}`,
        (answer) => {
          // The status comes from the answer and is not inferred from the action. `removed` is
          // valid here, as the result of a removal, although member lists refuse it.
          const { status } = answer
          if (status !== 'active' && status !== 'paused' && status !== 'removed')
            throw new Error('Invalid provider share status')
          return { memberId: providerShareIdentifier(answer.memberId), status }
        },
        {},
      ),
    preview: async (invitation: string) =>
      ask('/preview', providerShareParsers.preview, { invitation: invitationOf(invitation) }),
    sendRequest: async (invitation: string, identityCard: string) =>
      ask('/requests', providerShareParsers.requestState, {
        invitation: invitationOf(invitation),
        identityCard: textOf(identityCard, MAX_IDENTITY_CARD_LENGTH),
      }),
    // No body, so this is a GET that can be repeated to follow a request.
    getRequest: async (requestId: string) => ask(`/requests/${segment(requestId)}`, providerShareParsers.requestState),
    withdraw: async (requestId: string) => ask(`/requests/${segment(requestId)}/withdraw`, nothing, {}),
    listReceived: () => ask('/received', (answer) => sharesOf(answer, providerShareParsers.received)),
    leave: async (shareId: string) => ask(`/received/${segment(shareId)}/leave`, nothing, {}),
  }
}
