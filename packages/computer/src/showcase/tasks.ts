/*
 * Tells the showcase tasks as short scripts, from which ui-mock-rows.ts builds sessions and dated
 * message rows. Small helpers make the entries and fill in the fields that most tasks share, so a
 * task states just what sets it apart. Several ids are used elsewhere: seeding queues inputs for
 * 'visual-queue' and 'visual-running', the schedule points at 'visual-automation-running', and
 * card calls must match the ids that the plugins know. Only types are imported back from
 * ui-mock-rows.ts, which needs this list at run time.
 */
import type { OpenRecord } from 'tamber-shared/records'
import { UI_MOCK_BIDI_TASK } from './bidi.ts'
import { UI_MOCK_SHOWCASE_TASKS } from './demo-projects.ts'
import { ENTRY_REPLAY } from './entry-replay.ts'
import { VISUAL_MAIL_DRAFT_CALL_ID, VISUAL_MAIL_DRAFT_SESSION_ID, VISUAL_MAIL_URLS } from './mails.ts'
import { PR_CARDS_SESSION, UI_MOCK_PR_CARD_IDS } from './pr-cards.ts'
import type { UiMockEntry, UiMockTask } from './ui-mock-rows.ts'

/**
 * Becomes a row whose content is a record with the text and empty lists of images and files.
 */
const user = (text: string): UiMockEntry => ({ role: 'user', text })
/**
 * Becomes a row whose content is the bare text, unlike that of a user. The last text of either
 * role that does not begin with a brace or a code fence becomes the preview of its task.
 */
const answer = (text: string): UiMockEntry => ({ role: 'assistant', text })
/**
 * One entry, but two rows: the use and its result, joined by one id. It therefore counts twice in
 * the message count and takes two seconds of the task's time.
 */
const tool = (name: string, input: OpenRecord, result: unknown): UiMockEntry => ({ role: 'tool', name, input, result })
/** A call whose result a plugin shows on a card. */
const card = (name: string, callId: string) => tool(name, {}, JSON.stringify({ zqt_card_id: callId }))

/**
 * Four fields have no sensible default and must be given; `messages` may be empty, as in the
 * replay tasks. Leaving out `project` makes the task a dialogue without a working folder.
 * `minutesAgo` counts back from now to the last row: a replay task with 60 + 7 = 67 stands at
 * minute 33 when now is minute 100.
 */
type Short = Partial<UiMockTask> & Pick<UiMockTask, 'id' | 'title' | 'minutesAgo' | 'messages'>
/**
 * The given fields are spread last and win over the defaults, which is how the archived, scheduled
 * and bot tasks change `status` or `source`. `pinned` and `fastMode` are left unset and count as
 * false when the rows are built.
 */
const task = (short: Short): UiMockTask => ({
  ...{ agentKind: 'claude-code', model: 'sonnet-5', effort: 'medium', status: 'active', source: 'desktop' },
  ...short,
})
/**
 * Goes through task(), so status and source still come from there, while agent, model and effort
 * are replaced. A field in `short` wins over both sets of defaults.
 */
const codex = (short: Short) => task({ agentKind: 'codex', model: 'gpt-6-codex', effort: 'high', ...short })

/**
 * Writes one node as a line of JSON. Its id is made of kind and number, so the row with number 2
 * is 'row-2', and that is the text its children must give as `parent`. Renumbering a parent means
 * changing its children as well. Without a parent the field is left out altogether, not written as
 * null.
 */
const node = (seq: number, kind: string, props: OpenRecord, parent?: string) =>
  JSON.stringify({ version: 1, seq, op: 'create', id: `${kind}-${seq}`, ...(parent && { parent }), kind, props })
/**
 * The fence lines must stand alone, with one node on each line between them, hence the join by
 * line breaks. The row comes before the two stats that name it as parent. Because the text begins
 * with a code fence, the preview of a task passes over it; the task that uses it ends with a plain
 * sentence, and that is what its preview shows.
 */
const RICH = [
  '```zephyn-ui',
  node(1, 'heading', { text: 'Playtest 04 at a glance' }),
  node(2, 'row', {}),
  node(3, 'stat', { label: 'Responses', value: '240' }, 'row-2'),
  node(4, 'stat', { label: 'Tutorial completed', value: '72%' }, 'row-2'),
  node(5, 'markdown', { text: 'Completion rose by **24 points** since the first build.' }),
  '```',
].join('\n')

