/*
 * Builds typed group data out of values of unknown shape. The way in is a resource: its chat block
 * goes to the group parser, which hands members, messages, plans and speakers to readers of their
 * own. A reader gives null when a field that it can't do without is unusable; other fields get a
 * default or are left off. So a consumer has to expect absent optional fields, but not ones of the
 * wrong type.
 */
import {
  BOT_GROUP_ACTOR_KINDS,
  BOT_GROUP_ATTACHMENT_CATEGORIES,
  BOT_GROUP_ATTACHMENT_STATES,
  BOT_GROUP_AUTHOR_KINDS,
  BOT_GROUP_MEMBER_ROLES,
  BOT_GROUP_MEMBER_STATUSES,
  BOT_GROUP_MESSAGE_KINDS,
  BOT_GROUP_NOTICE_CODES,
  BOT_GROUP_PLAN_STATUSES,
  BOT_GROUP_SPEAKER_ACTIVITIES,
  BOT_GROUP_SPEAKER_STATUSES,
  BOT_GROUP_STEP_STATUSES,
  type BotGroupAttachment,
  type BotGroupChatData,
  type BotGroupMember,
  type BotGroupMentions,
  type BotGroupMessage,
  type BotGroupPlan,
  type BotGroupPlanStep,
  type BotGroupSpeaker,
} from 'tamber-shared/bot-groups/chat-data'
import type { ChatMaskAttribution } from 'tamber-shared/chat-records'
import { BOT_GROUP_CHAT_PRIMITIVE } from 'tamber-shared/remote-resources'
import { parseUrl } from '@/lib/parse-url'
import {
  asRecord,
  readFitting,
  readFlag,
  readInteger,
  readList,
  readMoment,
  readName,
  readNumber,
  readOneOf,
  readText,
  type UnknownRecord,
} from '@/lib/read-record'
import { BOT_GROUP_REMOTE_COLLECTION_ID, BOT_GROUP_REMOTE_RESOURCE_KIND } from '../bot-group-collection'
import { isBotGroupCapabilityNoticeCode, isBotGroupRuntimeFailureCode } from '../cards/notices'
import { parseBotGroupProcessRef } from '../cards/process-refs'
import { parseBotGroupQuoteView } from '../cards/quotes'
import { parseBotGroupLiveTaskView, parseBotGroupTaskCardView } from '../cards/task-cards'
import { readPerson } from '../mask/mask-records'

export const BOT_GROUP_CLIENT_PRIMITIVES = [BOT_GROUP_CHAT_PRIMITIVE]
export const botGroupResourceRef = (groupId: string) => ({
  collectionId: BOT_GROUP_REMOTE_COLLECTION_ID,
  kind: BOT_GROUP_REMOTE_RESOURCE_KIND,
  id: groupId,
})

/**
 * Several limits serve more than the field they are named after: MAX_AVATAR also bounds attachment
 * paths, file names and project directories, and MAX_COLOR also bounds guest access and
 * notification mode. Changing one moves them all.
 */
const MAX_ID = 256
const MAX_NAME = 512
const MAX_TASK = 4_096
const MAX_AVATAR = 4_096
const MAX_COLOR = 64
const MAX_BRANCH = 1_024
const MAX_STEPS = 32
const MAX_BODY = 200_000
const MAX_ATTACHMENTS = 64

const readId = (value: unknown) => readName(value, MAX_ID)
/** Only the members that have a value. */
const present = <Value extends object>(record: Value) =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== null && value !== undefined)) as {
    /**
     * Mirrors the filter above: a key may be absent, but if it is there, it is neither null nor
     * undefined. False, 0 and empty texts pass the filter and stay.
     */
    [Key in keyof Value]?: NonNullable<Value[Key]>
  }

/**
 * Accepts https addresses without a user name or password in them and gives the normalised form.
 * Attachments use it as well, so a change here also decides which files have an address.
 */
function readAvatarUrl(value: unknown): string | null {
  const url = parseUrl(readText(value, MAX_AVATAR) ?? '')
  return url?.protocol === 'https:' && !url.username && !url.password ? url.href : null
}

/**
 * An unknown status reads as 'missing', which does not count as active, so a member with a newer
 * status stays in the group without being taken for an active one.
 */
