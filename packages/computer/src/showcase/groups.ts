/*
 * Makes the showcase's group chats, with times counted back from the one `now` that the caller
 * passes. `group` supplies the defaults for a group and its messages, and each caller spreads its
 * own fields over them. The small helpers above the groups make authors, members and references to
 * a bot's work in that same spreadable form. Every group gets a slightly different `now`, from 0
 * to 8 milliseconds earlier, so no two have the same `updatedAt`, whatever their place in the
 * list.
 */
import type { BotGroupMember, BotGroupMessage } from 'tamber-shared/bot-groups/chat-data'
import type { Teammate } from '../data/teammates.ts'
import type { StoredGroup } from '../groups/host-groups.ts'
import { rowIdOf } from './ui-mock-rows.ts'

/**
 * The ids of both go into `memberIds` of every group made here, also where `members` lists other
 * people.
 */
export const SHOWCASE_HELPERS: readonly Omit<Teammate, 'sessionId'>[] = [
  { id: 'zephyn-default', name: 'Zephyn', about: 'Works on whatever comes up', emoji: '✨' },
  { id: 'visual-bot-willow', name: 'Willow', about: 'Looks after the plans', emoji: '🌿' },
]
/**
 * The cast promises the compiler two entries, and nothing checks that at run time. The order
 * counts as well: the first helper becomes the organizer of the groups.
 */
const [ZEPHYN, WILLOW] = SHOWCASE_HELPERS as [Omit<Teammate, 'sessionId'>, Omit<Teammate, 'sessionId'>]
const MINUTE_MS = 60_000

/**
 * Only the id and the content must be given. Whatever else a message leaves out is filled in by
 * `group`.
 */
type Said = Partial<BotGroupMessage> & Pick<BotGroupMessage, 'id' | 'content'>

/**
 * Messages are expected oldest first, since their numbers and times come from their position.
 * `more` is spread last and so replaces any default, the members and the revision included.
 */
function group(id: string, name: string, now: number, said: Said[], more: Partial<StoredGroup> = {}): StoredGroup {
  // Messages stand one minute apart and end a minute before `now`: of three, the first is three
  // minutes old and the last one minute. `sequence` starts at 1. The message's own fields come
  // last, so an author or a mention given there wins over the defaults.
  const messages = said.map(
    (one, at): BotGroupMessage => ({
      ...{ sequence: at + 1, kind: 'message', authorKind: 'user', authorBotId: null, authorName: '' },
      ...{ mentions: { all: false, botIds: [] }, noticeCode: null, planId: null, files: [], attachments: [] },
      createdAt: now - (said.length - at) * MINUTE_MS,
      ...one,
    }),
  )
  // `createdAt` is the time of the first message. `readAt` equals `updatedAt` and lies after the
  // last message, so no message is newer than the reading.
  return {
    ...{ id, name, memberIds: SHOWCASE_HELPERS.map((helper) => helper.id), messages, revision: 1 },
    ...{ replyMode: 'mentioned', supportsLocalReadSync: true, organizerBotId: ZEPHYN.id },
    ...{ createdAt: now - said.length * MINUTE_MS, updatedAt: now, readAt: now },
    ...more,
  }
}

/**
 * Meant to be spread into a message, where it replaces the default author, a user without an id.
 * `as const` keeps `'bot'` a literal, which the message's type asks for.
 */
const byBot = ({ id, name }: Pick<Teammate, 'id' | 'name'>) =>
  ({ authorKind: 'bot', authorBotId: id, authorName: name }) as const

/** Long enough to scroll in, with a table and code between the lines. */
function switchMessages(prefix: string, last: string): Said[] {
  // 24 messages in a fixed pattern, so two calls differ only in the prefix of the ids and in the
  // last text.
  return Array.from({ length: 24 }, (_, at) => {
    const id = `${prefix}-${at}`
    // Every third message is the reader's own. The bots take the others by even and odd, which
    // repeats after six: own, Willow, Zephyn, own, Zephyn, Willow.
    const author = at % 3 === 0 ? { isSelf: true } : byBot(at % 2 === 0 ? ZEPHYN : WILLOW)
    // Has to come before the choice of content below: 23 leaves a remainder of 2 and would
    // otherwise get the list with code.
    if (at === 23) return { id, ...author, content: last }
    // Position 3 reads as number 4, the same as the `sequence` that `group` gives it.
    if (at % 3 === 0) return { id, ...author, content: `第 ${at + 1} 条：请检查窄屏布局与侧栏切换。` }
    // A remainder of 1 gets the table, a remainder of 2 the list and the code block. Zero has
    // already returned above.
    const content =
      at % 3 === 1
        ? '布局检查：\n\n| 方向 | 状态 |\n| --- | --- |\n| 竖屏 | 待检查 |\n| 横屏 | 待检查 |\n\n检查完再继续。'
        : '接下来：\n\n1. 打开一个普通任务\n2. 从侧栏进入伙伴群\n3. 回到同一个群\n\n```ts\nconst isReady = true\n```'
    return { id, ...author, content }
  })
}

