/*
 * Turns one page of chat records into the shape that the group screens read, with names resolved,
 * threads attached, failures placed among the messages and the user's rights worked out. The
 * lookups for members and messages are built first, because the messages, failures, plans and
 * running work that follow take names and owners from them. Rights are judged from the point of
 * view of selfActorId.
 */
import type {
  BotGroupChatData,
  BotGroupMember,
  BotGroupMessage,
  BotGroupPlan,
  BotGroupRound,
} from 'tamber-shared/bot-groups/chat-data'
import type { ChatActor, ChatExecution, ChatMember, ChatMessage, ChatPlan } from 'tamber-shared/chat-records'
import { readMoment, readOneOf } from '@/lib/read-record'
import { readBotGroupExecutionFailure } from '../cards/notices'
import { projectBotGroupExecutionFailures } from '../records/failure-notices'
import { managingMember } from '../records/managing-member'
import { chatGroupMemberName } from '../records/member-names'
import type { ChatPage } from './chat-page'
import { chatMemberAvatar } from './member-avatar'
import { toGroupMessage } from './message-view'
import { joinedMembers } from './room-row'
import { createThreadViews, messagesOfPage } from './thread-views'

/**
 * Work in another state drops out of the round. Work that is stopping still counts, so the group
 * reads as running until it has ended.
 */
const ACTIVE = ['queued', 'running', 'needs_input', 'stopping'] as const
/**
 * A missing or unreadable time becomes 0, the epoch, so the fields filled from it always hold a
 * value.
 */
const momentOf = (time: unknown) => readMoment(time) ?? 0

/** A group of the chat service as the screens read every group. */
export function chatGroupView(
  page: ChatPage,
  selfActorId: string,
  actors: readonly ChatActor[] = [],
): BotGroupChatData {
  const { snapshot, failures, executions = [] } = page
  const { room, reads } = snapshot
  const joined = joinedMembers(snapshot)
  // The members against which a name is worked out. In a direct room there are none, though the
  // joined members are still listed.
  const scope = room.kind === 'direct' ? [] : joined
  // Holds every member in the snapshot and not just the joined ones, so an author or bot outside
  // that list can still be named.
  const membersById = new Map(snapshot.members.map((member) => [member.id, member]))
  const nameOfMember = (id: string) => {
    const member = membersById.get(id)
    return member && chatGroupMemberName(member, scope)
  }
  // The member record comes before the name carried by the message, which serves for authors the
  // snapshot doesn't hold.
  const nameOf = ({ authorId, author }: ChatMessage) => nameOfMember(authorId) ?? author.name
  const known = messagesOfPage(page)
  const threads = createThreadViews(page, selfActorId, nameOf)
  const isDeleted = (id: string) => known.get(id)?.deleted === true

  // The page runs newest first and the view oldest first. toReversed makes a copy, so
  // page.messages[0] is still the newest further down. The sequence is merely the place in this
  // page: of three messages the newest gets 3, and loading older ones shifts the numbers.
  const messages = page.messages.toReversed().map((message, at): BotGroupMessage => {
    const own = toGroupMessage(message, { selfActorId, nameOf, isDeleted })
    const threadShare = threads.shareOf(message)
    // Only a message of the main talk with at least one reply gets thread data; on the page of a
    // thread nothing does.
    const hasThread = !page.threadRootId && !message.threadRootId && (message.replyCount ?? 0) > 0
    const thread = hasThread ? threads.viewOf(message.id) : {}
    return { ...own, sequence: at + 1, ...thread, ...(threadShare && { threadShare }) }
  })
  const failed = failures.flatMap((execution) => {
    const failure = readBotGroupExecutionFailure(execution, room.id)
    // A step of a plan tells of its failure itself.
    return failure && !failure.planId ? [{ ...failure, botName: nameOfMember(failure.botId) ?? '' }] : []
  })
  // The notification mode is that of the main talk, even when the page shows a thread. Without
  // this record the field is left out; muted gives 'none', and a missing scope counts as 'all'.
  const main = reads?.find(({ thread_key }) => thread_key === 'main')
  // A member found here grants stopping everything and, until the group is archived or dissolved,
  // control over plans of others. Whoever created a plan controls it without one, under the same
  // limit.
  const manager = managingMember(snapshot.members, selfActorId)
  const isOver = Boolean(room.archived || room.dissolved_at)
  // Spreading a falsy value adds nothing, so an empty topic or description is absent here and not
  // ''. updatedAt is the time of the newest message on the page, or that of the room's creation
  // when the page is empty.
  return {
    ...{ id: room.id, name: room.name, serverBacked: true, selfActorId, revision: room.revision },
    ...(room.topic && { topic: room.topic }),
    ...(room.description && { description: room.description }),
    ...(room.archived && { archived: true }),
    ...(room.dissolved_at && { dissolvedAt: room.dissolved_at }),
    ...(main && { notificationMode: main.muted ? 'none' : (main.notification_scope ?? 'all') }),
    ...(room.response_mode && { replyMode: room.response_mode }),
    ...(room.speaking_mode && { speakingMode: room.speaking_mode }),
    ...(room.organizer_id && { organizerBotId: room.organizer_id }),
    ...(room.allow_mention_all_bots !== undefined && { allowMentionAllBots: room.allow_mention_all_bots }),
    members: joined.map((member) => toMember(member, selfActorId, scope, actors)),
    messages: projectBotGroupExecutionFailures(messages, failed),
    ...(page.plans && {
      plans: page.plans.map((plan) =>
        toPlan(plan, nameOfMember, !isOver && (plan.creator_id === selfActorId || manager !== undefined)),
      ),
    }),
    round: toRound(executions, membersById, selfActorId),
    ...{ createdAt: momentOf(room.created_at), updatedAt: momentOf(page.messages[0]?.createdAt ?? room.created_at) },
    ...{ supportsSettingsManagement: true, supportsMemberRemoval: true, supportsGroupLeave: true },
    ...{ supportsScopedStop: true, canStopAll: manager !== undefined },
  }
}