function readMember(value: unknown): BotGroupMember | null {
  const record = asRecord(value)
  const botId = readId(record?.botId)
  const name = readText(record?.name, MAX_NAME)
  if (!record || !botId || name === null) return null
  return {
    ...{ botId, name, avatar: readText(record.avatar, MAX_AVATAR) ?? '' },
    avatarColor: readText(record.avatarColor, MAX_COLOR) ?? '',
    status: readOneOf(record.status, BOT_GROUP_MEMBER_STATUSES) ?? 'missing',
    ...present({
      displayName: readName(record.displayName, MAX_NAME),
      nickname: readName(record.nickname, MAX_NAME),
      ownerName: readName(record.ownerName, MAX_NAME),
      actorId: readId(record.actorId),
      homeDeviceId: readId(record.homeDeviceId),
      actorKind: readOneOf(record.actorKind, BOT_GROUP_ACTOR_KINDS),
      role: readOneOf(record.role, BOT_GROUP_MEMBER_ROLES),
      guestAccess: readName(record.guestAccess, MAX_COLOR),
      accessRevision: readInteger(record.accessRevision),
      isOwned: readFlag(record.isOwned),
      isSelf: readFlag(record.isSelf),
      avatarUrl: readAvatarUrl(record.avatarUrl),
    }),
  }
}

function readStep(value: unknown): BotGroupPlanStep | null {
  const record = asRecord(value)
  const position = readNumber(record?.position)
  const botId = readId(record?.botId)
  const status = readOneOf(record?.status, BOT_GROUP_STEP_STATUSES)
  const task = readText(record?.task, MAX_TASK)
  // Position and task are compared with null because 0 and an empty text are falsy, yet are no
  // reason here to refuse the step.
  if (!record || position === null || !botId || !status || task === null) return null
  // Three outcomes are kept apart: an explicit null stays null, a usable id stays, and anything
  // else leaves the key off. That is why the field is not passed through present(), which would
  // drop the null.
  const resultMessageId = record.resultMessageId === null ? null : (readId(record.resultMessageId) ?? undefined)
  return {
    ...{ position, botId, status, task, botName: readText(record.botName, MAX_NAME) ?? '' },
    ...(resultMessageId !== undefined && { resultMessageId }),
    ...present({ executionId: readId(record.executionId), executionStatus: readText(record.executionStatus) }),
  }
}

function readPlan(value: unknown): BotGroupPlan | null {
  const record = asRecord(value)
  const id = readId(record?.id)
  const status = readOneOf(record?.status, BOT_GROUP_PLAN_STATUSES)
  // The cut comes before the reading: of 40 steps the first 32 are looked at, and the last 8 are
  // dropped even if some of the first turn out to be unusable.
  const steps = Array.isArray(record?.steps) ? readList(record.steps.slice(0, MAX_STEPS), readStep) : null
  // A plan without any step is refused as a whole, so consumers can count on at least one.
  if (!record || !id || !status || !steps?.length) return null
  // `currentStep` and `branch` stand outside present(), so they are null when unknown, while
  // `revision` and the permissions below are left off. `workDir` is null whatever the record
  // holds.
  return {
    ...{ id, status, steps, currentStep: readNumber(record.currentStep), workDir: null },
    supportsPendingSkip: record.supportsPendingSkip === true,
    canSetAutoContinue: record.canSetAutoContinue === true,
    organizerBotId: readId(record.organizerBotId) ?? '',
    organizerName: readText(record.organizerName, MAX_NAME) ?? '',
    branch: readText(record.branch, MAX_BRANCH),
    createdAt: readNumber(record.createdAt) ?? 0,
    updatedAt: readNumber(record.updatedAt) ?? 0,
    ...present({
      revision: readInteger(record.revision),
      kind: readOneOf(record.kind, ['talk', 'work']),
      canManage: readFlag(record.canManage),
      canAdd: readFlag(record.canAdd),
      autoContinue: readFlag(record.autoContinue),
    }),
  }
}