/**
 * Each word becomes part of three ids: `tools` gives the message `process-tools`, the execution
 * `qa-tools` and the session `qa-process-tools`. The small groups at the end point to that last
 * session too, so renaming it here alone would cut them off.
 */
const PROCESSES = ['empty', 'unavailable', 'tools']
/** What a bot did stands in a task of its own, behind the message that it answered. */
const workOf = (sessionId: string) => ({ sessionId, clientId: rowIdOf(sessionId, 1) })

/**
 * One id serves as both `botId` and `actorId`. The defaults describe an active human member; bots,
 * owners and admins say so in `more`.
 */
const person = (botId: string, name: string, more: Partial<BotGroupMember> = {}): BotGroupMember => ({
  ...{ botId, actorId: botId, name, actorKind: 'human', role: 'member', status: 'active', avatar: '', avatarColor: '' },
  ...more,
})
/**
 * The last two have the same name and different ids, so a mention by that name fits both of them.
 * The first is called one thing in `name` and another in `displayName`. The ids `zephyn` and
 * `wren` are those that the group's messages mention.
 */
const MENTIONED: BotGroupMember[] = [
  person('zephyn', '小微', { actorKind: 'bot', displayName: 'Zephyn', ownerName: 'Wren', status: 'paused' }),
  person('wren', 'Wren', { role: 'admin' }),
  ...[person('same-1', '同名'), person('same-2', '同名')],
]

/**
 * This id ties the masked group together: it is the reader's own actor, a member, the one whom
 * both questions mention, and the author of the answer that Zephyn gave in her place.
 */
const ADA = { id: 'mask-human', name: 'Ada', avatarUrl: '🙂' }
/**
 * The emoji goes where an avatar's address is expected, just as in `ADA`.
 */
const asPerson = ({ id, name, emoji }: Omit<Teammate, 'sessionId'>) => ({ id, name, avatarUrl: emoji })
const TO_ADA = { all: false, botIds: [ADA.id] }
/** Zephyn answers here while Ada is away. */
const masked = (now: number) =>
  group(
    'mask-qa',
    'Mask QA · Synthetic data',
    now,
    [
      {
        ...{ id: 'mask-question', authorBotId: 'peer', authorName: 'Mina', mentions: TO_ADA },
        content: '@Ada Can we confirm the delivery time before 3 p.m. tomorrow?',
      },
      {
        ...{ id: 'mask-answer', authorBotId: ADA.id, authorName: ADA.name, isSelf: true },
        maskAttribution: { self: ADA, companion: asPerson(ZEPHYN), sourceMessageId: 'mask-question' },
        content: 'I have noted that the delivery time is to be confirmed. Ada decides when she is back.',
      },
      {
        ...{ id: 'mask-question-2', authorBotId: 'peer', authorName: 'Jonas', mentions: TO_ADA },
        content: '@Ada Does the batch import take spreadsheets?',
      },
    ],
    {
      ...{ serverBacked: true, supportsPersonalMask: true, selfActorId: ADA.id },
      members: [
        person(ADA.id, ADA.name, { avatar: ADA.avatarUrl, isSelf: true }),
        person('peer', 'Mina', { avatar: '👩', isSelf: false }),
      ],
      mask: {
        ...{ revision: 1, status: 'enabled', manualRunning: false },
        settings: {
          ...{ companionId: ZEPHYN.id, enabled: true, access: 'chat', trigger: 'always', start: '09:00', end: '18:00' },
          ...{ timeZone: 'Asia/Shanghai', resumeMinutes: 15, collectTodos: true, digest: 'manual' },
        },
      },
    },
  )

