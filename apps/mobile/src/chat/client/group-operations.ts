/*
 * Carries out what members and managers do with a group: settings, invitations, leaving and
 * dissolving. Ids and parameters are checked before they are sent, and most answers are checked
 * before anything is built on them. Operations that depend on a capability await `identity()`
 * first, since that read fills the flags. Changes carry an operation id supplied by the caller,
 * and those done as a manager or owner are sent in that member's name.
 */
import { CHAT_PATHS } from 'tamber-shared/chat'
import type { ChatInvitePreview, ChatMember, ChatSnapshot } from 'tamber-shared/chat-records'
import { INVITATION_TOKEN } from 'tamber-shared/identifiers'
import { parseChatInvitationShareId, parseChatInvitationToken } from '@/invitations/invitation-links'
import { CodedError } from '@/lib/coded-error'
import {
  asRecord,
  matches,
  readFlag,
  readInteger,
  readMoment,
  readOneOf,
  readText,
  type UnknownRecord,
} from '@/lib/read-record'
import { managingMember } from '../records/managing-member'
import { chatId } from './chat-checks'
import type { ChatIdentity } from './chat-identity'
import type { ChatService } from './chat-service'

export interface ChatGroupAction extends UnknownRecord {
  type: 'notifications' | Parameters<typeof CHAT_PATHS.manage>[1]
}
export interface ChatGroupSettings {
  snapshot: ChatSnapshot
  self: string
  /**
   * Absent when no managing member is found for the user.
   */
  manager?: ChatMember
}
export interface ChatInvitation {
  link: string
  /**
   * Null stands for an invitation without an end, which is accepted only together with `reusable:
   * true`.
   */
  expiresAt: string | null
  reusable?: boolean
}
const OPERATION_ID = /^[a-zA-Z0-9_.:-]{8,160}$/
const MAX_FACES = 5

/** Missing stays undefined, null stays null, and anything that is no time is "invalid". */
const readExpiry = (value: unknown) =>
  value === null || value === undefined ? value : readMoment(value) === null ? 'invalid' : String(value)