/** Everything that a list or a conversation must be able to show, one task each. */
export const UI_MOCK_TASKS: readonly UiMockTask[] = [
  UI_MOCK_BIDI_TASK,
  task({
    ...{ id: 'ui-mock-rich-answer', title: 'Show the playtest at a glance', project: 'fernlight-en', minutesAgo: 3 },
    pinned: true,
    messages: [user('Show me the playtest at a glance.'), answer(RICH), answer('Ask for any of it in detail.')],
  }),
  ...UI_MOCK_SHOWCASE_TASKS,
  task({
    ...{ id: 'visual-running', title: 'Rewrite the tutorial', project: 'fernlight-en', minutesAgo: 9 },
    messages: [user('How long does the tutorial take?'), answer('Four minutes, and most of it is reading.')],
  }),
  task({
    ...{ id: 'visual-pending', title: '确认测试计划', project: 'fernlight-zh', minutesAgo: 11 },
    messages: [user('运行界面测试。'), answer('运行前需要你的确认。')],
  }),
  task({
    ...{ id: 'visual-queue', title: 'Compare the pictures', project: 'zephyn-demo', minutesAgo: 13 },
    messages: [user('Compare the pictures of both builds.'), answer('They are alike.')],
  }),
  codex({
    ...{ id: 'visual-codex-form', title: 'Codex 表单验收', minutesAgo: 14 },
    messages: [user('Register the new tester.'), answer('I need two things for that.')],
  }),
  codex({
    ...{ id: 'visual-codex-question', title: 'Codex 提问验收', minutesAgo: 15 },
    messages: [user('比较两个方案。'), answer('两个方案都可以，请选择一个。')],
  }),
  codex({
    ...{ id: 'visual-codex-link', title: 'Codex 链接确认验收', minutesAgo: 16 },
    messages: [user('连接 Example。'), answer('请在网页上完成连接。')],
  }),
  task({
    ...{ id: 'visual-issue-confirm', title: '提交问题报告', project: 'fernlight-zh', minutesAgo: 18 },
    messages: [user('把这个问题报告给开发者。'), answer('报告写好了，请确认后提交。')],
  }),
  task({
    ...{ id: PR_CARDS_SESSION, title: 'Let the login form shrink', project: 'zephyn-demo', minutesAgo: 22 },
    messages: [
      user('Let the login form shrink with the window.'),
      ...Object.values(UI_MOCK_PR_CARD_IDS).flatMap((callId) => [card('mcp__github__open_pull_request', callId)]),
      answer('The pull request is merged.'),
    ],
  }),
  task({
    ...{ id: VISUAL_MAIL_DRAFT_SESSION_ID, title: '回复试玩反馈', project: 'fernlight-zh', minutesAgo: 25 },
    messages: [
      user('回复 Mira 的邮件。'),
      card('mcp__mail__draft_mail', VISUAL_MAIL_DRAFT_CALL_ID),
      answer(
        `草稿在这里，确认后再发送。它回复 [这封邮件](${VISUAL_MAIL_URLS.thread})；另见 [试玩邀请](${VISUAL_MAIL_URLS.newsletter})。`,
      ),
    ],
  }),
  task({
    ...{ id: 'ui-mock-plugin-route', title: 'Describe the greenhouse picture', minutesAgo: 31 },
    messages: [
      user('What does the greenhouse look like?'),
      { role: 'plugin-route', note: { pluginName: 'Image studio', model: 'Picture 2' } },
      answer('Warm light, ferns up to the roof, and rain on the glass.'),
    ],
  }),
  task({
    id: 'ui-mock-long-title',
    title:
      'A title that goes on and on, because somebody pasted the whole question into it and nobody has given it a better one since',
    ...{ project: 'zephyn-demo', minutesAgo: 48 },
    messages: [user('Shorten this title.'), answer('Gladly.')],
  }),
  task({
    ...{ id: 'visual-automation-running', title: 'Visual Baseline Schedule', project: 'zephyn-demo', minutesAgo: 52 },
    source: 'scheduler',
    messages: [user('Keep visual fixtures fresh'), answer('Comparing the pictures of today with those of yesterday.')],
  }),
  ...[7, 26].map((number) =>
    task({ id: `${ENTRY_REPLAY}${number}`, title: `${ENTRY_REPLAY}${number}`, minutesAgo: 60 + number, messages: [] }),
  ),
  task({
    ...{ id: 'ui-mock-archived', title: 'Collect names for the game', status: 'archived', minutesAgo: 60 * 24 * 9 },
    messages: [user('What could the game be called?'), answer('Fernlight, Greenhouse Nights, or The Quiet Garden.')],
  }),
  // Behind the work of bots in groups; one more run has left nothing.
  ...['empty', 'tools'].map((kind) =>
    task({
      ...{ id: `qa-process-${kind}`, title: `Weather (${kind})`, source: 'bot', minutesAgo: 60 * 5 },
      messages:
        kind === 'tools'
          ? [
              user('What is the weather like?'),
              tool('Bash', { command: 'weather wellington' }, '14 °C, light rain'),
              answer('已经查到天气信息。'),
            ]
          : [user('What is the weather like?'), answer('想看哪个城市的天气？')],
    }),
  ),
]
