/*
 * Keeps the links by which people join a group, in two layers. `createInvitations` stores a random
 * token for each invitation and checks it anew at every preview and acceptance, while
 * `inviteShareRoutes` gives a token a second, separate id for use in a web address and turns that
 * id back into the token. Each layer has its own `revoked` mark, and neither sets the other's. One
 * migration in `createInvitations` makes both tables, so it must run before the share routes are
 * used.
 */
import { randomBytes } from 'node:crypto'
import type { ChatInvitePreview } from 'tamber-shared/chat-records'
import { INVITATION_TOKEN } from 'tamber-shared/identifiers'
import { invalidParams, Refusal } from '../../server/reply.ts'
import { type Routes, textField } from '../../server/router.ts'
import type { State } from '../../state.ts'
import type { Identity } from '../sign-in/identity.ts'
import type { ChatStore } from './chat-store.ts'
import type { Rooms } from './rooms.ts'

const MIGRATIONS = [
  `CREATE TABLE chat_invites (
     token TEXT PRIMARY KEY, room_id TEXT NOT NULL, inviter_id TEXT NOT NULL, revoked INTEGER NOT NULL) STRICT;
   CREATE TABLE chat_shares (
     id TEXT PRIMARY KEY, token TEXT NOT NULL UNIQUE, revoked INTEGER NOT NULL) STRICT`,
]
interface Invite {
  token: string
  room_id: string
  inviter_id: string
  /**
   * 0 or 1, as SQLite has no type of its own for truth values.
   */
  revoked: number
}
export type Invitations = ReturnType<typeof createInvitations>

/** Links by which people join a group. They hold until somebody revokes them. */
export function createInvitations(state: State, store: ChatStore, rooms: Rooms) {
  state.migrate('chat-invitations', MIGRATIONS)
  // Tells a malformed token (400) from an unknown one (404), testing the form before the database
  // is asked. Revoked invitations are found as well, so revoking one twice succeeds both times.
  const find = (value: unknown): Invite => {
    if (typeof value !== 'string' || !INVITATION_TOKEN.test(value))
      throw new Refusal(400, 'INVALID_INVITATION_LINK', 'This is no invitation')
    const invite = state.get<Invite>('SELECT * FROM chat_invites WHERE token = ?', value)
    if (!invite) throw new Refusal(404, 'INVITATION_NOT_FOUND', 'This invitation is not known')
    return invite
  }
  // Whether an invitation holds is worked out from the room at each use and not written down.
  // Archiving a group thus suspends its links, and those not revoked hold again once it is brought
  // back.
  const valid = (value: unknown): Invite => {
    const invite = find(value)
    const room = store.room(invite.room_id)
    if (invite.revoked || room.archived || room.dissolved_at)
      throw new Refusal(410, 'INVITATION_UNAVAILABLE', 'This invitation no longer holds')
    return invite
  }
  return {
    create(roomId: string, inviterId: string) {
      rooms.open(roomId)
      // 32 bytes make 43 characters in base64url, which is just the limit that the share route
      // sets for a token.
      const token = randomBytes(32).toString('base64url')
      state.run('INSERT INTO chat_invites VALUES (?, ?, ?, 0)', token, roomId, inviterId)
      return { token, expiresAt: null, reusable: true }
    },
    revoke(roomId: string, token: unknown) {
      // The route has checked only that the caller manages `roomId`. Without this comparison, a
      // manager of one group could revoke the links of another.
      if (find(token).room_id !== roomId) throw new Refusal(403, 'FORBIDDEN', 'It belongs to another group')
      state.run('UPDATE chat_invites SET revoked = 1 WHERE token = ?', String(token))
      return { revoked: true }
    },
    preview(token: unknown, actorId: string): ChatInvitePreview {
      const { room_id: groupId, inviter_id } = valid(token)
      // Only joined members are counted. The avatars show the first five of them at most, so 12
      // members give a count of 12 and five pictures.
      const members = store.members(groupId).filter((member) => member.state === 'joined')
      const people = members.flatMap(({ id }) => store.actor(id) ?? [])
      return {
        ...{ groupId, name: store.room(groupId).name, inviterName: store.actor(inviter_id)?.name ?? '' },
        ...{ joined: members.some(({ id }) => id === actorId), expiresAt: null, reusable: true },
        memberAvatars: people.slice(0, 5).map(({ avatar, name }) => ({ avatar, initial: name.slice(0, 1) })),
        memberCount: members.length,
      }
    },
    accept(token: unknown, actorId: string) {
      const { room_id: groupId } = valid(token)
      // Accepting again changes nothing for somebody who is in the group: no second card is
      // posted, and the answer is the same. Whoever has left is no longer `joined` and is added
      // anew.
      if (store.member(groupId, actorId)?.state !== 'joined') {
        rooms.addMember(groupId, actorId)
        const displayName = store.actor(actorId)?.name ?? ''
        const card = { type: 'card', namespace: 'zephyn.membership', schemaRevision: 1 } as const
        const data = { type: 'member.joined', displayName }
        // Posted after `addMember`, so that the author of the card belongs to the group by then.
        // `fallback` says in plain text what `data` holds.
        rooms.post(groupId, actorId, {
          origin: 'system',
          content: [{ ...card, fallback: `${displayName} joined`, data }],
        })
      }
      return { groupId }
    },
  }
}

/** The share service: it turns invitations into links for the web, and back. */
export function inviteShareRoutes(state: State, identity: Identity): Routes {
  const find = (id = '') =>
    state.get<{ token: string; revoked: number }>('SELECT token, revoked FROM chat_shares WHERE id = ?', id)
  return {
    'POST /api/shares': (request) => {
      identity.caller(request)
      const { kind, includeAttribution } = request.body
      const token = textField(request.body, 'token', 43)
      if (kind !== 'chat-invite' || includeAttribution !== true || !INVITATION_TOKEN.test(token))
        throw invalidParams('Only invitations to groups are shared here')
      // A token has one share at most, which the UNIQUE column demands: sharing it again gives the
      // same link, where a second insert would fail.
      const known = state.get<{ id: string }>('SELECT id FROM chat_shares WHERE token = ?', token)
      const shareId = known?.id ?? randomBytes(24).toString('base64url')
      if (!known) state.run('INSERT INTO chat_shares VALUES (?, ?, 0)', shareId, token)
      const url = `${request.origin}/chat-invite/${shareId}`
      return { schemaVersion: 1, kind: 'chat-invite', includeAttribution: true, shareId, url }
    },
    'POST /api/chat-invites/:id/token': ({ params }) => {
      const share = find(params.id)
      if (!share || share.revoked) throw new Refusal(404, 'INVITATION_NOT_FOUND', 'This link leads nowhere')
      return { token: share.token }
    },
    'POST /api/chat-invites/:id/revoked': (request) => {
      identity.caller(request)
      // An id that is not known matches no row and gets the same answer.
      state.run('UPDATE chat_shares SET revoked = 1 WHERE id = ?', request.params.id ?? '')
      return { revoked: true }
    },
  }
}
