/*
 * Keeps the records of providers that one account lends to others, and answers the requests about
 * them. An owner's computer gets a share and a link, another account spends the link on a pending
 * request, and the owner's approval turns that request into a member row, which the list of
 * received shares reads. The same handlers serve the web routes, where `identity` tells who calls,
 * and `ask`, where code of this process names the caller itself. All state sits in four tables,
 * and the time comes from the clock of `identity`, so expiry is worked out on reading and no timer
 * runs.
 */
import { randomBytes, randomInt, randomUUID } from 'node:crypto'
import { notFound, Refusal } from '../../server/reply.ts'
import { type RequestContext, Router, type Routes, textField } from '../../server/router.ts'
import type { State } from '../../state.ts'
import type { Identity } from '../sign-in/identity.ts'
import type { Address } from './shared-tasks.ts'

const BASE = '/api/device-link/provider-shares'
/**
 * Seven days, 604 800 000 ms, counted from the making of the link.
 */
const LINK_LIFETIME_MS = 7 * 86_400_000
/**
 * One day, counted from the request and not from the link, so a request made in a link's last hour
 * outlives the link.
 */
const REQUEST_LIFETIME_MS = 86_400_000

interface Share {
  id: string
  owner_id: string
  provider_id: string
  label: string
  host_device_id: string
  device_name: string
  created_at: number
}
/**
 * `used` is 0 until a request spends the link, then 1. Nothing here sets it back.
 */
interface Invited {
  token: string
  share_id: string
  expires_at: number
  used: number
}
/**
 * The table holds 'pending', 'approved', 'rejected' or 'withdrawn' as the status. 'expired' comes
 * from `requestOf` and is not written.
 */
interface JoinRequest {
  id: string
  share_id: string
  account_id: string
  token: string
  status: string
  code: string
  created_at: number
  expires_at: number
}
/**
 * There is no status for a removed member, because removal deletes the row.
 */
interface Member {
  id: string
  share_id: string
  account_id: string
  status: 'active' | 'paused'
  joined_at: number
}

/**
 * The inserts below name no columns for three of these tables' rows and rely on the order given
 * here, as does the one for members. The UNIQUE pair lets an account be a member of a share once.
 */
const MIGRATIONS = [
  `CREATE TABLE provider_shares (
     id TEXT PRIMARY KEY, owner_id TEXT NOT NULL, provider_id TEXT NOT NULL, label TEXT NOT NULL,
     host_device_id TEXT NOT NULL, device_name TEXT NOT NULL, created_at INTEGER NOT NULL) STRICT;
   CREATE TABLE provider_share_links (
     token TEXT PRIMARY KEY, share_id TEXT NOT NULL, expires_at INTEGER NOT NULL, used INTEGER NOT NULL) STRICT;
   CREATE TABLE provider_share_requests (
     id TEXT PRIMARY KEY, share_id TEXT NOT NULL, account_id TEXT NOT NULL, token TEXT NOT NULL, status TEXT NOT NULL,
     code TEXT NOT NULL, created_at INTEGER NOT NULL, expires_at INTEGER NOT NULL) STRICT;
   CREATE TABLE provider_share_members (
     id TEXT PRIMARY KEY, share_id TEXT NOT NULL, account_id TEXT NOT NULL, status TEXT NOT NULL,
     joined_at INTEGER NOT NULL, UNIQUE (share_id, account_id)) STRICT`,
]

type Call = Pick<RequestContext, 'params' | 'body'> & { caller: Address }
export type ProviderShares = ReturnType<typeof createProviderShares>

