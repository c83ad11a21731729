/*
 * Describes one made-up pull request in four states and turns a call id into the blocks of its
 * card. The call id is matched to a state, the state picks the lines and buttons, and the result
 * is a markdown block followed by an actions block. Seeding and the task script use the same call
 * ids, so the conversation, the owner of each card and its content stay in step.
 */
import type { OpenRecord } from 'tamber-shared/records'

/** The task in which all four cards stand. */
export const PR_CARDS_SESSION = 'ui-mock-pull-requests'
/** Under which call the card stands that shows the state. */
export const UI_MOCK_PR_CARD_IDS = {
  ask: 'pr-card-ask',
  draft: 'pr-card-draft',
  following: 'pr-card-following',
  merged: 'pr-card-merged',
}
/**
 * Derived from the ids above, so a new state there does not compile until CARDS describes it too.
 */
type State = keyof typeof UI_MOCK_PR_CARD_IDS

const REPOSITORY = 'zephyn-demo/web'
const NUMBER = 42
const NAME = '登录页表单随窗口收缩'
const TITLE = `#${NUMBER} ${NAME}`
const BRANCH = 'fix/login-width → main · 1 个提交 · 1 个文件'

/**
 * `more` is spread last and may override `disabled` as well as add fields such as `primary` or
 * `url`.
 */
const item = (id: string, label: string, more: OpenRecord = {}) => ({ id, label, disabled: false, ...more })
/**
 * The address and the title both come from the constants above, so they name the same number in
 * each state.
 */
const link = (prState: string) =>
  item('link:0', TITLE, { url: `https://github.com/${REPOSITORY}/pull/${NUMBER}`, prState })
const toggle = (id: 'rename' | 'follow' | 'archive', on: boolean) => {
  // Builds the texts for all three switches and picks one by id, which keeps the choice complete
  // for the compiler.
  const { title, hint } = {
    rename: { title: '发完自动改名', hint: '任务标题改成 PR 号和标题' },
    follow: { title: '发完自动跟进', hint: '后台修 CI 和 review 意见，需要你时再通知' },
    archive: { title: '合并后自动归档', hint: '你看过已合并的卡片、离开这个任务后归档；有未提交的改动时保留' },
  }[id]
  // The label names what a press would do, not how things stand: a switch that is on reads '关闭'
  // (turn off), one that is off reads '开启' (turn on). The present state travels in `toggle.on`.
  return item(`prset:${id}`, `${on ? '关闭' : '开启'}「${title}」`, { toggle: { on, title, hint } })
}

const CARDS: Record<State, { lines: string; items: OpenRecord[]; more?: OpenRecord }> = {
  ask: {
    lines: `要发 PR 吗？\n${REPOSITORY}\n\n${BRANCH}\n\nPR 设置`,
    items: [
      item('prui:settings', '收起 PR 设置'),
      item('pr:draft', '发成草稿'),
      item('pr:publish', '发 PR', { primary: true }),
      ...[toggle('rename', false), toggle('follow', true)],
    ],
  },
  draft: {
    lines: `${TITLE}\n${REPOSITORY} · 草稿\n\n${BRANCH}`,
    items: [link('draft'), item('prui:settings', 'PR 设置'), item('pr:ready', '转为正式 PR', { primary: true })],
  },
  following: {
    lines: `${TITLE}\n${REPOSITORY}`,
    items: [link('open'), item('prui:settings', 'PR 设置'), item('pr:stop', '停止')],
    more: {
      live: '跟进中',
      prStatus: [
        {
          key: `${REPOSITORY}#${NUMBER}`,
          fallback: ['CI 通过', '没有待处理意见', '可以合并'],
          status: {
            ...{ ok: true, owner: 'zephyn-demo', repo: 'web', prNumber: NUMBER, status: 'open' },
            ...{ title: '', htmlUrl: '', branch: '', unresolvedCount: 0 },
            checks: { total: 4, passed: 4, failed: 0, pending: 0, skipped: 0 },
            ...{ mergeState: 'CLEAN', reviewDecision: 'APPROVED' },
          },
        },
      ],
    },
  },
  merged: {
    lines: `${TITLE}\n${REPOSITORY} · 已合并 · 跟进已结束\n\n${BRANCH}\n\nPR 设置\n自动跟进用的模型`,
    items: [
      ...[link('merged'), item('prui:settings', '收起 PR 设置')],
      ...[toggle('rename', true), toggle('follow', true), toggle('archive', true)],
      item('prset:modelTask', '跟随当前任务'),
      item('prset:model', '指定模型（当前）'),
      item('prset:modelPick', '更换模型（当前：Sonnet 5.5 · Anthropic）'),
    ],
    more: { taskArchive: { auto: true } },
  },
}

/** What stands on the card of a call; null for a call that has none. */
export function prCardBlocks(callId: string): OpenRecord[] | null {
  // Looks the table up backwards, from value to key: 'pr-card-draft' gives 'draft'. The cast is
  // needed because Object.keys returns plain strings.
  const state = (Object.keys(UI_MOCK_PR_CARD_IDS) as State[]).find((one) => UI_MOCK_PR_CARD_IDS[one] === callId)
  if (!state) return null
  const { lines, items, more } = CARDS[state]
  // The lines are plain words but are sent as markdown, so they are escaped: 'zephyn-demo/web'
  // becomes 'zephyn\-demo/web', and a leading '#42' becomes '\#42'. The second pattern has no m
  // flag, so it touches only the first character of the whole text.
  const fallbackMarkdown = lines.replaceAll('-', '\\-').replace(/^#/, '\\#')
  // `more` adds the live status or the archive mark; for states without it, spreading undefined
  // adds nothing.
  const data = { pluginId: 'zephyn-github', revision: '1', legacyMail: false, mailUpload: false, items, ...more }
  return [
    { id: 'text', primitive: 'markdown', fallbackMarkdown },
    { id: 'actions', primitive: 'plugin-card-actions', fallbackMarkdown: '', data },
  ]
}