/** What a group is called, who is in it, and how others come in. */
export function groupOperations(service: ChatService, { identity, capabilities }: ChatIdentity) {
  const { request, history, inviteShares } = service
  const snapshotNow = async (roomId: string) =>
    (await request(`/conversations/${chatId(roomId)}/snapshot`)) as ChatSnapshot
  // The shares are optional in the service, so link operations fail here with a coded error
  // instead of on an undefined value.
  const shares = () => {
    if (!inviteShares) throw new CodedError('CHAT_ENDPOINT_UNAVAILABLE')
    return inviteShares
  }

  return {
    async groupSettings(roomId: string): Promise<ChatGroupSettings> {
      const [snapshot, self] = await Promise.all([snapshotNow(roomId), identity()])
      const { room, members } = snapshot ?? {}
      // The answer was only cast to a snapshot, so its shape is proved here: it must be the room
      // that was asked for, be a group and have a member list.
      if (room?.id !== roomId || room.kind !== 'group' || !Array.isArray(members))
        throw new CodedError('INVALID_CHAT_SNAPSHOT')
      const manager = managingMember(members, self)
      return { snapshot, self, ...(manager && { manager }) }
    },

    async manageGroup(
      roomId: string,
      managerId: string | undefined,
      { type, ...fields }: ChatGroupAction,
      operationId: string,
    ): Promise<unknown> {
      if (type !== 'notifications') {
        const path = CHAT_PATHS.manage(chatId(roomId), type)
        // Without a manager id no actor is named, and the request goes out as the user's own.
        return request(path, 'POST', { operationId, ...fields }, managerId && chatId(managerId))
      }
      // The flags are filled by this read; without it a fresh client would refuse the setting even
      // where the service supports it.
      await identity()
      if (!capabilities().supportsNotificationSettings) throw new CodedError('CHAT_UNAVAILABLE')
      const notificationMode = readOneOf(fields.mode, ['all', 'mentions', 'none'])
      if (!notificationMode) throw new CodedError('INVALID_PARAMS')
      const path = `/conversations/${chatId(roomId)}/read`
      const reply = await request(path, 'POST', { operationId, readSeq: '0', notificationMode })
      history.invalidate(roomId, true)
      return reply
    },

    async createInvite(roomId: string, managerId: string, operationId: string): Promise<ChatInvitation> {
      // Taken before the request, so that a client without shares fails before the service has
      // made an invitation nobody could pass on.
      const { create } = shares()
      const path = `/conversations/${chatId(roomId)}/invite-links`
      const reply = asRecord(await request(path, 'POST', { operationId }, chatId(managerId)))
      const expiresAt = readExpiry(reply?.expiresAt)
      const reusable = readFlag(reply?.reusable)
      const isFine = matches(INVITATION_TOKEN, reply?.token) && expiresAt !== undefined && expiresAt !== 'invalid'
      // An expiry must be present here. `expiresAt: null` with `reusable: true` passes, while null
      // with `false` or with no flag is refused.
      if (!isFine || (expiresAt === null && !reusable)) throw new CodedError('CHAT_RESPONSE_INVALID')
      const link = await create(roomId, String(reply?.token), managerId)
      return { link, expiresAt, ...(reusable !== null && { reusable }) }
    },
    async revokeInvite(roomId: string, managerId: string, link: string, operationId: string): Promise<void> {
      // A link holds either a share id, which must first be resolved to its token, or the token
      // itself.
      const shareId = parseChatInvitationShareId(link)
      const token = shareId ? await shares().resolve(shareId) : parseChatInvitationToken(link)
      if (!matches(INVITATION_TOKEN, token)) throw new CodedError('INVALID_INVITE_LINK')
      const path = `/conversations/${chatId(roomId)}/invite-links/revoke`
      const reply = asRecord(await request(path, 'POST', { token, operationId }, chatId(managerId)))
      if (reply?.revoked !== true) throw new CodedError('CHAT_RESPONSE_INVALID')
      // Comes after the service has confirmed, so a refused revocation leaves the share untouched.
      if (shareId) await shares().revoked(shareId)
    },

    async previewInvite(token: string, signal?: AbortSignal): Promise<ChatInvitePreview> {
      const reply = asRecord(await request(CHAT_PATHS.invitePreview, 'POST', { token }, undefined, signal))
      const preview = readPreview(reply)
      if (!preview) throw new CodedError('INVALID_CHAT_RESPONSE')
      return { ...preview, groupId: chatId(reply?.groupId) }
    },
    async acceptInvite(token: string, operationId: string, signal?: AbortSignal): Promise<{ groupId: string }> {
      // Both checks run before the request, so a malformed token or operation id never reaches the
      // service.
      if (!matches(INVITATION_TOKEN, token)) throw new CodedError('INVALID_INVITATION_LINK')
      if (!OPERATION_ID.test(operationId)) throw new CodedError('INVALID_OPERATION_ID')
      const reply = await request('/invite-links/accept', 'POST', { token, operationId }, undefined, signal)
      const groupId = chatId(asRecord(reply)?.groupId)
      // The accept path names no conversation; the group is known only from the answer, so its
      // history is invalidated here by hand.
      history.invalidate(groupId, true)
      return { groupId }
    },

    async dissolve(roomId: string, expectedRevision: unknown, operationId: string): Promise<void> {
      const self = await identity()
      if (!capabilities().supportsDissolve) throw new CodedError('LIFECYCLE_UNAVAILABLE')
      // The revision must be a whole number of at least 1. It is then sent along unchanged as the
      // state the caller believes it is dissolving.
      if (readInteger(expectedRevision, 1) === null) throw new CodedError('REVISION_CONFLICT')
      const { room, members } = await snapshotNow(roomId)
      if (room.kind !== 'group') throw new CodedError('GROUP_REQUIRED')
      // The owner may be the user or a joined member that belongs to the user, such as one whose
      // `ownerActorId` is the user's id. The request is then sent in that member's name.
      const owner = members.find(
        ({ id, state, role, ownerActorId }) =>
          state === 'joined' && role === 'owner' && (id === self || ownerActorId === self),
      )
      if (!owner) throw new CodedError('OWNER_REQUIRED')
      const path = `/conversations/${chatId(roomId)}/dissolve`
      const reply = asRecord(await request(path, 'POST', { operationId, expectedRevision }, owner.id))
      if (readInteger(reply?.revision, 1) === null || readMoment(reply?.dissolvedAt) === null)
        throw new CodedError('INVALID_CHAT_RESPONSE')
      // Called for its error alone: an answer without a valid actor id is rejected.
      chatId(reply?.dissolvedBy)
    },
    leave: async (roomId: string, operationId: string): Promise<void> =>
      void (await request(CHAT_PATHS.leave(chatId(roomId)), 'POST', { operationId })),
  }
}

/**
 * Returns null for an answer that cannot be shown. Unlike in `createInvite`, an absent expiry is
 * allowed and simply left out.
 */
function readPreview(reply: UnknownRecord | null): Omit<ChatInvitePreview, 'groupId'> | null {
  const [name, inviterName] = [readText(reply?.name), readText(reply?.inviterName)]
  const joined = readFlag(reply?.joined)
  const expiresAt = readExpiry(reply?.expiresAt)
  const reusable = reply?.reusable
  if (!reply || name === null || inviterName === null || joined === null || expiresAt === 'invalid') return null
  // `reusable` may be missing but not malformed, and an invitation without an end must say `true`.
  if ((reusable !== undefined && readFlag(reusable) === null) || (expiresAt === null && reusable !== true)) return null
  const { memberAvatars, avatar } = reply
  const memberCount = readInteger(reply.memberCount, 0)
  const toFace = (value: unknown) => ({
    ...{ avatar: readText(asRecord(value)?.avatar), initial: readText(asRecord(value)?.initial) ?? '' },
  })
  // Optional fields are added only when they are usable, so absent stays distinct from null:
  // `avatar: null` is kept, a missing avatar leaves no key.
  return {
    ...{ name, inviterName, joined },
    ...(expiresAt !== undefined && { expiresAt }),
    ...(typeof reusable === 'boolean' && { reusable }),
    ...(Array.isArray(memberAvatars) && { memberAvatars: memberAvatars.slice(0, MAX_FACES).map(toFace) }),
    ...((avatar === null || typeof avatar === 'string') && { avatar }),
    ...(memberCount !== null && { memberCount }),
  }
}
