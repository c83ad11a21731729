/*
 * Turns one action from a phone into a new version of a stored group, an answer, or both, without
 * writing to the group it was given. Changes to the members or to the group's end go through one
 * helper that raises the revision and stamps the time. Mask actions and read marks build their
 * group themselves and leave both alone. Nothing is stored here, so the caller has to keep the
 * returned group.
 */
import type { BotGroupMember } from 'tamber-shared/bot-groups/chat-data'
import { isRecord } from 'tamber-shared/is-record'
import type { OpenRecord } from 'tamber-shared/records'
import { invalidRequest } from '../refusal.ts'
import type { StoredGroup } from './host-groups.ts'
import { changeMask } from './personal-mask.ts'

interface Around {
  now: number
  /** This computer's own bots. */
  companions: readonly BotGroupMember[]
}
interface Outcome {
  /** Missing where nothing has changed. */
  group?: StoredGroup
  result?: OpenRecord
}

/** What phones do through this computer with a group that the chat service keeps. Null for what every group can. */
export function actOnServiceGroup(
  group: StoredGroup,
  actionId: string,
  input: OpenRecord,
  around: Around,
): Outcome | null {
  const { members = [] } = group
  const changed = (change: Partial<StoredGroup>): Outcome => ({
    group: { ...group, ...change, revision: (group.revision ?? 0) + 1, updatedAt: around.now },
  })
  switch (actionId) {
    case 'add-member': {
      const companion = around.companions.find(({ botId }) => botId === input.botId)
      // An unknown bot and one that is already a member both give an empty outcome, so a repeated
      // request adds no second entry and raises no revision.
      if (!companion || members.some(({ botId }) => botId === companion.botId)) return {}
      // The bot's id doubles as its actorId, by which 'remove-member' finds it later.
      return changed({ members: [...members, { ...companion, actorId: companion.botId }] })
    }
    case 'remove-member':
      return changed({ members: members.filter(({ actorId }) => actorId !== input.actorId) })
    case 'delete':
      return changed({ archived: true })
    case 'dissolve':
      return changed({ dissolvedAt: around.now })
    case 'mask':
      return actOnMask(group, input.action, around)
    case 'mask-mentions':
      return readMissed(group, input)
    default:
      return null
  }
}

function actOnMask(group: StoredGroup, action: unknown, { companions }: Around): Outcome {
  const self = group.members?.find(({ isSelf }) => isSelf)
  if (!group.mask || !self) return { result: { state: null } }
  const isCompanion = (id: unknown) => companions.some(({ botId }) => botId === id)
  // Without an action this is a mere look and the mask stays the same object. A change gives a new
  // one, so comparing identity at the end tells whether there is a group to hand back.
  const mask = isRecord(action) ? changeMask(group.mask, action, isCompanion) : group.mask
  if (!mask) throw invalidRequest('Nothing to do with a mask')
  const person = ({ botId, name, avatar }: BotGroupMember) => ({ id: botId, name, avatarUrl: avatar })
  const state = { ...mask, toolAccessSupported: true, self: person(self), companions: companions.map(person) }
  return { result: { state }, ...(mask !== group.mask && { group: { ...group, mask } }) }
}

/** Newest first, all on one page. */
function readMissed(group: StoredGroup, { readIds }: OpenRecord): Outcome {
  const { messages, selfActorId = '', seenMentions = [] } = group
  const seen = new Set(Array.isArray(readIds) ? [...seenMentions, ...readIds.map(String)] : seenMentions)
  const mentions = messages
    .filter(({ id, isSelf, mentions }) => !isSelf && mentions.botIds.includes(selfActorId) && !seen.has(id))
    .map(({ id: messageId, sequence, authorName, content }) => {
      // Searched among all messages, since the answer itself need not be one of the missed
      // mentions.
      const answer = messages.find(({ maskAttribution }) => maskAttribution?.sourceMessageId === messageId)
      const reply = answer && { companion: answer.maskAttribution?.companion, text: answer.content }
      return { messageId, sequence: String(sequence), authorName, text: content, ...(reply && { reply }) }
    })
    .reverse()
  // The set starts from the kept ids, so it is larger only if an id is new: with one kept, reading
  // that same one again stays at 1 and gives no group.
  const isNews = seen.size > seenMentions.length
  return { result: { mentions, hasMore: false }, ...(isNews && { group: { ...group, seenMentions: [...seen] } }) }
}