/** A group that its owner may change in every way. */
const managed = (now: number) =>
  group(
    'settings-qa',
    'Zephyn 讨论',
    now,
    [
      {
        ...{ id: 'qa-1', authorBotId: 'qa-wren', authorName: 'Wren', mentions: { all: false, botIds: [ZEPHYN.id] } },
        content: '@Zephyn 看一下这一版群设置在手机上的样子。',
      },
    ],
    {
      ...{ topic: 'Zephyn 产品与群聊体验', revision: 3, speakingMode: 'auto', selfActorId: 'qa-me', archived: false },
      description:
        '这里讨论产品方向、群聊体验和伙伴协作。\n有问题请点名对应的伙伴；写代码的事交给组织者，由它分工，并在项目文件夹里开新分支。',
      ...{ projectDir: null, projectDirName: 'zephyn', serverBacked: true, allowMentionAllBots: true },
      ...{ supportsSettingsManagement: true, supportsMentionAudiences: true, supportsMemberRemoval: true },
      ...{ supportsListRemoval: true, supportsGroupLeave: true, supportsDissolve: true },
      members: [
        person('qa-me', 'Ada', { role: 'owner', isSelf: true, isOwned: true }),
        person(ZEPHYN.id, ZEPHYN.name, { actorKind: 'bot', avatar: ZEPHYN.emoji, isOwned: true }),
        person('qa-wren', 'Wren', { role: 'admin', isOwned: false }),
        person('qa-willow', 'Willow (Wren)', { actorKind: 'bot', avatar: WILLOW.emoji, isOwned: false }),
        ...['Mina', 'Jonas', 'Ines'].map((name) => person(`qa-${name.toLowerCase()}`, name, { isOwned: false })),
      ],
    },
  )

/** What people and bots have said to each other, each with something that is hard to draw right. */
export const showcaseGroups = (now: number): StoredGroup[] => [
  group(
    'visual-switch-group',
    '伙伴协作测试群',
    now,
    switchMessages('visual-switch-message', '这是最后一条模拟消息：请在任务列表中来回切换，检查加载、滚动和输入框。'),
  ),
  group(
    'visual-switch-group-second',
    '伙伴切换验证群',
    now - 1,
    switchMessages('visual-switch-group-second', '这是第二个群的消息，用于确认切换后没有残留第一个群的内容。'),
  ),
  group(
    'mention-qa',
    '点名验收 · 模拟数据',
    now - 2,
    [
      {
        ...{ id: 'own', isSelf: true, mentions: { all: false, botIds: ['zephyn', 'wren'] } },
        content: '@小微 和 @Wren 都能打开名片。长按正文可以选择几个字。mail@小微.example 是地址，不是点名。',
      },
      {
        ...{ id: 'other', authorName: 'Wren', mentions: { all: false, botIds: ['zephyn', 'wren'] } },
        content:
          '@小微 请看 **加粗**、`@小微` 和 [普通链接](https://docs.zephyn.example)。mail**@小微**.example 是地址，@**小微** 是点名。',
      },
      { id: 'ambiguous', isSelf: true, content: '@同名 有两位，@未知成员 不在群里，@小微 仍然能打开。' },
      {
        ...{ id: 'broadcast', isSelf: true, mentions: { all: true, allBots: true, botIds: [] } },
        content: '@所有人 @所有伙伴 请看一下。',
      },
    ],
    { members: MENTIONED },
  ),
  group(
    'process-qa',
    'Zephyn 讨论',
    now - 3,
    PROCESSES.map((kind) => ({
      ...{ id: `process-${kind}`, ...byBot(ZEPHYN) },
      content: kind === 'tools' ? '已经查到天气信息。' : '想看哪个城市的天气？',
      process: {
        ...{ groupId: 'process-qa', executionId: `qa-${kind}`, ...workOf(`qa-process-${kind}`) },
        durationMs: 250_137,
      },
    })),
  ),
  masked(now - 7),
  managed(now - 8),
  // Small ones, to see how an answer and its work stand on a narrow screen.
  ...['execution-qa', 'execution-qa-work', 'execution-qa-talk'].map((id, at) =>
    group(id, ['执行验收', '执行验收 · 工作', '执行验收 · 闲聊'][at] ?? id, now - 4 - at, [
      { id: `${id}-ask`, isSelf: true, content: '@Zephyn 今天先做什么？' },
      {
        ...{ id: `${id}-answer`, ...byBot(ZEPHYN) },
        content: '先看试玩反馈，再改教程。\n\n- 三步教程\n- 更早的花园门',
        ...(id !== 'execution-qa-talk' && {
          process: {
            ...{ groupId: id, executionId: `${id}-run`, ...workOf('qa-process-tools') },
            durationMs: 41_000,
          },
        }),
      },
    ]),
  ),
]