function readSpeaker(value: unknown): BotGroupSpeaker | null {
  const record = asRecord(value)
  const botId = readId(record?.botId)
  if (!record || !botId) return null
  // `stopping` is either true or absent: false turns into null through `|| null`, and present()
  // drops it. `sessionId` is always there but may be null, and an unknown activity counts as
  // 'reply'.
  return {
    ...{ botId, sessionId: readId(record.sessionId) },
    activity: readOneOf(record.activity, BOT_GROUP_SPEAKER_ACTIVITIES) ?? 'reply',
    ...present({
      executionId: readId(record.executionId),
      startedAt: readNumber(record.startedAt),
      stopping: record.stopping === true || null,
      executionStatus: readOneOf(record.executionStatus, BOT_GROUP_SPEAKER_STATUSES),
    }),
  }
}

function readAttachment(value: unknown): BotGroupAttachment | null {
  const record = asRecord(value)
  const id = readId(record?.id)
  const name = readText(record?.name, MAX_NAME)
  if (!record || !id || name === null) return null
  // An unknown state is left off instead of replaced by a default, unlike the category, which
  // becomes 'file'. The consumer can therefore tell that no usable state was given.
  const state = readOneOf(record.state, BOT_GROUP_ATTACHMENT_STATES)
  return {
    ...{ id, name, category: readOneOf(record.category, BOT_GROUP_ATTACHMENT_CATEGORIES) ?? 'file' },
    ...{ mimeType: readText(record.mimeType, MAX_NAME) ?? '', size: readNumber(record.size, 0) ?? 0 },
    ...{ url: readAvatarUrl(record.url), path: readText(record.path, MAX_AVATAR), ...(state && { state }) },
  }
}

function readMentions(value: unknown): BotGroupMentions {
  const record = asRecord(value)
  // This is either an object with the flag or false, and spreading false adds nothing. The key is
  // thus present only when all bots were really addressed.
  const allBots = record?.allBots === true && { allBots: true }
  return { all: record?.all === true, ...allBots, botIds: readFitting(record?.botIds, readId) }
}

/** Somebody's companion wrote in their name. */
function readMaskAttribution(value: unknown): ChatMaskAttribution | null {
  const record = asRecord(value)
  const [self, companion] = [readPerson(record?.self), readPerson(record?.companion)]
  const sourceMessageId = readName(record?.sourceMessageId, MAX_NAME)
  // Both persons are needed. If one can't be read, the attribution is left off and the message
  // itself stays; the source message id is optional.
  return self && companion && { self, companion, ...(sourceMessageId && { sourceMessageId }) }
}

function readMessage(value: unknown): BotGroupMessage | null {
  const record = asRecord(value)
  const id = readName(record?.id, MAX_NAME)
  const sequence = readInteger(record?.sequence)
  const kind = readOneOf(record?.kind, BOT_GROUP_MESSAGE_KINDS)
  const authorKind = readOneOf(record?.authorKind, BOT_GROUP_AUTHOR_KINDS)
  const createdAt = readMoment(record?.createdAt)
  // These five fields decide whether a message exists at all. Sequence and time are compared with
  // null, so that 0 is accepted for both; the sequence is needed later for sorting.
  if (!record || !id || sequence === null || !kind || !authorKind || createdAt === null) return null
  // Both codes stay unknown values until their checks have accepted them, and only then become
  // text. A code that is not recognised is dropped without costing the message.
  const { capabilityNoticeCode: capability, runtimeFailureCode: failure } = record
  return {
    ...{ id, sequence, kind, authorKind, createdAt, mentions: readMentions(record.mentions) },
    ...{ authorBotId: readId(record.authorBotId), authorName: readText(record.authorName, MAX_NAME) ?? '' },
    // A text that is too long is cut, not lost.
    content: (readText(record.content) ?? '').slice(0, MAX_BODY),
    noticeCode: readOneOf(record.noticeCode, BOT_GROUP_NOTICE_CODES),
    planId: readId(record.planId),
    files: readFitting(record.files, (file) => readName(file, MAX_AVATAR), MAX_ATTACHMENTS),
    attachments: readFitting(record.attachments, readAttachment, MAX_ATTACHMENTS),
    ...present({
      isSelf: readFlag(record.isSelf),
      quote: parseBotGroupQuoteView(record.quote),
      task: parseBotGroupTaskCardView(record.task),
      liveTask: parseBotGroupLiveTaskView(record.liveTask),
      process: parseBotGroupProcessRef(record.process),
      maskAttribution: readMaskAttribution(record.maskAttribution),
      capabilityNoticeCode: isBotGroupCapabilityNoticeCode(capability) ? String(capability) : null,
      runtimeFailureCode: isBotGroupRuntimeFailureCode(failure) ? String(failure) : null,
      runtimeFailureReason: readText(record.runtimeFailureReason, MAX_NAME),
      threadRootId: readId(record.threadRootId),
      deleted: record.deleted === true || null,
    }),
  }
}