function toMember(
  member: ChatMember,
  selfActorId: string,
  scope: readonly ChatMember[],
  actors: readonly ChatActor[],
): BotGroupMember {
  const { id, kind, name, nickname, ownerActorId, ownerName, groupAvatar, guestAccess, accessRevision } = member
  // The picture set for the group wins over the member's own, and that over the default. Only null
  // and undefined are passed over: an empty string ends the search.
  const { avatar, avatarUrl } = chatMemberAvatar(groupAvatar ?? member.avatar ?? member.defaultAvatarUrl)
  const role = readOneOf(member.role, ['owner', 'admin', 'member', 'guest'])
  const displayName = chatGroupMemberName(member, scope)
  // name carries the name worked out for this group, and displayName the member's plain one,
  // present only when the two differ. An unknown kind counts as human. Bots alone get isOwned and
  // homeDeviceId, which is null when neither the member nor the actors tell a device.
  return {
    ...{ botId: id, actorId: id, name: displayName, avatar, avatarColor: '', status: 'active' },
    actorKind: readOneOf(kind, ['human', 'bot', 'integration']) ?? 'human',
    ...(displayName !== name && { displayName: name }),
    ...(nickname && { nickname }),
    ...(ownerName && { ownerName }),
    ...(kind === 'bot' && {
      isOwned: ownerActorId === selfActorId,
      homeDeviceId: member.homeDeviceId ?? actors.find((actor) => actor.id === id)?.homeDeviceId ?? null,
    }),
    isSelf: id === selfActorId,
    ...(role && { role }),
    ...(avatarUrl && { avatarUrl }),
    ...(guestAccess && { guestAccess }),
    ...(typeof accessRevision === 'number' && { accessRevision }),
    ...(groupAvatar && { groupAvatar }),
  }
}

/**
 * An execution is attached only to the step whose position equals current_step, and only while one
 * is active; the other steps are passed on as they are.
 */
function toPlan(plan: ChatPlan, nameOf: (id: string) => string | undefined, canManage: boolean): BotGroupPlan {
  const { id, revision, status, kind, current_step, activeExecution } = plan
  return {
    ...{ id, revision, status, ...(kind && { kind }), currentStep: current_step, canManage, canAdd: false },
    ...{ organizerBotId: plan.organizer_id, organizerName: nameOf(plan.organizer_id) ?? '' },
    ...{ supportsPendingSkip: plan.supportsPendingSkip === true, canSetAutoContinue: false },
    steps: plan.steps.map((step) =>
      step.position === current_step && activeExecution
        ? { ...step, executionId: activeExecution.id, executionStatus: activeExecution.status }
        : step,
    ),
    ...{ workDir: null, branch: null, createdAt: momentOf(plan.created_at), updatedAt: momentOf(plan.updated_at) },
  }
}

function toRound(
  executions: readonly ChatExecution[],
  members: ReadonlyMap<string, ChatMember>,
  selfActorId: string,
): BotGroupRound {
  const active = executions.flatMap((execution) => {
    const status = readOneOf(execution.status, ACTIVE)
    return status ? [{ ...execution, status }] : []
  })
  // Work belongs to others only if somebody else asked for it and the bot isn't the user's either.
  // For a bot missing from the members no owner is known, so the requester alone decides.
  const isOthers = ({ requester_id, bot_id }: ChatExecution) =>
    requester_id !== selfActorId && members.get(bot_id)?.ownerActorId !== selfActorId
  return {
    status: active.length > 0 ? 'running' : 'idle',
    speakers: active.map(({ id, bot_id, plan_id, status, created_at, updated_at }) => ({
      ...{ botId: bot_id, sessionId: null, activity: plan_id ? 'step' : 'reply', executionId: id },
      ...{ startedAt: momentOf(created_at ?? updated_at), executionStatus: status },
      ...(status === 'stopping' && { stopping: true }),
    })),
    othersActive: active.some(isOthers),
  }
}