/** Who lends which provider to whom. Computers ask; a phone only sees what its computer has received. */
export function createProviderShares(state: State, identity: Identity, isOnline: (host: Address) => boolean) {
  state.migrate('provider-shares', MIGRATIONS)
  const { clock, accounts } = identity
  const iso = (time: number) => new Date(time).toISOString()
  const personOf = (accountId: string) => ({
    displayName: accounts.membership(accountId)?.displayName ?? 'Somebody',
    avatarUrl: null,
    region: 'global',
  })

  const share = (id: string) => {
    const found = state.get<Share>('SELECT * FROM provider_shares WHERE id = ?', id)
    if (!found) throw notFound('This share is not known')
    return found
  }
  // Somebody else's share gets the same answer as one that does not exist, so an id tells a
  // stranger nothing.
  const ownedBy = ({ accountId }: Address, shareId: string) => {
    const found = share(shareId)
    if (found.owner_id !== accountId) throw notFound('This share is not known')
    return found
  }
  // Reads a request and works out its lateness on the way. One made at time t turns 'expired' at
  // exactly t + 86 400 000, while its row still says 'pending'. Code that needs the true status
  // must therefore come through here and not read the row.
  const requestOf = (id = '') => {
    const found = state.get<JoinRequest>('SELECT * FROM provider_share_requests WHERE id = ?', id)
    if (!found) throw notFound('This request is not known')
    const isLate = found.status === 'pending' && found.expires_at <= clock.now()
    return isLate ? { ...found, status: 'expired' } : found
  }
  // Finds a link by the token in the body and adds its state without refusing a spent or late one,
  // so a preview can still describe it. The 43 is the length of 32 random bytes in base64url: 256
  // bits at 6 per character, rounded up.
  const invitedBy = (body: RequestContext['body']) => {
    const sql = 'SELECT * FROM provider_share_links WHERE token = ?'
    const link = state.get<Invited>(sql, textField(body, 'invitation', 43))
    if (!link) throw notFound('This link is not known')
    // 'used' is tested first, so a link that is both spent and past its time counts as used.
    const state_ = link.used ? 'used' : link.expires_at <= clock.now() ? 'expired' : 'unused'
    return { ...link, state: state_ }
  }
  // Settles a pending request once. It trusts the status in the object it is given, so that object
  // must come from `requestOf`: there a late request already reads 'expired' and is turned away
  // here, although its row is still pending.
  const decide = (request: JoinRequest, status: string) => {
    if (request.status !== 'pending') throw notFound('This request is settled')
    state.run('UPDATE provider_share_requests SET status = ? WHERE id = ?', status, request.id)
  }
  // Inserts without looking first, and a second row for the same share and account breaks the
  // UNIQUE rule and throws.
  function admit(shareId: string, accountId: string): string {
    const id = randomUUID()
    const sql = "INSERT INTO provider_share_members VALUES (?, ?, ?, 'active', ?)"
    state.run(sql, id, shareId, accountId, clock.now())
    return id
  }
  // The answer for the person who asked. An approved request also names the share and the member
  // id, unless the member has left or been removed since: then `place` is undefined and the spread
  // adds nothing.
  const stateOf = ({ id, status, code, expires_at, share_id, account_id }: JoinRequest) => {
    const sql = 'SELECT * FROM provider_share_members WHERE share_id = ? AND account_id = ?'
    const member = status === 'approved' ? state.get<Member>(sql, share_id, account_id) : undefined
    const place = member && { shareId: share_id, memberId: member.id }
    return { requestId: id, status, pairingCode: code, expiresAt: iso(expires_at), ...place }
  }
  // Compares the account and not the device, so a person may follow on one device what they asked
  // for on another.
  const ownRequest = ({ accountId }: Address, id?: string) => {
    const request = requestOf(id)
    if (request.account_id !== accountId) throw notFound('This request is not known')
    return request
  }

  // Finds or makes the one share for this owner, computer and provider. A share that exists comes
  // back as it is, so a new label or device name in `provider` changes nothing.
  function lend(host: Address, provider: { id: string; label: string; deviceName: string }): Share {
    const sql = 'SELECT * FROM provider_shares WHERE owner_id = ? AND host_device_id = ? AND provider_id = ?'
    const existing = state.get<Share>(sql, host.accountId, host.deviceId, provider.id)
    if (existing) return existing
    const id = randomUUID()
    const { label, deviceName } = provider
    state.run(
      'INSERT INTO provider_shares VALUES (?, ?, ?, ?, ?, ?, ?)',
      ...([id, host.accountId, provider.id, label, host.deviceId, deviceName, clock.now()] as const),
    )
    return share(id)
  }

  // Each key is a method and a path pattern. Handlers take the narrow `Call` instead of a whole
  // request, which is what lets `ask` run them without one.
  const handlers: Record<string, (call: Call) => object> = {
    // Late requests are still 'pending' in the table, so the query alone would list them. The
    // filter drops them by the same limit that `requestOf` uses.
    [`GET ${BASE}`]: ({ caller }) => ({
      shares: state
        .all<Share>('SELECT * FROM provider_shares WHERE owner_id = ? ORDER BY rowid', caller.accountId)
        .map((owned) => ({
          ...{ shareId: owned.id, providerId: owned.provider_id, providerLabel: owned.label },
          ...{ hostDeviceId: owned.host_device_id, createdAt: iso(owned.created_at) },
          members: state
            .all<Member>('SELECT * FROM provider_share_members WHERE share_id = ?', owned.id)
            .map(({ id: memberId, account_id, status, joined_at }) => ({
              ...{ ...personOf(account_id), memberId, status, joinedAt: iso(joined_at) },
            })),
          requests: state
            .all<JoinRequest>(
              "SELECT * FROM provider_share_requests WHERE share_id = ? AND status = 'pending'",
              owned.id,
            )
            .filter(({ expires_at }) => expires_at > clock.now())
            .map(({ id: requestId, account_id, code, created_at, expires_at }) => ({
              ...{ ...personOf(account_id), requestId, pairingCode: code },
              ...{ createdAt: iso(created_at), expiresAt: iso(expires_at) },
            })),
        })),
    }),
    // Asking again for the same provider gives a further link to the same share, and the earlier
    // links stay as they are.
    [`POST ${BASE}/links`]: ({ caller, body }) => {
      textField(body, 'identityCard', 8_192)
      const provider = { id: textField(body, 'providerId', 256), label: textField(body, 'providerLabel', 256) }
      const { id: shareId } = lend(caller, { ...provider, deviceName: textField(body, 'deviceName', 256) })
      const invitation = randomBytes(32).toString('base64url')
      const expiresAt = clock.now() + LINK_LIFETIME_MS
      state.run('INSERT INTO provider_share_links VALUES (?, ?, ?, 0)', invitation, shareId, expiresAt)
      return { shareId, invitation, expiresAt: iso(expiresAt) }
    },
    // The order matters: ownership is checked before anything is written, and `decide` throws for
    // a settled request before `admit` can add a member.
    [`POST ${BASE}/requests/:id/approve`]: ({ caller, params }) => {
      const request = requestOf(params.id)
      const { id: shareId } = ownedBy(caller, request.share_id)
      decide(request, 'approved')
      return { shareId, memberId: admit(shareId, request.account_id) }
    },
    [`POST ${BASE}/requests/:id/reject`]: ({ caller, params }) => {
      const request = requestOf(params.id)
      // Called for its refusal alone, so that nobody but the owner gets as far as `decide`.
      ownedBy(caller, request.share_id)
      decide(request, 'rejected')
      return {}
    },
    // For the person who asked, and only while the request is pending. Once approved, they give up
    // their place through the leave route.
    [`POST ${BASE}/requests/:id/withdraw`]: ({ caller, params }) => {
      decide(ownRequest(caller, params.id), 'withdrawn')
      return {}
    },
    [`GET ${BASE}/requests/:id`]: ({ caller, params }) => stateOf(ownRequest(caller, params.id)),
    [`POST ${BASE}/members/:id/:action`]: ({ caller, params }) => {
      const member = state.get<Member>('SELECT * FROM provider_share_members WHERE id = ?', params.id ?? '')
      if (!member) throw notFound('This member is not known')
      ownedBy(caller, member.share_id)
      // The word in the path becomes the status in the answer, as 'pause' becomes 'paused'.
      // 'removed' is answered but not stored, since it selects the DELETE below.
      const status = { activate: 'active', pause: 'paused', remove: 'removed' }[params.action ?? '']
      if (!status) throw notFound('Nothing can be done like this')
      if (status === 'removed') state.run('DELETE FROM provider_share_members WHERE id = ?', member.id)
      else state.run('UPDATE provider_share_members SET status = ? WHERE id = ?', status, member.id)
      return { memberId: member.id, status }
    },
    // Shows what a link leads to without spending it. A used or expired link is answered too, with
    // its state.
    [`POST ${BASE}/preview`]: ({ body }) => {
      const { share_id, expires_at, state: linkState } = invitedBy(body)
      const { id: shareId, provider_id, label, device_name, owner_id } = share(share_id)
      return {
        ...{ shareId, providerId: provider_id, providerLabel: label, deviceName: device_name },
        ...{ owner: personOf(owner_id), state: linkState, expiresAt: iso(expires_at) },
      }
    },
    // Spends a link on a request. All refusals come before the link is marked, so an owner who
    // tries their own link, or somebody who is a member already, leaves it usable for another
    // person. After that it stays used, even if the request is rejected, withdrawn or runs out.
    [`POST ${BASE}/requests`]: ({ caller: { accountId }, body }) => {
      textField(body, 'identityCard', 8_192)
      const link = invitedBy(body)
      const refuse = (code: string) => new Refusal(409, `PROVIDER_SHARE_${code}`, 'This link cannot be used')
      if (share(link.share_id).owner_id === accountId) throw refuse('SELF')
      if (link.state !== 'unused') throw refuse(link.state === 'used' ? 'LINK_USED' : 'LINK_EXPIRED')
      const sql = 'SELECT id FROM provider_share_members WHERE share_id = ? AND account_id = ?'
      if (state.get(sql, link.share_id, accountId)) throw refuse('ALREADY_MEMBER')
      state.run('UPDATE provider_share_links SET used = 1 WHERE token = ?', link.token)
      const id = randomUUID()
      // Four digits with leading zeros kept: 7 becomes '0007', and the highest number drawn is
      // 9999.
      const code = String(randomInt(10_000)).padStart(4, '0')
      state.run(
        "INSERT INTO provider_share_requests VALUES (?, ?, ?, ?, 'pending', ?, ?, ?)",
        ...([id, link.share_id, accountId, link.token, code, clock.now(), clock.now() + REQUEST_LIFETIME_MS] as const),
      )
      return stateOf(requestOf(id))
    },
    // Paused places are listed as well, with their status. `share` would throw for a missing
    // share, but nothing in this module deletes one.
    [`GET ${BASE}/received`]: ({ caller: { accountId } }) => ({
      shares: state
        .all<Member>('SELECT * FROM provider_share_members WHERE account_id = ? ORDER BY rowid', accountId)
        .map(({ id: memberId, share_id, status }) => {
          const { provider_id, label, host_device_id: hostDeviceId, device_name, owner_id } = share(share_id)
          // Asked anew for each listing and not stored, so the answer holds for this moment.
          const hostOnline = isOnline({ accountId: owner_id, deviceId: hostDeviceId })
          return {
            ...{ shareId: share_id, memberId, providerId: provider_id, providerLabel: label, hostDeviceId },
            ...{ deviceName: device_name, owner: personOf(owner_id), status, hostOnline, hostCapable: hostOnline },
          }
        }),
    }),
    // Here `:id` is the share and not the member, unlike in the members route. Leaving a share one
    // is not in deletes nothing and gets the same empty answer.
    [`POST ${BASE}/received/:id/leave`]: ({ caller, params }) => {
      const sql = 'DELETE FROM provider_share_members WHERE share_id = ? AND account_id = ?'
      state.run(sql, params.id ?? '', caller.accountId)
      return {}
    },
  }
  // A private router over the same handlers, so that `ask` resolves paths and their parameters as
  // patterns too.
  const own = new Router()
  own.add(handlers as unknown as Routes)

  return {
    routes: Object.fromEntries(
      Object.entries(handlers).map(([route, handler]) => [
        route,
        (request: RequestContext) => {
          // The caller is taken from the request's identity and not from its body, so the
          // ownership checks above compare against the signed-in account.
          const { account, deviceId } = identity.caller(request)
          return handler({ params: request.params, body: request.body, caller: { accountId: account.id, deviceId } })
        },
      ]),
    ) as Routes,
    /** The same for the computers of this process. */
    async ask(caller: Address, method: string, path: string, body: object = {}): Promise<unknown> {
      // As the function is async, a refusal by a handler reaches the caller as a rejected promise
      // and not as a direct throw.
      const route = own.find(method, path)
      if (!route) throw notFound('There is no such address')
      const handler = route.handler as unknown as (call: Call) => object
      return handler({ caller, params: route.params, body: body as RequestContext['body'] })
    },
    /** Somebody lends a provider without a link. */
    lendTo(accountId: string, host: Address, provider: Parameters<typeof lend>[1]): void {
      // May be repeated: `lend` returns the same share, and an existing member is left alone, with
      // a paused one staying paused.
      const { id } = lend(host, provider)
      const sql = 'SELECT id FROM provider_share_members WHERE share_id = ? AND account_id = ?'
      if (!state.get(sql, id, accountId)) admit(id, accountId)
    },
    /** The owner pauses everybody, or lets them go on. */
    pause(ownerId: string, isPaused: boolean): void {
      // Touches the members of all the owner's shares at once. Earlier statuses are not kept, so
      // letting them go on also activates a member who had been paused singly. Whoever is admitted
      // later starts as active.
      const sql = `UPDATE provider_share_members SET status = ?
        WHERE share_id IN (SELECT id FROM provider_shares WHERE owner_id = ?)`
      state.run(sql, isPaused ? 'paused' : 'active', ownerId)
    },
  }
}