/**
 * A flag reaches the parsed group only if its name stands here: readFlags() walks this list and
 * copies under the same key. The result type is derived from it too, so a new flag needs no second
 * entry in this file.
 */
const FLAGS = [
  'archived',
  'serverBacked',
  'allowMentionAllBots',
  'supportsSettingsManagement',
  'supportsMentionAudiences',
  'supportsMemberRemoval',
  'supportsNotificationSettings',
  'supportsMemberAvatar',
  'supportsScopedStop',
  'canStopAll',
  'supportsReadReceipts',
  'supportsLocalReadSync',
  'supportsPersonalMask',
  'supportsGroupLeave',
  'supportsListRemoval',
  'supportsDissolve',
] as const

/** A group as its computer tells of it. What does not fit costs itself, not the group. */
export function parseBotGroupChatData(value: unknown): BotGroupChatData | null {
  const record = asRecord(value)
  const id = readId(record?.id)
  const name = readText(record?.name, MAX_NAME)
  // Only id, name and the two lists are required. Both lists may be empty, but a group without one
  // of them is refused, while a missing round or missing plans are tolerated.
  if (!record || !id || name === null || !Array.isArray(record.members) || !Array.isArray(record.messages)) return null
  const round = asRecord(record.round)
  const messages = readFitting(record.messages, readMessage)
  // Messages are sorted into a new array by sequence, and those with equal sequences keep the
  // order in which they came. Without a round the status is 'idle'. `plans` is left off when the
  // record has no list, so an empty list still says that plans were given.
  return {
    ...{ id, name, members: readFitting(record.members, readMember) },
    messages: messages.toSorted((a, b) => a.sequence - b.sequence),
    round: {
      status: readText(round?.status) ?? 'idle',
      speakers: readFitting(round?.speakers, readSpeaker),
      othersActive: round?.othersActive === true,
    },
    createdAt: readMoment(record.createdAt) ?? 0,
    updatedAt: readMoment(record.updatedAt) ?? 0,
    ...(Array.isArray(record.plans) && { plans: readFitting(record.plans, readPlan) }),
    ...readFlags(record),
    ...present({
      topic: readName(record.topic, MAX_TASK),
      description: readName(record.description, MAX_TASK),
      revision: readInteger(record.revision),
      selfActorId: readId(record.selfActorId),
      dissolvedAt: readMoment(record.dissolvedAt),
      notificationMode: readName(record.notificationMode, MAX_COLOR),
      replyMode: readOneOf(record.replyMode, ['all', 'mentioned']),
      speakingMode: readOneOf(record.speakingMode, ['auto', 'sequential']),
      organizerBotId: readId(record.organizerBotId),
      projectDir: readName(record.projectDir, MAX_AVATAR),
      projectDirName: readName(record.projectDirName, MAX_NAME),
    }),
  }
}
/**
 * An explicit false is kept and any other type is dropped, so absent and false stay different. As
 * a const below its caller, this works as long as nobody parses a group while the module is still
 * loading.
 */
const readFlags = (record: UnknownRecord): Partial<Record<(typeof FLAGS)[number], boolean>> =>
  Object.fromEntries(FLAGS.flatMap((flag) => (typeof record[flag] === 'boolean' ? [[flag, record[flag]]] : [])))

/** The group inside a resource of a computer. */
export function botGroupChatDataFromResource(resource: unknown): BotGroupChatData | null {
  // Each step tolerates a wrong shape: without a list of blocks, or without one that has the chat
  // primitive, the parser gets undefined and answers null. If several blocks match, the first one
  // counts.
  const blocks = asRecord(resource)?.blocks
  const block = Array.isArray(blocks)
    ? blocks.map(asRecord).find((one) => one?.primitive === BOT_GROUP_CHAT_PRIMITIVE)
    : null
  return parseBotGroupChatData(block?.data)
}
